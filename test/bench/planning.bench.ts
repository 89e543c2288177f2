import { designBrief } from "../../src/shared/brief/brief.ts";
import type { Design } from "../../src/shared/design/design.ts";
import { lintDesign } from "../../src/shared/design/lint.ts";
import { loadDesignValue } from "../../src/shared/design/load.ts";
import { applyEdit } from "../../src/shared/edits/apply.ts";
import { attentionRows, libraryView } from "../../src/shared/planning/library.ts";
import { generatedGame } from "./generated-game.ts";
import { middle, type Report } from "./measure.ts";

const ROUNDS = 60;

/** What the window and the AI partner are told of a game of 1,000 drawn objects, anew and after one edit. */
export async function bench(report: Report): Promise<void> {
  const stored = JSON.parse(JSON.stringify(generatedGame(1000)));
  const load = () => loadDesignValue(stored, { path: "" }).design;
  report("library.new.1000", timed(load, library), "ms");

  let design = load();
  library(design);
  const edited = (round: number) => {
    const patch = { description: `Written in round ${round}.` };
    const result = applyEdit(design, { type: "node.update", id: `n_${round * 7}`, patch });
    if (!result.ok) throw new Error(result.error);
    design = result.design;
    return design;
  };
  report("library.edited.1000", timed(edited, library), "ms");
  report("brief.1000", timed(load, designBrief), "ms");
}

/** All of the Library: cards with their needs and prices, groups, and the counts of what is to be done. */
function library(design: Design): unknown {
  return attentionRows(libraryView(design, { problems: lintDesign(design) }).all);
}

/** The median time of a job in milliseconds, what it is done with made beforehand. */
function timed(make: (round: number) => Design, job: (design: Design) => unknown): number {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const design = make(round);
    const start = performance.now();
    job(design);
    times.push(performance.now() - start);
  }
  return middle(times);
}
