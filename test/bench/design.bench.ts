/*
 * Times how long a game takes to load, from text and from a parsed value, and how long one edit
 * and a batch of 500 take. Each time is reported twice: in milliseconds, and as a multiple of
 * structuredClone on the same data, which makes runs on different machines easier to compare.
 */
import type { Design } from "../../src/shared/design/design.ts";
import { loadDesignText, loadDesignValue } from "../../src/shared/design/load.ts";
import { applyEdit } from "../../src/shared/edits/apply.ts";
import type { Edit } from "../../src/shared/edits/edit.ts";
import { generatedGame } from "./generated-game.ts";
import { median, type Report } from "./measure.ts";

/** Loading and editing games of three sizes, beside copying the same game. */
export async function bench(report: Report): Promise<void> {
  for (const objects of [100, 1000, 10_000]) {
    const design = generatedGame(objects);
    const text = JSON.stringify(design);
    const stored = JSON.parse(text);
    const clone = await median(() => structuredClone(stored));
    report(`clone.${objects}`, clone, "ms");
    const measure = async (name: string, job: (round: number) => unknown) => {
      const time = await median(job);
      report(`${name}.${objects}`, time, "ms");
      // If the copy takes 2 ms and the job 6 ms, this reports 3.
      report(`${name}.${objects}.per-clone`, time / clone, "x");
    };

    await measure("load.value", () => loadDesignValue(stored, { path: "" }));
    await measure("load.text", () => loadDesignText(text, { path: "" }));
    await measure("edit.update", (round) => edited(design, update(round, objects)));
    // Steps of 7 spread the edits over the game. With 100 objects each one is edited five times;
    // with 1,000 or 10,000 all 500 edits hit different objects, the last being number 3,493.
    const edits = Array.from({ length: 500 }, (_, i) => update(i * 7, objects));
    await measure("edit.batch500", () => edited(design, { type: "batch", edits }));
  }
}

/**
 * The remainder keeps the id within the game, however many rounds are run: round 250 of 100
 * objects edits n_50. The round in the text makes the description differ from one round to the
 * next.
 */
function update(round: number, objects: number): Edit {
  return { type: "node.update", id: `n_${round % objects}`, patch: { description: `Written in round ${round}.` } };
}

function edited(design: Design, edit: Edit): Design {
  const result = applyEdit(design, edit);
  // A refused edit must stop the benchmark, or the time of a refusal would be reported as that of
  // an edit.
  if (!result.ok) throw new Error(result.error);
  return result.design;
}
