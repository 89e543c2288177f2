import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { MotionListing } from "../../shared/art.ts";
import { animatesBy } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { GUIDE_MAX_SECONDS, sequenceSeconds } from "../../shared/moves/guided.ts";
import { motionMove, moveFor, moveLabel, type OwnMoveInfo, registerOwnMoves } from "../../shared/moves/library.ts";
import { LIBRARY_KINDS, MOTION_KINDS, MOVE_GROUPS, type MotionKind } from "../../shared/moves/names.ts";
import { isUndescribed } from "../../shared/planning/animation-words.ts";
import { guidedAnimation } from "../../shared/planning/estimate.ts";
import { searchable } from "../../shared/search.ts";

const NONE: MotionListing = { available: false, dir: "", stamp: "", packs: [], moves: [] };

/** The user's own moves, as the main process listed them last. */
const library = createStore<MotionListing>(() => NONE);
export const { subscribe } = library;
let reading: Promise<MotionListing> | undefined;
/** Until own moves were looked for once, nobody can say that one of them isn't there. */
const looked = createStore(() => ({ once: false }));
export const hasLookedForMoves = () => looked.getState().once;

/** Whoever calls this is drawn anew when own moves come or go: until then `motionMove` doesn't know them. */
export function useMotionLibrary(): MotionListing {
  useStore(looked);
  return useStore(library);
}

/** Looks for own moves anew. Where that fails, those known so far stay. */
export function loadMotionLibrary(): Promise<MotionListing> {
  reading ??= readLibrary().finally(() => {
    reading = undefined;
  });
  return reading;
}

async function readLibrary(): Promise<MotionListing> {
  try {
    const found = await plumora.motions.library();
    const known = library.getState();
    if (found.stamp !== known.stamp || found.available !== known.available) {
      registerOwnMoves(found.moves); // before anyone is drawn anew, and looks them up
      library.setState(found, true);
    }
  } catch {
    // The built-in moves are there all the same.
  }
  looked.setState({ once: true });
  return library.getState();
}

/** One move as the move library lists it. */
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

/** Whether an object's animations are made from moves. */
export function choosesMoves(design: Design, object: BoardNode): boolean {
  return guidedAnimation(object) && animatesBy(design, object) === "video";
}

/** The moves that an object's animations follow already. */
export function movesTaken({ animations }: Pick<BoardNode, "animations">): ReadonlySet<string> {
  return new Set(animations.flatMap((animation) => moveFor(animation)?.name ?? []));
}

/**
 * Has an animation follow another move. Whether it loops goes along, since its frames are cut by that; and so do the words
 * for it, unless the user has written others: those of the old move would go on steering how the new one is cut.
 */
export function followMoveEdit(object: BoardNode, animation: Animation, move: string): Edit {
  const { id, name } = animation;
  const next = motionMove(move);
  return {
    type: "animation.upsert",
    nodeId: object.id,
    id,
    name,
    move,
    ...(next && { loop: next.loop }),
    ...(next && isUndescribed(animation) && { description: next.about }),
  };
}
