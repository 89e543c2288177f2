/*
 * Checks the guide's texts against the tables and tools that they describe, so that prose typed by
 * hand can't drift from them unnoticed. The first tests cover the shape of the guide, its topics,
 * its skills and its price marks. The next ones pull lists and examples out of the prose with
 * regular expressions and compare them with the real tables, which ties them to the exact wording
 * around those lists. The last runs the object, workspace and cost texts with several sets of
 * animation methods.
 */
import { describe, expect, test } from "vitest";
import { GDD_PARTS } from "../brief/game-document.ts";
import { STORY_MODULES } from "../design/story-modules.ts";
import { animationWordProblems } from "../planning/animation-words.ts";
import { pricedText } from "../planning/prices.ts";
import { RUN_GAME_INPUT } from "../tools/build.ts";
import { costsSection } from "./game.ts";
import { designGuide, getGuide, MCP_INSTRUCTIONS, SKILLS, skillByName } from "./guide.ts";
import { GUIDE_TOPICS, SKILL_NAMES } from "./names.ts";
import { guideObjectsSection } from "./objects-and-sounds.ts";
import { workspace } from "./workspace.ts";

/**
 * An unknown skill gives an empty text, so the comparison in the test fails instead of an error
 * being thrown here.
 */
const bodyOf = (name: string) => skillByName(name)?.body ?? "";

test("the guide comes in blocks, each a paragraph or one list under its heading", () => {
  // A blank line is what separates blocks, so one slipped into a section shows up here as an extra
  // start.
  const starts = designGuide()
    .split("\n\n")
    .map((block) => block.split("\n", 1)[0]?.slice(0, 40));
  // The expected starts are cut to 40 characters too, since some are longer: the first has 41 and
  // loses its final t.
  expect(starts).toEqual(
    [
      "You are linked to Plumora Engine, a deskt",
      "How you talk:",
      "How you write in the workspace:",
      "The workflow, in this order: (1) Story: ",
      "The workspace, right of the chat, has thr",
      "The workspace, and what goes where:",
      "How you work:",
    ].map((start) => start.slice(0, 40)),
  );
  // The last two blocks are the workspace list and the work list; the headings are skipped. The
  // skills, indented by two spaces before their dash, pass as well.
  for (const block of designGuide().split("\n\n").slice(-2)) {
    for (const line of block.split("\n").slice(1)) expect(line).toMatch(/^(- | {2})\S/);
  }
});

test("each topic can be read by itself", () => {
  expect(GUIDE_TOPICS.map((topic) => getGuide(topic).slice(0, 17))).toEqual([
    "The workflow, in ",
    "- Objects: a game",
    "- Story (the Stor",
    "- Sounds (the Lib",
    "- Game: it is you",
  ]);
  expect(getGuide("workflow")).not.toContain("How you talk");
  // Topics are matched exactly, capitals included.
  expect(["Objects", ""].map(getGuide)).toEqual(["", ""]);
});

test("every skill can be found by the name that the tools offer, and says when to read it", () => {
  // Compares order as well as names, so a new skill has to take the same place in both lists.
  expect(SKILLS.map(({ name }) => name)).toEqual(SKILL_NAMES);
  expect(skillByName("Camera")).toBeUndefined();
  for (const { name, description } of SKILLS) {
    expect(description, name).toMatch(/^[^\n]{40,200}$/);
    expect(description, name).toMatch(/\. Read it (before|when) [^.]+\.$/);
  }
  // Finds phrases such as "the camera skill" in the skills' own texts, so that renaming a skill
  // exposes references left behind.
  const mentioned = SKILLS.flatMap(({ body }) => body.match(/(?<=the )[a-z-]+(?= skill\b)/g) ?? []);
  expect(mentioned.filter((name) => !skillByName(name))).toEqual([]);
});

test("prices are filled in when the guide is served, and stand nowhere as amounts", () => {
  const everything = [MCP_INSTRUCTIONS, getGuide("build"), ...SKILLS.map(({ body }) => body)].join("\n");
  // Looks at the raw text, before the marks are filled in; the two checks after it look at the
  // filled text.
  expect(everything).not.toMatch(/\d (cents?|credits?)\b/);
  expect(pricedText(MCP_INSTRUCTIONS)).toMatch(/about 9 cents a video clip/);
  expect(pricedText(everything)).not.toMatch(/[⟨⟩]|undefined|NaN/);
});

describe("what the texts repeat of other tables", () => {
  test("the parts of the Game document", () => {
    const parts = [...bodyOf("game-document").matchAll(/^- (\w+(?: \w+){0,2}): /gm)].map(([, title]) => title);
    expect(parts).toEqual(GDD_PARTS.map(({ title }) => title));
  });

  test("the panels that a character and a creature begin with", () => {
    // Relies on the character and the creature being the first two modules.
    const panels = STORY_MODULES.slice(0, 2).flatMap(({ template }) => template.map(({ title }) => title));
    for (const title of ["Details", "Personality", "Backstory", "Behaviour"]) {
      expect(panels).toContain(title);
      expect(bodyOf("worldbuilding")).toContain(title);
    }
  });

  test("the steps of a scenario", () => {
    const step = RUN_GAME_INPUT.shape.scenario.unwrap().shape.steps.element.shape;
    // Takes what stands between "each with do:" and the sentence that starts with "press";
    // rewording either end leaves nothing to compare.
    const told = /each with do: (.*)\. press/.exec(bodyOf("playtesting"))?.[1] ?? "";
    const steps = [...told.matchAll(/(\w+) \(([\w, ]+)\)/g)].map(([, kind, fields]) => ({ kind, fields }));
    expect(steps.map(({ kind }) => kind)).toEqual(step.do.options);
    for (const { fields = "" } of steps) for (const field of fields.split(", ")) expect(step).toHaveProperty(field);
  });

  test("how an animation is described: the examples pass the check that the tools make", () => {
    // The two quoted examples are found by the words "calm sentence" before them.
    const [, idle = "", attack = ""] = /calm sentence \("([^"]+)", "([^"]+)"\)/.exec(guideObjectsSection()) ?? [];
    expect(animationWordProblems({ name: "idle", description: idle, loop: true })).toEqual([]);
    expect(animationWordProblems({ name: "attack", description: attack, loop: false })).toEqual([]);
    expect([idle, attack]).not.toContain("");
  });
});

test.each([
  { methods: ["video"], rigs: false, animation: "Animation:", price: "a video clip" },
  { methods: ["rig", "video"], rigs: true, animation: "Video animation:", price: "a video clip" },
  { methods: ["frames", "video"], rigs: false, animation: "Video animation:", price: "a strip" },
] as const)("objects animate by $methods", ({ methods, rigs, animation, price }) => {
  // Collects the label that opens each line, up to its colon.
  const labels = guideObjectsSection(methods).match(/^(- | {2})[^:]+:/gm);
  expect(labels).toContain(`  ${animation}`);
  expect(labels?.includes("  Rigs:")).toBe(rigs);
  expect(workspace(methods).includes("a Rig")).toBe(rigs);
  expect(costsSection(methods)).toContain(price);
});
