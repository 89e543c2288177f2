/*
 * Checks that madeMeanwhile looks only at the pictures that a job would replace.
 */
import { expect, test } from "vitest";
import type { EstimateJob } from "./estimate.ts";
import { madeMeanwhile } from "./made-meanwhile.ts";
import { applied, board, drawn, frames, object, thing } from "./testing/games.ts";

test("what is made while a question stands open is known, and nothing else of the object", () => {
  const asked = board(thing("Wolf", "creature", { animations: [{ id: "a_1", name: "walk", sheet: frames("old") }] }));
  const wolf = object(asked, "Wolf");
  const concept: EstimateJob = { kind: "concepts", ids: [wolf.id] };
  const walk: EstimateJob = { kind: "frames", id: wolf.id, animations: ["a_1"] };
  // Both jobs are asked about after just one was carried out: a new concept must not count for the
  // frames, nor new frames for the concept.
  const made = (by: EstimateJob) => {
    const now = applied(asked, drawn(asked, wolf, by));
    return [concept, walk].filter((job) => madeMeanwhile(job, asked, now));
  };
  expect(made(concept)).toEqual([concept]);
  expect(made(walk)).toEqual([walk]);
});
