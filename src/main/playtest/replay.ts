import { type Fields, isRecord } from "../../shared/record.ts";
import { type ParsedRun, parseMarkers, parseRunOutput } from "../godot/markers.ts";
import type { ReplayCheck, RunEnding } from "./record.ts";

/** Seconds of the game between two hashes of its state. */
const HASH_EVERY = 0.25;

/** A run that stops for no reason that the game gives is tried so often. */
const TRIES = 3;

/** How the engine came back from a run, as far as its end goes. */
export type EndedRun = {
  raw: string;
  finished: boolean;
  timedOut: boolean;
  exitCode: number | null;
  flooded?: true;
  slow?: true;
};

type RunOptions = { extraArgs?: readonly string[] };

/** What plays the game: an engine that runs it with the same seed and input each time. */
type Player<Options extends RunOptions> = { run(options: Options): Promise<EndedRun> };

/** Plays until the game comes to its end, or says why it can't: a crash with a backtrace is the game's own. */
export async function playToEnd<Options, Run extends EndedRun>(
  player: { run(options: Options): Promise<Run> },
  options: Options,
): Promise<Run> {
  for (let left = TRIES - 1; ; left--) {
    const run = await player.run(options);
    if (run.finished || run.flooded || left === 0 || parseRunOutput(run.raw).crash?.backtrace.length) return run;
  }
}

/** How a run ended that didn't come to its end. */
export function runEnding({ timedOut, exitCode, slow }: EndedRun, { crash, lastT }: ParsedRun): RunEnding {
  const at = lastT === undefined ? {} : { at: lastT };
  if (crash) return { how: "crashed", ...at, ...crash };
  return { how: slow ? "slow" : timedOut ? "hung" : exitCode === 0 ? "quit" : "cut", ...at };
}

/** The game's flags that make it print hashes, and at a time those of every node. */
export function hashArgs(nodesAt?: number): string[] {
  return [`--plumora-hash=${HASH_EVERY}`, ...(nodesAt === undefined ? [] : [`--plumora-hash-nodes=${nodesAt}`])];
}

/**
 * Plays the game a second time and looks where the two runs part. `first` is a finished run that was made with the flags of
 * `hashArgs`. Gives how the second run ended when it doesn't come to its end, and nothing for a game that prints no hashes.
 */
export async function checkReplay<Options extends RunOptions>(
  player: Player<Options>,
  options: Options,
  first?: EndedRun,
): Promise<{ replay?: ReplayCheck; replayEnded?: RunEnding }> {
  const hashed = (nodesAt?: number) =>
    playToEnd(player, { ...options, extraArgs: [...(options.extraArgs ?? []), ...hashArgs(nodesAt)] });
  const runs = await Promise.all([first ?? hashed(), hashed()]);
  const broken = runs.find(({ finished }) => !finished);
  if (broken) return { replayEnded: runEnding(broken, parseRunOutput(broken.raw)) };

  const [a, b] = runs.map(({ raw }) => parseMarkers(raw, "PLUMORA_HASH")) as [Fields[], Fields[]];
  const hashes = Math.min(a.length, b.length);
  if (a.length + b.length === 0) return {};
  const index = a.findIndex((hash, n) => n < hashes && hash.all !== b[n]?.all);
  if (index < 0 && a.length === b.length) return { replay: { same: true, hashes } };

  const [own, other] = index < 0 ? [] : [a[index], b[index]];
  const parts = own && other ? (["nodes", "state", "count"] as const).filter((part) => own[part] !== other[part]) : [];
  const from = Number((own ?? a[hashes] ?? b[hashes])?.t);
  const nodes = await differingNodes([hashed(from), hashed(from)]);
  return {
    replay: { same: false, hashes, from, parts: own ? parts : ["count"], ...(nodes && { nodes }) },
  };
}

/** The first nodes that aren't the same in two runs, or null when either doesn't say. */
async function differingNodes(runs: Promise<EndedRun>[]): Promise<string[] | null> {
  const [a, b] = (await Promise.all(runs)).map(({ raw }) => parseMarkers(raw, "PLUMORA_HASH_NODES")[0]?.nodes);
  if (!isRecord(a) || !isRecord(b)) return null;
  const paths = new Set([...Object.keys(a), ...Object.keys(b)]);
  return [...paths].filter((path) => a[path] !== b[path]).slice(0, 8);
}
