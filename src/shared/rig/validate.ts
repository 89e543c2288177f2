/*
 * Finds faults that a parsed rig can still have, such as links to parts that don't exist, repeated
 * names, looping parents and keys past the end of a clip. The rig's own side and its views go
 * through the same checks, each against its own parts. Problems travel upwards as plain texts, and
 * each caller puts its path in front: `keys: …` becomes `anims.walk.keys: …` and then
 * `views.up.anims.walk.keys: …`. An empty list means that nothing was found.
 */
import type { Rig, RigAnim, RigView } from "../design/records/rig.ts";
import type { RigPart } from "../design/records/rig-part.ts";

/**
 * The fields that a rig and a view have in common, so `sideProblems` takes either as it is.
 */
type Side = Pick<RigView, "parts" | "sockets" | "motion" | "anims">;

/** Times are computed: a key meant for the very end may lie a hair past it. */
const SLACK_SECONDS = 0.000001;

/** What makes a rig unusable although every field is valid. Each text begins with the path of the faulty field. */
export function rigProblems(rig: Rig): string[] {
  const problems = sideProblems(rig);
  for (const facing of ["down", "up"] as const) {
    const view = rig.views?.[facing];
    if (view) problems.push(...sideProblems(view).map((problem) => `views.${facing}.${problem}`));
  }
  return problems;
}

function sideProblems(side: Side): string[] {
  const { parts, sockets, motion, anims } = side;
  const names = new Set(parts.map((part) => part.name));
  // For a name listed twice the map keeps the parent of the last entry; the repeat gets its own
  // text below.
  const parentOf = new Map(parts.map((part) => [part.name, part.parent]));
  const problems: string[] = [];
  // `filter` also hands over the index and the list, which `isRepeated` needs.
  for (const { name } of parts.filter(isRepeated)) problems.push(`parts: "${name}" is listed twice`);
  for (const part of parts) problems.push(...linkProblems(part, parts).map((text) => `parts.${part.name}.${text}`));
  for (const part of parts) {
    // Each part walks up on its own, so a loop of two parts gives two texts, and every part
    // hanging from it adds another.
    const loop = parentLoop(part, parentOf);
    if (loop) problems.push(`parts.${part.name}.parent: the parents loop (${loop.join(" → ")})`);
  }
  for (const { name, part } of sockets) if (!names.has(part)) problems.push(`sockets.${name}.part: no part "${part}"`);
  for (const { part } of motion.follow) if (!names.has(part)) problems.push(`motion.follow: no part "${part}"`);
  for (const [index, anim] of anims.entries()) {
    if (isRepeated(anim, index, anims)) problems.push(`anims: "${anim.name}" is listed twice`);
    problems.push(...animProblems(side, anim).map((problem) => `anims.${anim.name}.${problem}`));
  }
  return problems;
}

export function isPastEnd({ length }: Pick<RigAnim, "length">, { t }: { t: number }): boolean {
  return t > length + SLACK_SECONDS;
}

/** The problems of one clip played by the parts of `side`. */
export function animProblems(side: Pick<Side, "parts">, anim: RigAnim): string[] {
  const { keys, events, length } = anim;
  const names = new Set(["", ...side.parts.map((part) => part.name)]); // "" poses the whole rig
  const problems: string[] = [];
  for (const key of keys) {
    if (isPastEnd(anim, key)) problems.push(`keys: a key at ${key.t}s is past the end (${length}s)`);
    // The set starts afresh with each key: a part may be posed in many keys, but once in each.
    const posed = new Set<string>();
    for (const { part } of key.poses) {
      if (!names.has(part)) problems.push(`keys: no part "${part}" (at ${key.t}s)`);
      if (posed.has(part)) problems.push(`keys: "${part || "(whole rig)"}" is posed twice at ${key.t}s`);
      posed.add(part);
    }
  }
  // Compares the number of distinct times with the number of keys, so there is one text however
  // many keys clash. Only exactly equal times count as shared.
  if (new Set(keys.map((key) => key.t)).size < keys.length)
    problems.push("keys: two keys share a time; merge their poses");
  for (const event of events.filter((one) => isPastEnd(anim, one)))
    problems.push(`events: a ${event.type} event at ${event.t}s is past the end (${length}s)`);
  return problems;
}

function isRepeated(entry: { name: string }, index: number, list: readonly { name: string }[]): boolean {
  // The first entry of a name finds itself and is no repeat. For entries 0, 1 and 2 of one name
  // the search gives 0, so 1 and 2 are repeats.
  return list.findIndex(({ name }) => name === entry.name) < index;
}

function linkProblems({ name, parent, of, pin }: RigPart, parts: readonly RigPart[]): string[] {
  const find = (wanted: string) => parts.find((part) => part.name === wanted);
  const problems: string[] = [];
  if (parent && !find(parent)) problems.push(`parent: no part "${parent}"`);
  if (parent === name) problems.push("parent: a part can't hang from itself");
  // Copies go one level deep: if b copies a, c may not copy b. A part that copies itself ends up
  // in the second branch, since the part it finds has an `of`.
  if (of && !find(of)) problems.push(`of: no part "${of}"`);
  else if (of && find(of)?.of) problems.push(`of: "${of}" is itself a copy; copy the part it copies`);
  if (pin && !parent) problems.push("pin: a pinned part needs a parent");
  return problems;
}

/** The names from a part up to the first that comes back; nothing when the way up ends. */
function parentLoop(part: RigPart, parentOf: ReadonlyMap<string, string | undefined>): string[] | undefined {
  const chain = [part.name];
  let next = part.parent;
  // The walk ends at a part without a parent or at a name that no part has. It can't run forever,
  // because each round either adds a new name or returns.
  while (next) {
    // Must be asked before the push, or every name would find itself in the chain.
    const comesBack = chain.includes(next);
    chain.push(next);
    if (comesBack) return chain;
    next = parentOf.get(next);
  }
  return undefined;
}
