/** Art that a change of the design has made stale is cut anew from the pictures that are there: in the background, for free. */
import { setImmediate as turn } from "node:timers/promises";
import type { Outcome, RecutAnswer } from "../../../shared/art.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import type { EditOrigin } from "../../../shared/history.ts";
import { inPlainWords } from "../../games/files.ts";
import type { Change } from "../../session/project-session.ts";
import { recutAnimations } from "../animations/recut-animations.ts";
import { ART_FIELDS, artKey, recutConcept } from "../objects/prepare-object.ts";
import type { ArtHost } from "./art-host.ts";

/** The objects whose art no longer fits them, in the board's order. */
export function staleArt({ before, after, edits }: Change): string[] {
  const steps = edits.flatMap(stepsOf);
  const touched = new Set(steps.flatMap(touchedBy));
  const isRestored = isRestoring(edits); // it was measured on other cuts than those on the disk
  const isStale = (object: BoardNode) => {
    const old = byId(before.board).get(object.id);
    if (!old || !object.image) return false;
    if (touched.has(object.id)) return true;
    if (old === object && before.style === after.style) return false;
    const isEarlier = old.image?.id !== object.image.id && old.versions.some(({ id }) => id === object.image?.id);
    return (
      isEarlier || artKey(before, old) !== artKey(after, object) || (isRestored && measures(old) !== measures(object))
    );
  };
  return after.board.filter(isStale).map(({ id }) => id);
}

/** Whether an undo or another program may have brought back what was there before. */
export function isRestoring(edits: readonly Edit[]): boolean {
  return edits.length === 0 || edits.flatMap(stepsOf).some(({ type }) => type === "entity.restore");
}

export function stepsOf(edit: Edit): Edit[] {
  return edit.type === "batch" ? edit.edits.flatMap(stepsOf) : [edit];
}

function touchedBy(edit: Edit): string[] {
  if (edit.type === "animation.restore") return [edit.nodeId];
  return edit.type === "node.update" && ART_FIELDS.some((field) => field in edit.patch) ? [edit.id] : [];
}

function measures({ image, animations }: BoardNode): string {
  return JSON.stringify([
    image?.id,
    image?.sprite,
    image?.views,
    animations.map(({ sheet, side, up }) => [sheet, side, up]),
  ]);
}

type Waiting = { origin: EditOrigin; done: Promise<Outcome>; tell(outcome: Outcome): void };

/** By game, the objects that wait for their turn; there is none while nothing is cut. */
const queues = new WeakMap<ArtHost, { waiting: Map<string, Waiting>; over: Promise<void> }>();

/**
 * Has objects cut anew, one at a time, by whoever asks now. One that waits already is cut once, by the last who asked; what
 * somebody has asked for stays their step, though an edit wants the same.
 */
export function queueReprocess(host: ArtHost, ids: readonly string[]): Promise<Outcome[]> {
  const origin = host.session.currentOrigin();
  const waiting = queues.get(host)?.waiting ?? new Map<string, Waiting>();
  const outcomes = ids.map((id) => {
    const known = waiting.get(id);
    if (known && (known.origin.isRecut || !origin.isRecut)) known.origin = origin;
    if (!known) waiting.set(id, newWaiting(origin));
    return (waiting.get(id) as Waiting).done;
  });
  if (!queues.has(host) && waiting.size > 0) queues.set(host, { waiting, over: drain(host, waiting) });
  return Promise.all(outcomes);
}

function newWaiting(origin: EditOrigin): Waiting {
  let tell = (_: Outcome) => {};
  const done = new Promise<Outcome>((resolve) => {
    tell = resolve;
  });
  return { origin, done, tell };
}

async function drain(host: ArtHost, waiting: Map<string, Waiting>): Promise<void> {
  await turn(); // the other edits of this turn ask for the same
  for (const [id, { origin, tell }] of waiting) {
    waiting.delete(id);
    tell(await host.session.runAs(origin, () => reprocess(host, id)));
  }
  queues.delete(host);
}

/** Resolves when nothing is being cut any more. */
export async function recutsOver(host: ArtHost): Promise<void> {
  await queues.get(host)?.over;
}

/** All art of one object: its picture first, since the rest is fitted to that. */
async function reprocess(host: ArtHost, id: string): Promise<Outcome> {
  try {
    await recutAnimations(host, id, await recutConcept(host, id));
    return { id, ok: true };
  } catch (error) {
    console.warn(`reprocessing ${id} failed:`, error);
    return { id, ok: false, error: inPlainWords(error) };
  }
}

/** The user asks for it: some objects, or all that have art. */
export async function recut(host: ArtHost, ids?: readonly string[]): Promise<RecutAnswer> {
  const { board } = host.design;
  const drawn = board.filter(({ id, image }) => image && (!ids || ids.includes(id))).map(({ id }) => id);
  const outcomes = await queueReprocess(host, drawn);
  const failed = outcomes.flatMap((outcome) => {
    const name = byId(board).get(outcome.id)?.name ?? outcome.id;
    return outcome.ok ? [] : [{ name, error: outcome.error }];
  });
  return { cut: outcomes.length - failed.length, failed };
}
