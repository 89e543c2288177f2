import { expect, test } from "vitest";
import { smallGame } from "../edits/testing/small-game.ts";
import { cutPicture, frames, gameOf, person, thing } from "../planning/testing/games.ts";
import { BRIEF_SECTIONS, designBrief, firstLines, registerBriefSection, renderSection } from "./brief.ts";

test("a new game's brief says what is missing, in four sections", () => {
  const brief = designBrief(gameOf({ title: "Untitled" }));
  expect(brief.match(/^##? .*/gm)).toEqual(["# Untitled", "## Concept", "## Style", "## Objects", "## Mechanics"]);
  expect(brief).toContain("Sprite style: not chosen yet\nCamera: not chosen yet\nGame resolution: 1280x720;");
  expect(brief.match(/^\(.*\)$/gm)).toEqual(["(empty)", "(empty board)", "(none yet)"]);
});

test("objects are told in a line each, with their size and art", () => {
  const sheet = frames("s");
  const size = { width: 32, height: 48 };
  const design = gameOf({
    style: { camera: "top-down" },
    board: [
      thing("Fox", "creature", {
        description: " Steals. ",
        image: cutPicture("img_fox", { views: { side: size, up: size } }),
        animations: [
          { id: "a_1", name: "idle", sheet, side: sheet, up: sheet },
          { id: "a_2", name: "run", sheet, side: sheet },
        ],
      }),
      thing("Wolf", "creature", { image: cutPicture("img_uploaded") }),
      thing("Wall", "tile", { footprint: { w: 2, h: 3 }, solid: true }),
      thing("Sky", "environment"),
    ],
  });
  expect(renderSection(design, "objects").split("\n\n")).toEqual([
    "## Objects",
    "- **Fox** (creature sprite, 80 px tall (1.25 cells, 11% of the screen), id n_fox, has front, side and back views; animations (each facing down, side and up): idle (4 frames), run (4 frames, not made yet)): Steals.",
    "- **Wolf** (creature sprite, 80 px tall (1.25 cells, 11% of the screen), id n_wolf, has image): (no description)",
    "- **Wall** (tile, 2x3 cells (128x192 px), solid, id n_wall, no image yet): (no description)",
    "- **Sky** (environment background, full screen, id n_sky, no image yet): (no description)",
  ]);
});

test("less detail shortens what is long, and what is in focus stays whole", () => {
  const bio = "He drew the chart of the isle".repeat(4);
  const [mara, olin] = smallGame.characters;
  const characters = [mara, { ...olin, bio: `${bio}\nMore.` }];
  const mechanics = [{ id: "m_light", name: "Light", description: "One.\n\nTwo.\nThree." }];
  const design = gameOf({ ...smallGame, characters, mechanics });
  expect(renderSection(design, "mechanics", "summary")).toBe("## Mechanics\n\n### Light\nOne.\nTwo.");
  expect(renderSection(design, "mechanics", "index")).toBe("## Mechanics\n\n- Light");
  const focused = renderSection(design, "mechanics", "index", ["mechanic:m_light"]);
  expect(focused).toBe("## Mechanics\n\n### Light\nOne.\n\nTwo.\nThree.");
  expect(renderSection(design, "overview", "index", [{ kind: "section", id: "s_pitch" }])).toBe(
    "# Last Light\n\n## Concept\n\n### Pitch\nKeep the light burning.\n\n- World\n\n- Goals",
  );
  expect(renderSection(design, "story", "full")).toContain(`- Olin (olin) · npc: ${bio}\n`);
  expect(renderSection(design, "story", "summary")).toContain(`- Olin (olin) · npc: ${bio.slice(0, 80)}\n`);
  expect(renderSection(design, "story", "index")).toContain("- Mara (mara)\n- Olin (olin)\n");
});

test("the Story tells who plays whom, what is missing on either side, and the first problems", () => {
  const lost = Array.from({ length: 7 }, (_, i) => ({ id: `ch_${i}`, key: `c_${i}`, name: `C${i}`, object: "n_gone" }));
  const design = gameOf({ board: [thing("Red car (side view)", "vehicle")], characters: lost });
  const story = renderSection(design, "story");
  expect(story).toContain('- C0 (c_0) · npc · object "n_gone"\n');
  expect(story).toContain("Not in the Story yet: Red car (side view) (vehicle, a view of Red car). Give each");
  expect(story).toContain("In the Story, not in the game yet: C0 (c_0), C1 (c_1),");
  expect(story).toContain("Problems: 7 (the first 5)\n- warning: C0 is played by");
  expect(story.match(/^- warning/gm)).toHaveLength(5);
  expect(renderSection(gameOf({ board: [thing("Fox", "creature")] }), "story")).toBe("");
});

test("sounds are told with where they come from and what is unusual about them", () => {
  const prompt = "a".repeat(161);
  const sounds = [
    { id: "s_1", key: "jump", name: "Jump", volume: 3, loop: true, pitch_var: 0.2, prompt },
    { id: "s_2", key: "theme", name: "Theme", kind: "music", source: "generated", file: "a.wav", loop: false },
    { id: "s_3", key: "hum", name: "Hum", kind: "ambience", source: "uploaded", file: "x.y.ogg", volume: -6 },
  ];
  const lines = renderSection(gameOf({ sounds }), "audio").split("\n");
  expect(lines.slice(2, 5)).toEqual([
    `- jump (Jump) · sfx · not made yet (generate_sounds makes it with Zint) · +3 dB · loops · pitch variation 0.2 · "${"a".repeat(157)}…"`,
    "- theme (Theme) · music · made by Murl from its description · plays once",
    "- hum (Hum) · ambience · uploaded ogg file · -6 dB",
  ]);
  expect(lines[5]).toMatch(/^Most games also play land, step, .*: none of them has a sound yet\.$/);
  expect(renderSection(gameOf({ sounds }), "audio", "summary")).toMatch(/\nSounds: jump \(sfx\), theme \(music\),/);
});

test("no text is cut inside an emoji", () => {
  const sounds = [{ id: "s_1", key: "howl", name: "Howl", prompt: `${"a".repeat(156)}${"🐺".repeat(3)}` }];
  const characters = [{ ...person("Mira"), bio: `${"a".repeat(79)}🐺` }];
  const game = gameOf({ sounds, characters });
  const texts = [renderSection(game, "audio"), renderSection(game, "story", "summary")];
  expect(() => texts.map(encodeURIComponent)).not.toThrow(); // which half an emoji makes it do
});

test("a section can be added in its place, or replaced", () => {
  const before = [...BRIEF_SECTIONS];
  const note = { id: "note", title: "Note", order: 20, render: () => "one" };
  registerBriefSection(note);
  registerBriefSection({ ...note, render: () => "two" });
  expect(BRIEF_SECTIONS.map(({ id }) => id)).toEqual([
    "overview",
    "style",
    "objects",
    "note",
    "mechanics",
    "story",
    "audio",
  ]);
  expect(renderSection(smallGame, "note")).toBe("two");
  BRIEF_SECTIONS.splice(0, BRIEF_SECTIONS.length, ...before);
  expect(renderSection(smallGame, "note")).toBe("");
});

test("the first lines are those that say anything", () => {
  expect(firstLines("\n  one \n\t\n\ntwo\nthree", 2)).toBe("  one\ntwo");
});
