import { expect, test } from "vitest";
import { LoreKind, Panel } from "./records/story.ts";
import { formOf, STORY_MODULES, storyModule, templatePanels } from "./story-modules.ts";

test("characters and every kind of world entry have one module", () => {
  expect(STORY_MODULES.map((module) => module.kind)).toEqual(["character", ...LoreKind.options]);
  expect([storyModule("constructor").kind, storyModule().kind, formOf("location")]).toEqual(["lore", "lore", "place"]);
});

test("a new page starts with its module's panels, each with an id of its own", () => {
  const panels = templatePanels("character");
  const blank = (label: string) => ({ label, value: "" });
  expect(panels).toMatchObject([
    { kind: "fields", title: "Details", rows: ["Role", "Age", "Species", "Occupation", "Goal"].map(blank) },
    { kind: "bars", title: "Personality", bars: [{ low: "Shy", high: "Bold", value: 50 }, {}, {}, {}] },
    { kind: "links", title: "Relationships", links: [] },
    { kind: "text", title: "Backstory", body: "" },
  ]);
  const ids = [...panels, ...templatePanels("character")].map((panel) => panel.id);
  expect(new Set(ids).size).toBe(8);
  expect(panels.map((panel) => Panel.parse(panel))).toEqual(panels);
  expect(templatePanels("map")).toEqual([]);
});
