import { expect, test } from "vitest";
import { checkReplay, type EndedRun, hashArgs } from "./replay.ts";

type Options = { extraArgs?: string[] };

/** What a run prints, with a hash for each letter: two runs are the same as far as their letters are. */
function printed(letters: string, nodes: object = {}): string {
  // Times count from 0.25, so the third letter stands at 0.75. Only `all` and `state` follow the
  // letter: a differing letter can therefore show up only as the part "state".
  const hashes = [...letters].map((letter, n) => {
    const hash = { t: (n + 1) * 0.25, all: letter, nodes: "same", state: letter, count: 3 };
    return `PLUMORA_HASH ${JSON.stringify(hash)}`;
  });
  return [...hashes, `PLUMORA_HASH_NODES ${JSON.stringify({ nodes })}`].join("\n");
}

const ended = (raw: string): EndedRun => ({ raw, finished: true, timedOut: false, exitCode: 0 });

/** A game that prints one text after the other, and the flags that it was started with. */
function game(...runs: EndedRun[]) {
  const asked: string[][] = [];
  return {
    asked,
    async run({ extraArgs = [] }: Options): Promise<EndedRun> {
      asked.push(extraArgs);
      // `asked` already holds the present call, so the first call gets `runs[0]`. Once the outputs
      // are used up, the last one repeats.
      return runs[Math.min(asked.length, runs.length) - 1] as EndedRun;
    },
  };
}

test("a second run is compared with the first, and its differing nodes are looked for", async () => {
  const first = ended(printed("abcd"));
  expect(await checkReplay(game(first), {}, first)).toEqual({ replay: { same: true, hashes: 4 } });

  // Ten of the twelve nodes follow the seed, n2 to n11, of which the result keeps the first eight.
  const nodes = (seed: string) =>
    Object.fromEntries(Array.from({ length: 12 }, (_, n) => [`/root/n${n}`, n > 1 ? seed : 0]));
  const drifting = game(ended(printed("abXY")), ended(printed("abXY", nodes("a"))), ended(printed("abXY", nodes("b"))));
  expect(await checkReplay(drifting, { extraArgs: ["--plumora-seed=1"] }, first)).toEqual({
    replay: {
      same: false,
      hashes: 4,
      from: 0.75,
      parts: ["state"],
      nodes: Array.from({ length: 8 }, (_, n) => `/root/n${n + 2}`),
    },
  });
  expect(drifting.asked[1]).toEqual(["--plumora-seed=1", ...hashArgs(0.75)]);

  expect(await checkReplay(game(ended(printed("abcde"))), {}, first)).toMatchObject({
    replay: { same: false, hashes: 4, from: 1.25, parts: ["count"] },
  });
});

test("a second run that breaks off is no proof of chance", async () => {
  const first = ended(printed("abcd"));
  const stopped = { ...ended(printed("ab")), finished: false, exitCode: 1 };
  expect(await checkReplay(game(stopped, stopped, first), {}, first)).toEqual({ replay: { same: true, hashes: 4 } });
  expect(await checkReplay(game(stopped), {}, first)).toEqual({ replayEnded: { how: "cut", at: 0.5 } });

  const frame = "GDScript backtrace (most recent call first):\n    [0] _hit (res://a.gd:3)\n";
  // The backtrace ends the retries at once, hence the single call expected below.
  const crashed = { ...stopped, raw: `${printed("a")}\nhandle_crash: Program crashed with signal 11\n${frame}` };
  const once = game(crashed);
  expect(await checkReplay(once, {}, first)).toMatchObject({ replayEnded: { how: "crashed", signal: 11 } });
  expect(once.asked).toHaveLength(1);

  expect(await checkReplay(game(ended("")), {}, ended(""))).toEqual({});
});
