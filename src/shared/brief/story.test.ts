/*
 * Checks how board objects and Story entries are matched, by link and by name, and which lines ask
 * for what the Story still lacks. Each test builds its own design with the planning helpers, and
 * only the sample text and the panel builder are shared. Gap lines are mostly compared word for
 * word and in order, so rewording one in the code under test breaks these tests. One test goes the
 * whole round: it reads the gaps, applies edits that answer them and expects none to be left.
 */
import { expect, test } from "vitest";
import type { Character } from "../design/records/story.ts";
import type { Edit } from "../edits/edit.ts";
import { applied, board, gameOf, object, person, thing } from "../planning/testing/games.ts";
import { entryGaps, says, storyGaps, storyGapsFor } from "./story-gaps.ts";
import { objectsOfStory, storyOf, thingName, worldGaps } from "./story-links.ts";

/**
 * At 86 characters this is just past the 80 that a bio must reach. Cut below that, the tests that
 * expect no gaps would fail.
 */
const written = "They keep the light burning, whatever the sea sends, and talk to nobody but the gulls.";
const panel = (title: string, fields: object) => ({ id: "p_1", title, ...fields });

test.each([
  ["Red car (side view)", "Red car"],
  ["Red car - Front ", "Red car"],
  ["Guard Left", "Guard"],
  ["Running Back", "Running Back"],
  ["Silver-Back", "Silver-Back"],
  ["Backpack", "Backpack"],
  ["Top hat", "Top hat"],
  ["Seaside", "Seaside"],
  [" (back)", " (back)"],
])("%s shows the %s", (name, expected) => {
  // A bare side at the end is dropped only where the other names bear it out: "Guard Right" makes
  // "Guard Left" a view of "Guard", while "Left Back" doesn't turn "Running Back" into "Running",
  // nor "Full-Back" shorten "Silver-Back".
  const others = ["Guard Right", "Red car", "Full-Back", "Left Back", "Running Back"].map((other) => ({ name: other }));
  expect(thingName(name, others)).toBe(expected);
});

test("an object stands for the entry it was made from, else for whoever it plays", () => {
  const design = gameOf({
    board: [
      thing("Hero", "character"),
      thing("Fox", "creature", { from: { kind: "lore", key: "fox" } }),
      thing("Ghost", "creature", { from: { kind: "lore", key: "gone" } }),
      thing("Rock", "prop"),
    ],
    characters: [person("Mira", { role: "player" }), person("Nan"), person("Teller", { storyOnly: true })],
    lore: [person("Fox", { kind: "creature" }), person("Town", { kind: "location" }), person("Ring", { kind: "item" })],
  });
  // Hero has no `from` and Mira names no object: they meet because Hero is the first character
  // object that nobody else plays, which makes it the player's.
  expect(storyOf(design, object(design, "Hero"))).toEqual({ kind: "character", key: "mira", name: "Mira" });
  expect(objectsOfStory(design, { kind: "lore", key: "fox" }).map(({ name }) => name)).toEqual(["Fox"]);
  const { notInStory, notInGame } = worldGaps(design);
  // Ghost is listed because its `from` names a key that no entry has. Rock, a prop without an
  // entry, isn't missed.
  expect(notInStory.map(({ name }) => name)).toEqual(["Ghost"]);
  // Teller is left out as `storyOnly`, and Town as a location: neither needs an object.
  expect(notInGame.map(({ name }) => name)).toEqual(["Nan", "Ring"]);
});

test("a panel says something once anything of it was filled in", () => {
  // A bar at 50 counts as untouched, so a single step to 51 is enough to say something.
  const bars = [{ low: "Shy", high: "Bold", value: 50 }];
  expect(says(panel("A", { kind: "bars", bars }) as never)).toBe(false);
  expect(says(panel("A", { kind: "bars", bars: [...bars, { ...bars[0], value: 51 }] }) as never)).toBe(true);
  // With its two spaces this body is 81 characters long, but only the 79 between them count.
  // Exactly 80 is enough.
  expect(says(panel("A", { kind: "text", body: ` ${"a".repeat(79)} ` }) as never, 80)).toBe(false);
  expect(says(panel("A", { kind: "text", body: "a".repeat(80) }) as never, 80)).toBe(true);
  expect(says(undefined)).toBe(false);
});

// The Japanese sentence has 7 characters: four of them (28) fall short and five (35) pass, though
// the gap line names 80 in either script.
test.each([
  ["a".repeat(79), "bio (too short: at least 80 characters)"],
  ["灯台を守る娘。".repeat(4), "bio (too short: at least 80 characters)"],
  ["灯台を守る娘。".repeat(5), undefined], // a script that says more with less
])("a text counts by what it says: %s", (bio, gap) => {
  const design = gameOf({ characters: [person("Guard", { many: true, bio })] });
  expect(entryGaps(design, design.characters[0] as Character).find((line) => line.startsWith("bio"))).toBe(gap);
});

test.each([
  ["Backstory", "Goal", []],
  ["Предыстория", "Цель", []],
  ["背景", "目標", []],
  ["Persönlichkeit", "Ziel", []],
  ["Hintergrund", "Age", ["Goal (in Details)"]],
  ["Abilities", "Age", ["Personality", "Backstory", "Goal (in Details)"]],
])("a page is read under the titles of its own language: %s", (title, label, gaps) => {
  // Any title but "Backstory" is used for both text panels, so one foreign title has to pass for
  // Personality and Backstory at once. "Abilities" passes for neither, and the label "Age" never
  // passes for a Goal.
  const panels = [
    panel(title, { kind: "text", body: written }),
    panel(title === "Backstory" ? "Personality" : title, { kind: "text", body: "Stern." }),
    panel("Details", { kind: "fields", rows: [{ label, value: "Peace" }] }),
  ];
  const design = gameOf({ characters: [person("Mira", { bio: written, looks: "Tall.", panels })] });
  expect(entryGaps(design, design.characters[0] as Character)).toEqual(gaps);
});

test("whoever does what each line asks is asked for nothing more", () => {
  const start = gameOf({ characters: [person("Guard", { many: true })], lore: [person("Wolf", { kind: "creature" })] });
  // Guard, being `many`, isn't asked for a Backstory, a Goal or a parent, unlike the player
  // character.
  expect(storyGaps(start)).toEqual([
    "The player character: write_character with role player, with their bio, looks, Personality, Backstory and Goal, and parent in the place they belong.",
    "A place the game happens in: write_lore kind location, with its description (what it is, what happened there) and looks.",
    "Guard (write_character guard) still needs: bio (who they are, what they want, how they talk); looks; Personality",
    "Wolf (write_lore wolf) still needs: description (what it is, where it comes from, why it's in the way); looks; Behaviour (how it acts: its mechanics are made from it)",
  ]);
  const personality = panel("Personality", { kind: "text", body: "Stern." });
  const pastimes = panel("Favourite pastimes", { kind: "text", body: "Chess." });
  const details = panel("Details", { kind: "fields", rows: [{ label: "Goal", value: "Peace" }] });
  const backstory = panel("Backstory", { kind: "text", body: written });
  const behaviour = panel("Behaviour", { kind: "text", body: written });
  const told = { bio: written, looks: "Tall." };
  const character = (fields: object) => ({ type: "character.upsert", character: { ...told, ...fields } }) as Edit;
  const lore = (fields: object) =>
    ({ type: "lore.upsert", entry: { looks: "Old.", description: written, ...fields } }) as Edit;
  // The unrelated pastimes come first: the panels that are asked for must be found behind them.
  const panels = [pastimes, personality, details, backstory];
  const design = applied(start, [
    lore({ key: "town", name: "Town", kind: "location" }),
    character({ key: "mira", name: "Mira", role: "player", parent: "town", panels }),
    character({ key: "guard", name: "Guard", many: true, panels: [personality] }),
    lore({ key: "wolf", name: "Wolf", kind: "creature", panels: [behaviour] }),
  ]);
  expect(storyGaps(design)).toEqual([]);
  // Mira's `parent` still says "town" here, but a key without an entry counts as no place.
  const homeless = { ...design, lore: design.lore.filter(({ key }) => key !== "town") };
  expect(entryGaps(homeless, design.characters[1] as never)).toEqual(["parent (the place they live or belong)"]);
});

test("a game without a world isn't asked for one", () => {
  const concept = (body: string) => [{ id: "s_1", title: "World and story", body }];
  const teller = person("Teller", { storyOnly: true });
  for (const body of ["None.", "> **No story**, it's a puzzle"]) {
    // A character that is `storyOnly` doesn't undo the "no story" answer, whereas an ordinary one
    // like Nan brings the questions back.
    expect(storyGaps(gameOf({ concept: concept(body), characters: [teller] }))).toEqual([]);
    expect(storyGaps(gameOf({ concept: concept(body), characters: [person("Nan")] }))).not.toEqual([]);
  }
  // Begins with the letters of "None" but isn't that answer, so only the whole word may count.
  expect(storyGaps(gameOf({ concept: concept("Nonetheless, a town.") }))).not.toEqual([]);
});

test("objects are added once the Story knows them by name", () => {
  const lore = [person("Wolf", { kind: "creature", description: written, looks: "Grey." })];
  const design = {
    ...board(),
    lore: gameOf({ lore }).lore,
    characters: gameOf({ characters: [person("Nan")] }).characters,
  };
  // " wolf (side view)" finds Wolf despite the space, the case and the view, so only that entry's
  // own gap is told. Lamp, an item, needs no entry, and Nan's gaps stay out since no object here
  // bears that name.
  const objects = [
    { name: " wolf (side view)", kind: "creature" },
    { name: "Fox", kind: "creature" },
    { name: "Bo", kind: "character" },
    { name: "Lamp", kind: "item" },
  ];
  expect(storyGapsFor(design, objects)).toEqual([
    "Wolf (write_lore wolf) still needs: Behaviour (how it acts: its mechanics are made from it)",
    "Fox has no Story entry by this name: write it first (write_lore kind creature), named as the object is.",
    "Bo has no Story entry by this name: write it first (write_character), named as the object is.",
  ]);
});
