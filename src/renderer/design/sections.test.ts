/*
 * Checks the functions of sections.ts, mostly by their effect: each makes an edit from a design,
 * `after` applies it to a design, and the titles and texts that result are compared in order.
 * Deletion is checked by the plan itself, since its question never reaches the design.
 */
import { expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { addSection, changeSection, moveSection, removeSection } from "./sections.ts";

const story = { id: "s_1", title: "Story", body: "Once" };
/**
 * Blank but not empty, so that the check for text has to trim.
 */
const tone = { id: "s_2", title: "Tone", body: " \n" };
const design: Design = { ...emptyDesign(), concept: [story, tone] };

/**
 * Pass as `from` the design that the edit was made on. A null edit gives that design's lines
 * unchanged.
 */
function after(edit: Edit | null, from = design) {
  const result = edit ? applyEdit(from, edit) : null;
  // A refused edit must fail the test, not pass for one that changed nothing.
  if (result && !result.ok) throw new Error(result.error);
  return (result?.design ?? from).concept.map(({ title, body }) => `${title}: ${body.trim()}`);
}

test("a new title keeps the text as it is by now, and a new text the title", () => {
  const newer = { ...design, concept: [{ ...story, body: "Once upon a time" }, tone] };
  expect(after(changeSection(story, () => ({ title: "Plot" }))(newer), newer)[0]).toBe("Plot: Once upon a time");
  const renamed = { ...design, concept: [{ ...story, title: "Plot" }, tone] };
  expect(after(changeSection(story, () => ({ body: "Twice" }))(renamed), renamed)[0]).toBe("Plot: Twice");
  // With s_1 gone, the `story` passed in fills in the title, and the section comes back at the
  // end.
  const removed = { ...design, concept: [tone] };
  expect(after(changeSection(story, () => ({ body: "Twice" }))(removed), removed)).toEqual(["Tone: ", "Story: Twice"]);
});

test("a section is never added over one of the same title", () => {
  expect(after(addSection(" story ")(design))).toEqual(["Story: Once", "Tone: "]);
  expect(after(addSection("World")(design))).toEqual(["Story: Once", "Tone: ", "World: "]);
});

test("sections move by one place, and not past the ends", () => {
  expect(after(moveSection("s_1", 1)(design))).toEqual(["Tone: ", "Story: Once"]);
  // 0 - 1 is below the first index, so there is no edit.
  expect(after(moveSection("s_1", -1)(design))).toEqual(["Story: Once", "Tone: "]);
});

test("only a section with text is asked about before it is deleted", () => {
  expect(removeSection("s_1")(design)).toMatchObject({
    ask: { title: "Delete the section Story?", lines: ["its text (1 word)"] },
  });
  // The whole plan is compared here, so an `ask` would fail it.
  expect(removeSection("s_2")(design)).toEqual({ edits: [{ type: "section.remove", id: "s_2" }] });
});
