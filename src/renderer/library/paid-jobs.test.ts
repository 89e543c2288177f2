/*
 * Checks how paid jobs are reported, gathered and split into portions. The reports and the
 * gathering are plain functions, called with a small board and made-up outcomes. The last test
 * runs a whole job against a stub of the `plumora` global, which notes what was asked for and
 * answers as if the game had changed in between.
 */
import { expect, test, vi } from "vitest";
import type { EstimateJob } from "../../shared/planning/estimate.ts";
import { board, thing } from "../../shared/planning/testing/games.ts";
import { listed } from "../../shared/words.ts";
import { gathered, jobReport, start } from "./paid-jobs.ts";

const design = board(
  thing("Wolf", "creature", {
    animations: [
      { id: "a_1", name: "walk" },
      { id: "a_2", name: "idle" },
    ],
  }),
  thing("Hare", "creature"),
  thing("Owl", "creature"),
);
/**
 * `as const` keeps `ok` as the literal false, which marks the outcome as a failed one.
 */
const failed = (id: string, error = "no such object") => ({ id, ok: false, error }) as const;

// Each row is a job, its failures and the text expected. The row with empty `ids` shows that names
// are taken from the outcomes, not from the job. Two failures of a_1 give "walk" once, because the
// object's own animations are filtered by the failed ids. An empty error becomes "unknown error".
test.each<[EstimateJob, ReturnType<typeof failed>[], string | undefined]>([
  [{ kind: "concepts", ids: ["n_wolf"] }, [], undefined],
  [{ kind: "concepts", ids: ["n_wolf"] }, [failed("n_wolf")], "Wolf · concept: no such object"],
  [
    { kind: "concepts", ids: [] },
    ["n_wolf", "n_hare", "n_owl"].map((id) => failed(id)),
    "3 concepts couldn't be drawn: Wolf, Hare and Owl. No such object.",
  ],
  [
    { kind: "frames", id: "n_wolf", animations: ["a_1", "a_2"] },
    [failed("a_1", "the clip is black"), failed("a_1", "the clip is black")],
    "Wolf · walk: the clip is black",
  ],
  [{ kind: "autotile", id: "n_hare" }, [failed("n_hare", "")], "Hare · edges and corners: unknown error"],
])("what couldn't be made of %j is told", (job, outcomes, text) => {
  expect(jobReport(design, job, outcomes)).toBe(text);
});

test("concepts that start together are one job, since they can share sheets", () => {
  const sheet = { kind: "sheet", id: "n_owl" } as const;
  const one = (id: string) => ({ kind: "concepts", ids: [id] }) as const;
  // The second "a" is dropped, and the concepts come first although the sheet stood between them.
  expect(gathered([one("a"), sheet, one("b"), one("a")], false)).toEqual([
    { kind: "concepts", ids: ["a", "b"] },
    sheet,
  ]);
});

test("of many names the first six are said", () => {
  expect(listed(["a", "b"], 6)).toBe("a and b");
  expect(listed([..."abcdefghi"], 6)).toBe("a, b, c, d, e, f and 3 more");
});

test("of many objects each portion waits for the one before, without what was made or begun meanwhile", async () => {
  const ids = Array.from({ length: 200 }, (_, n) => `n_${n}`);
  // The id is given outright so that board and job agree on it; the name is just its number.
  const before = board(...ids.map((id) => thing(id.slice(2), "prop", { id })));
  const portions: string[][] = [];
  const picture = { id: "img_new", prompt: "", source: "generated", createdAt: "" } as const;
  vi.stubGlobal("plumora", {
    project: {
      generateImages: async (_: string, portion: string[]) => {
        portions.push(portion);
        return portion.map((id) => ({ id, ok: true }));
      },
      // Asked before the second and the third portion. By then n_100 has a picture and n_101 is
      // being drawn, so both drop out. The key "n_102:sheet" isn't the bare id, so n_102 is still
      // wanted.
      refresh: async () => ({
        design: {
          ...before,
          board: before.board.map((one) => (one.id === "n_100" ? { ...one, image: picture } : one)),
        },
        generating: ["n_101", "n_102:sheet"],
      }),
    },
  });
  const outcomes = await start("game", { kind: "concepts", ids }, before);
  // Done before the expectations, so that one that fails doesn't leave the stub to later tests.
  vi.unstubAllGlobals();
  // The 200 ids are cut into 96, 96 and 8 first and filtered afterwards: the second portion
  // shrinks to 94 and isn't filled up from the third.
  expect(portions.map(({ length }) => length)).toEqual([96, 94, 8]);
  expect(portions.flat()).toEqual(ids.filter((id) => id !== "n_100" && id !== "n_101"));
  expect(outcomes).toHaveLength(198);
});
