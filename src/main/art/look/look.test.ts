/*
 * Runs covers, style frames, moodboard pins, snapshots and story concepts against a test server
 * that keeps the requests it receives. Each test builds its own ArtGame, calls the functions with
 * that game's host and reads the outcome back from the design or the project file. Several also
 * look at the server's requests, to show that a refused or doubled call asked for no drawing.
 * Steps within a test build on one another: pins, objects and request counts add up, so moving or
 * adding a call changes the numbers expected further down.
 */
import { expect, test } from "vitest";
import { problem } from "../../../../test/generation-server.ts";
import type { Character } from "../../../shared/design/records/story.ts";
import { SNAPSHOT_SHOTS } from "../../../shared/design/records/style.ts";
import { picture, smallGame } from "../../../shared/edits/testing/small-game.ts";
import { pinWidth, placeNew } from "../../../shared/look/moodboard.ts";
import { encodePng } from "../../imaging/files.ts";
import { drawn, FIGURES, MARKER } from "../../imaging/testing/drawn-pictures.ts";
import { ArtGame } from "../testing/art-game.ts";
import { generateCover, previousCover, setCoverPicture } from "./cover.ts";
import { pinImages, pinPictures } from "./moodboard.ts";
import { newSnapshot, redrawShot } from "./snapshots.ts";
import { generateStoryConcept, sendToLibrary, thingKind } from "./story-art.ts";
import { generateStyleFrame } from "./style-frame.ts";

const HERO = await encodePng((await drawn(FIGURES["hero with a marker"], 256)).picture);

/** The words of each drawing that was asked for. */
const asked = (game: ArtGame): string[] => game.server.received.map(({ body }) => body.prompt);

test("a cover is drawn once, and the one before it can be put back", async () => {
  await using game = await ArtGame.with(smallGame);
  // Both calls start before either is awaited to its end, so the second meets the first one's
  // claim on the cover and is turned away instead of waiting.
  const covers = await Promise.all([generateCover(game.host, "A storm"), generateCover(game.host)]);
  expect(covers[1]).toEqual({ ok: false, error: "the cover is being drawn already" });
  // One pair in the list also proves that only one drawing was asked for.
  expect(game.server.received.map(({ body }) => [body.aspect_ratio, body.quality])).toEqual([["3:4", "high"]]);
  const image = covers[0].ok ? covers[0].imageId : "";
  expect(game.session.file.cover).toEqual({
    image,
    source: "generated",
    createdAt: expect.any(String),
    title: "Last Light",
  });
  expect(await setCoverPicture(game.host, HERO)).toEqual({ ok: true });
  expect(game.session.file.cover).toMatchObject({ source: "uploaded", previous: { image } });
  expect(await previousCover(game.host)).toEqual({ ok: true });
  expect(game.session.file.cover).toMatchObject({ image, previous: { source: "uploaded" } });
  // The cover keeps a single step back: useCover drops the old cover's own `previous` before
  // nesting it. Going back therefore swaps the two, and going back again would swap them once
  // more.
  expect(game.session.file.cover?.previous).not.toHaveProperty("previous");
  expect(game.session.changes.list()).toEqual([]); // the design's history has no part in it
});

test("the game's screenshot is pinned above all else, and colours a game that has none", async () => {
  // The empty palette lets the new frame's colours fill it, and the one pin at y 50 is what the
  // frame has to be placed above.
  const style = {
    ...smallGame.style,
    palette: [],
    moodboard: [{ id: "pin_a", image: picture("img_a"), x: 30, y: 50 }],
  };
  await using game = await ArtGame.with({ ...smallGame, style });
  const frame = await generateStyleFrame(game.host, "The keeper on the stairs");
  expect(frame).toMatchObject({ ok: true });
  const { moodboard, palette } = game.design.style;
  // The frame lines up with the pin's x of 30 and ends 24 above it: 50 - 293 - 24 puts its top at
  // -267, so y may be negative.
  expect(moodboard[1]).toMatchObject({
    x: 30,
    y: 50 - 293 - 24,
    w: 520,
    frame: true,
    image: { prompt: "The keeper on the stairs" },
  });
  expect(palette.length).toBeGreaterThan(2);
  expect(palette.every((colour) => /^#[0-9a-f]{6}$/.test(colour))).toBe(true);

  const full = Array.from({ length: 199 }, (_, n) => ({ id: `pin_${n}`, image: picture("img_a") }));
  // The board holds pin_a and the frame already, so 198 more make 200, and the next frame finds no
  // room.
  await game.session.edit({ type: "mood.pin", pins: full.slice(0, 198) });
  expect(await generateStyleFrame(game.host, "No room")).toMatchObject({
    error: expect.stringContaining("unpin some first"),
  });
  // Still the one request from the first frame: a full board is noticed before a drawing is asked
  // for.
  expect(game.server.count("POST /images")).toBe(1);
});

test("new pins stand beside what is there, and show a drawn figure alone", async () => {
  // Widths keep the area about equal: 260 × 195 at 4:3, 225 × 225 for a square, 300 × 169 at 16:9.
  // A ratio of 0 gets the 4:3 width, and extreme ratios stop at 380 and 140.
  expect([4 / 3, 1, 16 / 9, 0, 100, 0.01].map(pinWidth)).toEqual([260, 225, 300, 260, 380, 140]);
  const size = { w: 260, h: 195 };
  const there = [{ x: 0, y: 0, w: 500, h: 300 }];
  // The first pin stands 48 right of the existing edge at 500. Further ones step by 260 + 24 =
  // 284, and the fourth starts a new row at 195 + 24 = 219.
  expect(placeNew(there, [size, size, size, size])).toEqual([
    { x: 548, y: 0 },
    { x: 832, y: 0 },
    { x: 1116, y: 0 },
    { x: 548, y: 219 },
  ]);
  // A given point becomes the middle of the first pin: 130 - 260 / 2 = 0 and 100 - 195 / 2 = 2.5,
  // rounded to 3. The next is shifted by 32 both ways, and what already lies there isn't avoided.
  expect(placeNew(there, [size, size], { x: 130, y: 100 })).toEqual([
    { x: 0, y: 3 },
    { x: 32, y: 35 },
  ]);

  await using game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(HERO);
  const image = { ...picture(id), prompt: `Hand marker: ${MARKER}` };
  // Gives the stored picture a place in the game: the pin's source names this object, and the
  // prompt tells of the marker.
  await game.session.edit({ type: "node.update", id: "n_vial", patch: { image } });
  const pinned = await pinImages(game.host, [id, "img_none"], { notes: [" Her coat "] });
  expect(pinned).toMatchObject({ ok: true, skipped: ["img_none"] });
  const [pin] = game.design.style.moodboard;
  expect(pin).toMatchObject({ note: "Her coat", source: "Last Light · Red Vial" });
  const shown = await game.host.readImage(pin?.image.id ?? "");
  expect(await game.host.pictures.run("mainColours", shown ?? HERO, 8)).not.toContainEqual([0, 255, 0]);
  expect(await pinPictures(game.host, [])).toMatchObject({ error: "nothing to pin" });
  await Promise.all([pinImages(game.host, [id]), pinImages(game.host, [id])]); // at once, yet side by side
  const places = game.design.style.moodboard.map(({ x, y }) => `${x}, ${y}`);
  expect([places.length, new Set(places).size]).toEqual([3, 3]);
});

test("a look's pictures are drawn three at a time, all are kept, and one that failed can be drawn alone", async () => {
  await using game = await ArtGame.with(smallGame);
  const shots = (["title", "level", "level", "cast", "ui", "moment"] as const).map((kind) => ({ kind }));
  // The first drawing to reach the server fails. As several are under way at once, which shot that
  // is isn't fixed, so the test looks it up below.
  game.server.next("POST /images", problem(402));
  const made = await newSnapshot(game.host, { name: " Ink ", shots, library: ["a", "b"] });
  expect(made).toMatchObject({ ok: true, error: "not in the library: a, b" });
  // The second "level" is dropped, as a look has one shot of a kind; redrawShot finds its shot by
  // that kind.
  expect(made.shots.map(({ kind }) => kind)).toEqual(["title", "level", "cast", "ui", "moment"]);
  const undrawn = () => game.design.style.snapshots[0]?.shots.filter(({ image }) => !image).map(({ kind }) => kind);
  const [failed] = made.shots.filter(({ ok }) => !ok).map(({ kind }) => kind);
  expect(undrawn()).toEqual([failed]);
  expect(await redrawShot(game.host, made.id ?? "", failed ?? "title", "By night")).toMatchObject({ ok: true });
  expect(undrawn()).toEqual([]);
  expect(game.design.style.snapshots[0]?.shots.find(({ kind }) => kind === failed)?.caption).toBe("By night");
  // Five shots, the failed one included, and one redrawing.
  expect(game.server.count("POST /images")).toBe(6);
  expect([...game.session.generating]).toEqual([]);

  const names = [
    await newSnapshot(game.host, { name: "Ink", shots: [{ kind: "title" }] }),
    await newSnapshot(game.host, { shots: [{ kind: "boss" as never }] }),
  ];
  expect(game.design.style.snapshots.map(({ name }) => name)).toEqual(["Ink", "Ink 2"]);
  expect(names[1]?.error).toBe("which shots? title, level, cast, ui, moment");
});

test("pictures of a new look that wait for their turn aren't paid for at a higher quality than was agreed", async () => {
  await using game = await ArtGame.with({ ...smallGame, style: { ...smallGame.style, quality: "draft" } });
  // Raises the quality while the snapshot is being made. The first three shots go out as agreed;
  // the two still waiting must be refused, not drawn at the new quality.
  game.onceBefore("isPicture", () => game.session.edit({ type: "style.set", quality: "high" }));
  const made = await newSnapshot(game.host, { shots: SNAPSHOT_SHOTS.map((kind) => ({ kind })) });
  const refused = { ok: false, error: expect.stringContaining("nothing was paid") };
  expect(made.shots.slice(3)).toMatchObject([refused, refused]);
  expect(game.server.received.filter(({ body }) => body.quality !== "low")).toEqual([]);
});

/**
 * Each record serves a case: Ada has a concept to be replaced, one map has a parent and one has
 * none, the cart's type decides its kind, and a religion can't become an object.
 */
const STORY = {
  characters: [{ id: "ch_ada", key: "ada", name: "Ada", bio: "She keeps the light.", concept: picture("img_old") }],
  lore: [
    { id: "lo_town", key: "town", name: "Town", kind: "location", description: "On a cliff." },
    { id: "lo_map", key: "map", name: "Map", kind: "map", parent: "town" },
    { id: "lo_free", key: "free", name: "Nowhere", kind: "map" },
    { id: "lo_cart", key: "cart", name: "Fish cart", kind: "item", type: "Flying carriage", description: "Smells." },
    { id: "lo_faith", key: "faith", name: "Faith", kind: "religion", description: "Light." },
  ],
};

test("concept art of the story leads to objects of the game", async () => {
  // "Cards" stays an item though it begins with "car", and so does a thing without a type.
  expect(["Flying carriage", "Old Oak Tree", "Cards", ""].map(thingKind)).toEqual(["vehicle", "prop", "item", "item"]);
  await using game = await ArtGame.with({ ...smallGame, ...STORY });
  const ada = { kind: "character", key: "ada" } as const;
  const lore = (key: string) => ({ kind: "lore", key }) as const;
  const drawing = Promise.all([generateStoryConcept(game.host, ada), generateStoryConcept(game.host, ada)]);
  expect(await drawing).toEqual([{ ok: true }, { ok: false, error: "it's busy already" }]);
  expect(game.design.characters[0]).toMatchObject({ concept: { source: "generated" }, concepts: [{ id: "img_old" }] });
  for (const key of ["town", "map", "cart"])
    expect(await generateStoryConcept(game.host, lore(key))).toEqual({ ok: true });
  const refused = [lore("free"), lore("none"), { kind: "character", key: "bob" } as const];
  expect(await Promise.all(refused.map((ref) => generateStoryConcept(game.host, ref)))).toMatchObject([
    { error: "Say what it's a map of first" },
    { error: 'no world entry "none"' },
    { error: 'no character "bob"' },
  ]);
  // One for Ada and one each for town, map and cart; the busy call and the three refusals asked
  // for nothing.
  expect(asked(game)).toHaveLength(4);

  const sent = await sendToLibrary(game.host, ada);
  expect(sent).toMatchObject({ ok: true, added: ["Ada"] });
  const made = game.design.board.at(-1);
  expect(made).toMatchObject({
    kind: "character",
    sheet: game.design.characters[0]?.concept,
    description: "She keeps the light.",
  });
  expect(game.design.characters[0]?.object).toBe(made?.id);
  const { object, ...parted } = game.design.characters[0] as Character; // as an older game may have it
  await game.host.edit({ type: "character.upsert", character: parted });
  // Sent again without its link, Ada leads to the object made before, not to a second one.
  expect(await sendToLibrary(game.host, ada)).toMatchObject({ objectId: made?.id });
  expect(game.design.characters[0]?.object).toBe(made?.id);
  expect(await sendToLibrary(game.host, lore("cart"))).toMatchObject({ ok: true });
  expect(game.design.board.at(-1)).toMatchObject({ name: "Fish cart", kind: "vehicle" });

  // Has to come before the text model is set below: a place needs one to be split into objects.
  expect(await sendToLibrary(game.host, lore("town"))).toMatchObject({
    error: expect.stringContaining("set it up in Settings"),
  });
  const wall = { name: "Wall", looks: "Grey stone", purpose: "", footprint: { w: 1, h: 1 }, solid: true };
  // The empty plan goes through the caller's schema, and the walls are put in after that,
  // unchecked. The same wall twice should still add one tile.
  game.textModel = (async ({ schema }: { schema: { parse(value: unknown): unknown } }) => ({
    answer: { ...(schema.parse(EMPTY_PLAN) as object), walls: [wall, wall] },
  })) as never;
  expect(await sendToLibrary(game.host, lore("town"))).toEqual({ ok: true, added: ["Wall"] });
  expect(game.design.board.at(-1)).toMatchObject({ kind: "tile", from: { key: "town" } });
  expect(await sendToLibrary(game.host, lore("map"))).toMatchObject({ error: expect.stringContaining("A map stays") });
  expect(await sendToLibrary(game.host, lore("faith"))).toMatchObject({
    error: expect.stringContaining("world knowledge"),
  });
});

/**
 * Declared below the test that uses it, which works because test bodies run only once the whole
 * module has been evaluated. Code at the top level above this line couldn't read it.
 */
const EMPTY_PLAN = Object.fromEntries(
  [
    "floors",
    "walls",
    "exits",
    "props",
    "interactables",
    "items",
    "characters",
    "creatures",
    "ui",
    "effects",
    "backdrops",
  ].map((name) => [name, []]),
);
