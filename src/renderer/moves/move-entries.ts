/** The moves as the move library lists them: in their order, by their kind, and what a search finds of them. */
import { GUIDE_MAX_SECONDS, sequenceSeconds } from "../../shared/moves/guided.ts";
import { motionMove, moveLabel, type OwnMoveInfo } from "../../shared/moves/library.ts";
import { LIBRARY_KINDS, MOTION_KINDS, MOVE_GROUPS, type MotionKind } from "../../shared/moves/names.ts";
import { searchable } from "../../shared/search.ts";

export type MoveEntry = {
  /** A built-in move's name or an own move's id. */
  id: string;
  label: string;
  /** A second line; empty for built-in moves. */
  detail: string;
  kind: MotionKind;
  loop: boolean;
  seconds: number;
  /** No clip holds it. */
  tooLong: boolean;
  /** What a search looks in, and its label in the same spelling. */
  words: string;
  plainLabel: string;
  labelWords: readonly string[];
};

const KIND_ORDER = Object.keys(MOTION_KINDS) as MotionKind[];
const byName = new Intl.Collator("en", { numeric: true, sensitivity: "base" }).compare;

function wordsOf(text: string): string[] {
  return text
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);
}

/** A label without the number at its end, and that number: "Punch 10" gives Punch and 10. */
function stem(label: string): [string, number] {
  const found = /^(.*\S)\s+([0-9]+)$/s.exec(label);
  return found ? [found[1] as string, Number(found[2])] : [label, 0];
}

type EntryFacts = Pick<MoveEntry, "id" | "label" | "detail" | "kind" | "loop" | "seconds">;

function entry(facts: EntryFacts): MoveEntry {
  const { id, label, detail, kind, loop } = facts;
  const move = motionMove(id);
  const plainLabel = searchable(label);
  return {
    ...facts,
    tooLong: move !== undefined && sequenceSeconds([move]) > GUIDE_MAX_SECONDS,
    words: searchable([label, detail, MOTION_KINDS[kind], loop ? "loop" : ""].join(" ")),
    plainLabel,
    labelWords: wordsOf(plainLabel),
  };
}

/** All moves, built-in and own, in the order in which they are listed. */
export function browserMoves(own: readonly OwnMoveInfo[]): MoveEntry[] {
  const builtIn = MOVE_GROUPS.flatMap(({ moves }) => moves).map((id) => {
    const { loop = false, frames = [], fps = 1 } = motionMove(id) ?? {};
    const seconds = Math.round((frames.length / fps) * 10) / 10;
    return entry({ id, label: moveLabel(id), detail: "", kind: LIBRARY_KINDS[id], loop, seconds });
  });
  const others = own.map(({ id, label, detail = "", kind, loop, seconds }) =>
    entry({ id, label, detail, kind, loop, seconds }),
  );
  return [...builtIn, ...others]
    .map((move) => ({ move, place: KIND_ORDER.indexOf(move.kind), name: stem(move.label) }))
    .sort(
      (a, b) =>
        a.place - b.place ||
        byName(a.name[0], b.name[0]) ||
        byName(a.move.detail, b.move.detail) ||
        a.name[1] - b.name[1],
    )
    .map(({ move }) => move);
}

export function searchTerms(query: string): string[] {
  return searchable(query).split(/\s+/).filter(Boolean);
}

/** How well a move fits what is searched for; 0 when a term isn't found in it at all. */
function searchScore({ words, plainLabel, labelWords }: MoveEntry, terms: readonly string[]): number {
  let score = 0;
  for (const term of terms) {
    if (!words.includes(term)) return 0;
    if (labelWords.some((word) => word.startsWith(term))) score += 3;
    else score += plainLabel.includes(term) ? 2 : 1;
  }
  return score;
}

export type MoveFilter = { query: string; kind?: MotionKind | undefined };

/** The moves that a filter keeps: those that fit a search best come first. */
export function filterMoves(moves: readonly MoveEntry[], { query, kind }: MoveFilter): readonly MoveEntry[] {
  const terms = searchTerms(query);
  const ofKind = kind ? moves.filter((move) => move.kind === kind) : moves;
  if (terms.length === 0) return ofKind;
  return ofKind
    .map((move) => ({ move, score: searchScore(move, terms) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ move }) => move);
}

/** The moves by their kind, in the order of the kinds. */
export function kindRuns(moves: readonly MoveEntry[]): { kind: MotionKind; moves: MoveEntry[] }[] {
  const runs = new Map<MotionKind, MoveEntry[]>(KIND_ORDER.map((kind) => [kind, []]));
  for (const move of moves) runs.get(move.kind)?.push(move);
  return [...runs].flatMap(([kind, found]) => (found.length > 0 ? [{ kind, moves: found }] : []));
}

export function countKinds(moves: readonly MoveEntry[]): ReadonlyMap<MotionKind, number> {
  return new Map(kindRuns(moves).map((run) => [run.kind, run.moves.length]));
}
