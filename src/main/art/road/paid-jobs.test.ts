import { cp, readFile, rename, rm } from "node:fs/promises";
import { afterEach, describe, expect, test, vi } from "vitest";
import { breaksOff, madePicture, madeSound, problem } from "../../../../test/generation-server.ts";
import { paint } from "../../../../test/painter.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Character } from "../../../shared/design/records/story.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import { picture, smallGame } from "../../../shared/edits/testing/small-game.ts";
import { lookFrame } from "../../../shared/look/look-in-use.ts";
import { restoreConceptEdit } from "../../../shared/planning/concepts.ts";
import { readJson, writeJson } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { disk } from "../../games/testing/failing-disk.ts";
import { sine, sound as soundOf } from "../../sound/testing/sounds.ts";
import { encodePcmWav } from "../../sound/wav.ts";
import { generateCover, previousCover } from "../look/cover.ts";
import { redrawShot } from "../look/snapshots.ts";
import { generateStoryConcept, sendToLibrary } from "../look/story-art.ts";
import { generateStyleFrame } from "../look/style-frame.ts";
import { drawConceptSheet } from "../objects/concept-sheets.ts";
import { generateObjectImages } from "../objects/object-pictures.ts";
import { upload } from "../objects/uploads.ts";
import { makeSounds, uploadSound } from "../sounds/sounds.ts";
import { generateTerrainArt } from "../terrain/terrain-art.ts";
import { ArtGame, soon } from "../testing/art-game.ts";
import { REMOVED_MEANWHILE } from "./art-host.ts";
import { collectImages } from "./collect-pictures.ts";
import { payForOne } from "./paid-jobs.ts";
import { type Pipeline, spent } from "./receipts.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);
afterEach(() => {
  Object.assign(disk, { full: null, held: null });
});

const VIAL = "n_vial";
const LAMPS = ["lamp", "net"].map((key) => ({ id: `n_${key}`, key, name: key, kind: "prop" }));
const [LAMP, NET] = ["n_lamp", "n_net"] as const;
const draw = (game: ArtGame, ...ids: string[]) => generateObjectImages(game.host, ids.length > 0 ? ids : [VIAL]);
const edit = (game: ArtGame, type: string, fields: object) => game.session.edit({ type, id: VIAL, ...fields } as Edit);

const undo = ({ session: { changes } }: ArtGame) => changes.undo(changes.list()[0]?.id ?? "");

/** The studio ends there and then; what it was doing never gets any further. */
function killedBefore(game: ArtGame, job: string): Promise<void> {
  return new Promise((killed) => {
    game.onceBefore(job, () => {
      disk.full = null;
      void game.kill().then(killed);
      return new Promise(() => {});
    });
  });
}

/** The record of paid work says this when the game is opened next. */
function openedWith(game: ArtGame, noted: object): void {
  const opening = vi.spyOn(game, "open").mockImplementation(async () => {
    opening.mockRestore();
    const [receipt = ""] = (await game.files("paid")).filter((file) => file.endsWith(".json"));
    const path = dataPath(game.dir, "paid", receipt);
    await writeJson(path, { ...((await readJson(path)) as object), ...noted });
    await game.open();
  });
}

function openedAfter35Days(game: ArtGame): void {
  openedWith(game, { startedAt: new Date(Date.now() - 35 * 24 * 3_600_000).toISOString() });
}

type Case = {
  /** Draws, and gives what came of it. */
  act(game: ArtGame): Promise<unknown>;
  design?: object;
  /** What the account was asked for. */
  paid: number;
  told: string | undefined;
  /** Whether the object has a picture in the end. */
  drawn: boolean;
};

const REFUSED = "The image model turned this picture down (its content filter). Try again, or say it another way.";

const CASES: Record<string, Case> = {
  "all goes well": { act: draw, paid: 1, told: undefined, drawn: true },
  "nobody is signed in": {
    async act(game) {
      game.signedIn = false;
      return draw(game);
    },
    paid: 0,
    told: "not signed in to a Plumora account",
    drawn: false,
  },
  "the game is open read-only": {
    design: { ...smallGame, schemaRev: 99 },
    act: draw,
    paid: 0,
    told: "This game was made by a newer version of Plumora Engine, so it's open read-only: update the app to change it.",
    drawn: false,
  },
  "the model declines": {
    act(game) {
      game.server.next("POST /images", problem(400, { message: "moderation" }));
      return draw(game);
    },
    paid: 1,
    told: REFUSED,
    drawn: false,
  },
  "the answer is no picture, and the next one is": {
    async act(game) {
      game.server.next("POST /images", madePicture(Buffer.from("no picture"), 0.5));
      const first = await draw(game);
      expect(game.session.file.costUsd).toBe(0.5);
      expect(await draw(game)).toEqual([{ id: VIAL, ok: true }]);
      return first;
    },
    paid: 2,
    told: "The image model sent back no picture. Try again, or pick another model for the Artist.",
    drawn: true,
  },
  "the answer is lost": {
    act(game) {
      game.server.next("POST /images", breaksOff);
      return draw(game);
    },
    paid: 1,
    told: "Couldn't reach Plumora. Check the internet connection and try again.",
    drawn: false,
  },
  "it is asked for twice at once, by id and again by name": {
    async act(game) {
      const [first, second] = await Promise.all([draw(game, VIAL, VIAL), draw(game)]);
      expect(first).toHaveLength(1);
      return [...first, ...second];
    },
    paid: 1,
    told: "already generating",
    drawn: true,
  },
  "the disk is full": {
    act(game) {
      disk.full = /\.plumora/;
      return draw(game);
    },
    paid: 0,
    told: "The disk is full.",
    drawn: false,
  },
  "the disk fills up while it is drawn, and has room again when it is asked for anew": {
    async act(game) {
      game.onceBefore("storedPicture", () => {
        disk.full = /images|paid/;
      });
      const first = await draw(game);
      disk.full = null;
      expect(await draw(game)).toEqual([{ id: VIAL, ok: true }]);
      return first;
    },
    paid: 1,
    told: "The disk is full.",
    drawn: true,
  },
  "the object is deleted meanwhile, and brought back": {
    async act(game) {
      game.onceBefore("storedPicture", () => edit(game, "node.remove", {}));
      const first = await draw(game);
      await game.session.changes.undo(game.session.changes.list()[0]?.id ?? "");
      return first;
    },
    paid: 1,
    told: REMOVED_MEANWHILE.error,
    drawn: true,
  },
  "the object is deleted meanwhile, and brought back after 35 days": {
    async act(game) {
      game.onceBefore("storedPicture", () => edit(game, "node.remove", {}));
      const first = await draw(game);
      await game.session.changes.flush();
      openedAfter35Days(game);
      await game.kill();
      await soon(() => expect([...game.session.generating]).toEqual([]));
      await game.session.changes.undo(game.session.changes.list()[0]?.id ?? "");
      return first;
    },
    paid: 1,
    told: REMOVED_MEANWHILE.error,
    drawn: true,
  },
  "the game is closed while it is drawn, and opened again": {
    async act(game) {
      let answer = () => {};
      game.server.next("POST /images", async (response, request) => {
        await new Promise<void>((go) => {
          answer = go;
        });
        await madePicture(await paint(request.body))(response, request);
      });
      const drawing = draw(game);
      await soon(() => expect(game.server.count("POST /images")).toBe(1));
      await game.close();
      answer();
      const outcomes = await drawing;
      await game.open();
      return outcomes;
    },
    paid: 1,
    told: "This game was closed: open it again to change it.",
    drawn: true,
  },
  "the studio is killed before the drawing is stored": {
    async act(game) {
      const killed = killedBefore(game, "storedPicture");
      void draw(game);
      await killed;
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
  "the studio is killed when the drawing is on the disk, and that isn't noted yet": {
    async act(game) {
      const killed = killedBefore(game, "storedPicture");
      game.server.next("POST /images", async (response, request) => {
        disk.full = /paid.*json/;
        await madePicture(await paint(request.body))(response, request);
      });
      void draw(game);
      await killed;
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
  "the studio is killed, and it is asked for again as soon as the game is open": {
    async act(game) {
      const killed = killedBefore(game, "storedPicture");
      void draw(game);
      await killed;
      await draw(game); // it is busy with it, or has it by then
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
  "the studio is killed before the drawing is stored, and the game opened again after 35 days": {
    async act(game) {
      const killed = killedBefore(game, "storedPicture");
      openedAfter35Days(game);
      void draw(game);
      await killed;
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
  "after 35 days the game is closed again while the drawing is brought in": {
    async act(game) {
      const killed = killedBefore(game, "storedPicture");
      openedAfter35Days(game);
      void draw(game);
      await killed;
      let closed: Promise<void> | undefined;
      game.onceBefore("prepareFigure", async () => {
        closed = game.close();
        await soon(() => expect(game.session.refusal).not.toBeNull());
      });
      await soon(() => expect(closed).toBeDefined());
      await closed;
      await soon(() => expect([...game.session.generating]).toEqual([]));
      await game.open();
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
  "the studio is killed when it is in the game, and doesn't know": {
    async act(game) {
      const receipts = dataPath(game.dir, "paid");
      game.onceBefore("prepareFigure", () => cp(receipts, `${receipts}.then`, { recursive: true }));
      const drawn = await draw(game);
      const there = game.design;
      await rename(`${receipts}.then`, receipts).catch(() => cp(`${receipts}.then`, receipts, { recursive: true }));
      await rm(`${receipts}.then`, { recursive: true, force: true });
      await game.kill();
      await soon(async () => expect(await game.files("paid")).toEqual([]));
      expect(game.design).toEqual(there);
      return drawn;
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
  "the studio is killed while the figure is cut out": {
    async act(game) {
      const killed = killedBefore(game, "prepareFigure");
      void draw(game);
      await killed;
    },
    paid: 1,
    told: undefined,
    drawn: true,
  },
};

test.each(Object.entries(CASES))(
  "a picture is paid once: %s",
  async (_, { act, design = smallGame, paid, told, drawn }) => {
    await using game = await ArtGame.with(design);
    const outcomes = (await act(game)) as { error?: string }[] | undefined;
    expect(outcomes?.find(({ error }) => error)?.error).toBe(told);
    const picture = () => game.design.board.find(({ id }) => id === VIAL)?.image;
    if (drawn) await soon(() => expect(picture()).toMatchObject({ sprite: { height: 86 } }));
    else expect(picture()).toBeUndefined();
    // What is on the disk is what the design names, and nobody is kept from asking again.
    const { id } = picture() ?? {};
    const files = drawn ? [`${id}.cut.png`, `${id}.png`, `${id}.thumb.png`] : [];
    await soon(async () => expect([...(await game.files("paid")), ...game.session.generating]).toEqual([]));
    await collectImages(game.host, { grace: -1000 });
    expect(await game.files("images")).toEqual(files);
    expect(game.server.count("POST /images")).toBe(paid);
    expect(game.session.interrupted).toEqual([]);
  },
);

test("what is brought back while the rest of its sheet is still being cut gets its picture, too", async () => {
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS });
  game.onceBefore("preparePieces", async () => {
    await game.session.edit({ type: "node.remove", id: LAMP });
    game.onceBefore("prepareFigure", () => game.session.changes.undo(game.session.changes.list()[0]?.id ?? ""));
  });
  expect(await draw(game, LAMP, NET)).toEqual([
    { id: LAMP, ...REMOVED_MEANWHILE },
    { id: NET, ok: true },
  ]);
  await soon(() => expect(game.design.board.map(({ image }) => image?.sprite !== undefined)).toEqual([true, true]));
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(game.server.count("POST /images")).toBe(1);
});

test("a studio that is killed while it clears up after a sheet leaves nothing of it", async () => {
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS });
  const killed = new Promise<void>((done) => {
    disk.removing = (path) => {
      if (!/paid.*json$/.test(path)) return;
      disk.removing = undefined;
      void game.kill().then(done);
      return new Promise(() => {});
    };
  });
  void draw(game, LAMP, NET);
  await killed;
  await soon(async () => expect([...(await game.files("paid")), ...game.session.generating]).toEqual([]));
  expect(game.design.board.every(({ image }) => image?.sprite)).toBe(true);
  expect(game.server.count("POST /images")).toBe(1);
});

test("the concept art of someone who was removed waits for them, whoever has got their key meanwhile", async () => {
  const mira = { id: "ch_mira", key: "mira", name: "Mira", looks: "Small and wiry" };
  await using game = await ArtGame.with({ ...smallGame, characters: [mira] });
  const { changes } = game.session;
  const concept = () => game.design.characters[0]?.concept;
  game.onceBefore("storedPicture", () => game.session.edit({ type: "character.remove", key: "mira" }));
  expect(await generateStoryConcept(game.host, { kind: "character", key: "mira" })).toMatchObject({ ok: false });
  const [removal] = changes.list();
  await game.session.edit({ type: "character.upsert", character: { ...mira, id: "ch_other", looks: "A giant" } });
  await game.kill();
  await soon(() => expect([...game.session.generating]).toEqual([]));
  expect(concept()).toBeUndefined();
  await game.session.changes.undo(removal?.id ?? "");
  const wiry = () => game.design.characters.find(({ id }) => id === mira.id);
  await soon(() => expect(wiry()).toMatchObject({ key: "mira_2", concept: { source: "generated" } }));
  expect(concept()).toBeUndefined();
  expect(game.server.count("POST /images")).toBe(1);
});

const KEEPER = { kind: "character", key: "keeper" } as const;
const WIND = { id: "snd_wind", key: "wind", name: "Wind", kind: "ambience" };
const LOOK = { id: "snap_ink", name: "Ink", createdAt: "2026", shots: [{ kind: "title" }] };

type Redrawn = {
  ask(game: ArtGame, words: string): Promise<unknown>;
  now(game: ArtGame): string | undefined;
  /** Goes back to the one before, where an undo doesn't. */
  back?(game: ArtGame): Promise<unknown>;
  /** How many earlier ones there are. */
  earlier(game: ArtGame): number | undefined;
};

const REDRAWN: Record<string, Redrawn> = {
  "concept art": {
    async ask(game, looks) {
      const [keeper] = game.design.characters;
      await game.session.edit({ type: "character.upsert", character: { ...keeper, looks } } as Edit);
      return generateStoryConcept(game.host, KEEPER);
    },
    now: ({ design }) => design.characters[0]?.concept?.id,
    earlier: ({ design }) => design.characters[0]?.concepts.length,
  },
  "a concept sheet": {
    async ask(game, imagePrompt) {
      await game.session.edit({ type: "node.update", id: "n_keeper", patch: { imagePrompt } });
      return (await drawConceptSheet(game.host, "n_keeper"))[0];
    },
    now: ({ design }) => design.board.find(({ id }) => id === "n_keeper")?.sheet?.id,
    earlier: ({ design }) => design.board.find(({ id }) => id === "n_keeper")?.sheetVersions.length,
  },
  "the game's screenshot": {
    ask: (game, caption) => generateStyleFrame(game.host, caption),
    now: ({ design }) => lookFrame(design.style)?.id,
    earlier: ({ design }) => design.style.moodboard.filter(({ frame }) => !frame).length,
  },
  "a cover": {
    ask: (game, idea) => generateCover(game.host, idea),
    now: ({ session }) => session.file.cover?.image,
    back: (game) => previousCover(game.host),
    earlier: ({ session }) => Number(session.file.cover?.previous !== undefined),
  },
  "an object's picture": {
    async ask(game, description) {
      await game.session.edit({ type: "node.update", id: "n_keeper", patch: { description } });
      const [drawn] = await draw(game, "n_keeper");
      const object = game.design.board.find(({ id }) => id === "n_keeper");
      // The user goes back to the picture that it had at first.
      const patch = { image: FIRST, versions: object?.image ? [object.image] : [] };
      if (drawn?.ok) await game.session.edit({ type: "node.update", id: "n_keeper", patch });
      return drawn;
    },
    now: ({ design }) => design.board.find(({ id }) => id === "n_keeper")?.image?.id,
    earlier: ({ design }) => design.board.find(({ id }) => id === "n_keeper")?.versions.length,
  },
};
const FIRST = { ...picture("img_first"), createdAt: "2026-01-01" };

test.each(Object.entries(REDRAWN))(
  "%s that comes late joins the earlier ones where there is a newer one",
  async (_, { ask, now, earlier }) => {
    await using game = await ArtGame.with({
      ...smallGame,
      characters: [{ id: "ch_keeper", key: "keeper", name: "Keeper" }],
      style: { ...smallGame.style, snapshots: [LOOK] },
    });
    game.onceBefore("storedPicture", () => {
      disk.full = /images/;
    });
    expect(await ask(game, "Old")).toMatchObject({ ok: false });
    disk.full = null;
    expect(await ask(game, "Young")).toMatchObject({ ok: true });
    const newest = now(game);
    const before = earlier(game) ?? 0;
    await game.kill();
    await soon(async () => expect(await game.files("paid")).toEqual([]));
    expect([newest, now(game), earlier(game)]).toEqual([expect.any(String), newest, before + 1]);
  },
);

const redrawn = (_: ArtGame, ask: (words: string) => Promise<unknown>) => ask("Young");

test.each<[string, string, typeof redrawn]>([
  ["concept art", "another drawing", redrawn],
  ["the game's screenshot", "another drawing", redrawn],
  [
    "concept art",
    "another drawing, which a full disk didn't let be noted",
    async (game, ask) => {
      game.onceBefore("storedPicture", () => {
        disk.full = /paid/;
      });
      const drawn = await ask("Young");
      disk.full = null;
      return drawn;
    },
  ],
  [
    "concept art",
    "the user's own picture",
    (game) => {
      const concept = { ...picture("img_own"), source: "uploaded" };
      const character = { ...game.design.characters[0], concept };
      return game.session.edit({ type: "character.upsert", character } as Edit);
    },
  ],
  ["a concept sheet", "the Story's picture", (game) => sendToLibrary(game.host, KEEPER)],
])("%s that comes late replaces nothing that an undo went back to from %s", async (name, _, bring) => {
  const { ask, now, earlier } = REDRAWN[name] as Redrawn;
  const characters = [{ id: "ch_keeper", key: "keeper", name: "Keeper", object: "n_keeper" }];
  await using game = await ArtGame.with({ ...smallGame, characters });
  expect(await ask(game, "First")).toMatchObject({ ok: true });
  const [first, before] = [now(game), earlier(game) ?? 0];
  game.onceBefore("storedPicture", () => {
    disk.full = /images/;
  });
  expect(await ask(game, "Old")).toMatchObject({ ok: false });
  disk.full = null;
  game.session.changes.closeAll();
  expect(await bring(game, (words) => ask(game, words))).toMatchObject({ ok: true });
  await undo(game);
  expect([now(game), earlier(game)]).toEqual([first, before]);
  await game.session.unsaved();
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect([now(game), earlier(game)]).toEqual([first, before + 1]);
});

test("what comes late is shown where an undo has left nothing: nobody would find it among the earlier ones", async () => {
  const characters = [{ id: "ch_keeper", key: "mira", name: "Mira", looks: "Small" }];
  await using game = await ArtGame.with({ ...smallGame, characters, sounds: [{ ...WIND, prompt: "Old" }] });
  const ask = async () => [
    await generateStoryConcept(game.host, { kind: "character", key: "mira" }),
    ...(await makeSounds(game.host, ["wind"])),
  ];
  const now = () => [game.design.characters[0]?.concept?.id, game.design.sounds[0]?.file];
  disk.full = /images|sounds/;
  expect(await ask()).toMatchObject([{ ok: false }, { ok: false }]);
  disk.full = null;
  await game.session.edit({
    type: "character.upsert",
    character: { ...game.design.characters[0], looks: "Tall" },
  } as Edit);
  await game.session.edit({ type: "sound.upsert", sound: { ...game.design.sounds[0], prompt: "Young" } } as Edit);
  expect(await ask()).toMatchObject([{ ok: true }, { ok: true }]);
  const young = now();
  const { changes } = game.session;
  for (const { id } of changes.list().slice(0, 2)) await changes.undo(id);
  expect(now()).toEqual([undefined, undefined]);
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(now()).toEqual([expect.any(String), expect.any(String)]);
  expect(now()).not.toEqual(young);
});

test.each<[string, object, string[]]>([
  ["only what was redrawn", {}, [LAMP]],
  ["all of it, as an earlier studio noted", { overtaken: undefined, isOvertaken: true }, [LAMP, NET]],
])("a sheet that comes late leaves alone what an undo went back to: %s", async (_, noted, left) => {
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS });
  const ask = async (description: string, ...ids: string[]) => {
    for (const id of ids) await game.session.edit({ type: "node.update", id, patch: { description } });
    return (await draw(game, ...ids)).map(({ ok }) => ok);
  };
  expect(await ask("First", LAMP, NET)).toEqual([true, true]);
  const first = game.design.board.map(({ image }) => image?.id);
  game.onceBefore("storedPicture", () => {
    disk.full = /images/;
  });
  expect(await ask("Old", LAMP, NET)).toEqual([false, false]);
  disk.full = null;
  expect(await ask("Young", LAMP)).toEqual([true]);
  await undo(game);
  openedWith(game, noted);
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  const { board } = game.design;
  expect(board.flatMap(({ id, image }) => (first.includes(image?.id) ? [id] : []))).toEqual(left);
  expect(board.map(({ versions }) => versions.length)).toEqual([1, 1]);
  expect(game.server.count("POST /images")).toBe(3);
});

test("what comes late replaces nothing that the user went back to from a picture or a sound of their own", async () => {
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS, sounds: [WIND] });
  const ask = async (words: string) => {
    await edit(game, "node.update", { id: LAMP, patch: { description: words } });
    await game.session.edit({ type: "sound.upsert", sound: { ...game.design.sounds[0], prompt: words } } as Edit);
    game.server.next("POST /sounds", madeSound(0.1, words.length / 10));
    return [...(await draw(game, LAMP)), ...(await makeSounds(game.host, ["wind"]))].map(({ ok }) => ok);
  };
  const now = () => [game.design.board[0]?.image?.id, game.design.sounds[0]?.file];
  expect(await ask("First")).toEqual([true, true]);
  const first = now();
  disk.full = /images|sounds/;
  expect(await ask("Another")).toEqual([false, false]);
  disk.full = null;
  const paid = game.server.received.length;
  const own = await readFile(dataPath(game.dir, "images", `${first[0]}.png`));
  expect(await upload(game.host, own, { objectId: LAMP })).toMatchObject({ ok: true });
  await undo(game);
  const wind = encodePcmWav(soundOf(0.2, sine(440, -6)));
  expect(await uploadSound(game.host, WIND.id, wind, "wind.wav")).toEqual({ ok: true });
  await undo(game);
  expect(now()).toEqual(first);
  await game.kill();
  await soon(() => expect([...game.session.generating]).toEqual([]));
  expect(now()).toEqual(first);
  expect(game.server.received.length).toBe(paid);
});

test.each([
  ["waits for a full disk", false],
  ["is being drawn, and the studio is killed", true],
])("an earlier picture stays where the user picks it while a paid one %s", async (_, isKilled) => {
  const characters = [{ id: "ch_mira", key: "mira", name: "Mira", looks: "Small" }];
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS, characters });
  const lamp = () => game.design.board[0] as BoardNode;
  const mira = () => game.design.characters[0] as Character;
  const ask = async (words: string) => {
    await edit(game, "node.update", { id: LAMP, patch: { description: words } });
    await game.session.edit({ type: "character.upsert", character: { ...mira(), looks: words } });
    return Promise.all([
      draw(game, LAMP).then(([drawn]) => drawn?.ok),
      generateStoryConcept(game.host, { kind: "character", key: "mira" }).then(({ ok }) => ok),
      generateCover(game.host, words).then(({ ok }) => ok),
    ]);
  };
  const now = () => [lamp().image?.id, mira().concept?.id, game.session.file.cover?.image];
  expect(await ask("First")).toEqual([true, true, true]);
  const first = now();
  expect(await ask("Second")).toEqual([true, true, true]);
  if (isKilled) {
    const all = new Promise<void>((come) => {
      let waiting = 0;
      game.beforePictures = (job) => {
        if (job === "storedPicture" && ++waiting === first.length) come();
        return job === "storedPicture" && new Promise(() => {});
      };
    });
    void ask("Third");
    await all;
    game.beforePictures = () => {};
  } else {
    disk.full = /images/;
    expect(await ask("Third")).toEqual([false, false, false]);
    disk.full = null;
  }
  await game.session.edit(restoreConceptEdit(lamp(), first[0] ?? "") as Edit);
  const { concept, concepts } = mira();
  const picked = { ...mira(), concept: concepts[0], concepts: concept ? [concept] : [] };
  await game.session.edit({ type: "character.upsert", character: picked });
  expect(await previousCover(game.host)).toEqual({ ok: true });
  expect(now()).toEqual(first);
  await game.session.unsaved();
  await game.kill();
  await soon(() => expect([...game.session.generating]).toEqual([]));
  expect(now()).toEqual(first);
});

/** These have no earlier ones, or one at most. */
const WAITING: Record<string, Omit<Redrawn, "earlier">> = {
  "a picture of a look": {
    ask: (game, caption) => redrawShot(game.host, LOOK.id, "title", caption),
    now: ({ design }) => design.style.snapshots[0]?.shots[0]?.image?.id,
  },
  "the ground": {
    async ask(game, description) {
      await game.session.edit({ type: "node.update", id: "n_rock", patch: { description } });
      return (await generateTerrainArt(game.host, ["n_rock"]))[0];
    },
    now: ({ design }) => design.board.find(({ id }) => id === "n_rock")?.terrain?.sheet?.id,
  },
  "a cover": REDRAWN["a cover"] as Redrawn,
  "a sound": {
    async ask(game, prompt) {
      await game.session.edit({ type: "sound.upsert", sound: { ...game.design.sounds[0], prompt } } as Edit);
      game.server.next("POST /sounds", madeSound(0.1, prompt.length / 10));
      return (await makeSounds(game.host, ["wind"]))[0];
    },
    now: ({ design }) => design.sounds[0]?.file,
  },
};

describe.each(Object.entries(WAITING))("%s that comes late, where there is a newer one", (_, { ask, now, back }) => {
  const gameWithFirst = async () => {
    const game = await ArtGame.with({
      ...smallGame,
      board: [{ id: "n_rock", key: "rock", name: "Rock", kind: "tile" }],
      sounds: [WIND],
      style: { ...smallGame.style, snapshots: [LOOK] },
    });
    expect(await ask(game, "First")).toMatchObject({ ok: true });
    return game;
  };
  /** It is paid for, and can't be brought in. */
  const askInVain = async (game: ArtGame, words: string) => {
    disk.full = /images|sounds/;
    expect(await ask(game, words)).toMatchObject({ ok: false });
    disk.full = null;
  };
  const openAgain = async (game: ArtGame) => {
    openedAfter35Days(game);
    await game.kill();
    await soon(() => expect([...game.session.generating]).toEqual([]));
  };
  const paid = ({ server }: ArtGame) => server.count("POST /images") + server.count("POST /sounds");

  test("waits for whoever asks for it again, and replaces nothing before that", async () => {
    await using game = await gameWithFirst();
    for (const words of ["An old one", "Another old one"]) await askInVain(game, words);
    expect(await ask(game, "Newest")).toMatchObject({ ok: true });
    const newest = now(game);
    expect(await ask(game, "An old one")).toMatchObject({ ok: true });
    const chosen = now(game);
    await openAgain(game);
    expect([chosen, now(game)]).toEqual([expect.not.stringMatching(`^${newest}$`), chosen]);
    expect(await ask(game, "Another old one")).toMatchObject({ ok: true });
    expect(now(game)).not.toBe(chosen);
    expect([paid(game), await game.files("paid")]).toEqual([4, []]);
  });

  test("waits, too, when the newer one was taken back", async () => {
    await using game = await gameWithFirst();
    const first = now(game);
    await askInVain(game, "Old");
    expect(await ask(game, "Newest")).toMatchObject({ ok: true });
    await (back ?? undo)(game);
    expect(now(game)).toBe(first);
    await openAgain(game);
    expect(now(game)).toBe(first);
    expect(await ask(game, "Old")).toMatchObject({ ok: true });
    expect([paid(game), await game.files("paid")]).toEqual([3, []]);
  });

  test("waits, too, when that comes as late", async () => {
    await using game = await gameWithFirst();
    for (const words of ["Old", "Newest"]) await askInVain(game, words);
    await openAgain(game);
    expect(await ask(game, "Old")).toMatchObject({ ok: true });
    expect([paid(game), await game.files("paid")]).toEqual([3, []]);
  });
});

test("of all that a killed studio had paid for, nothing can be asked for again before it is in the game", async () => {
  const board = ["n_net", "n_lamp", "n_rope"].map((id) => ({ id, key: id.slice(2), name: id.slice(2), kind: "prop" }));
  const ids = board.map(({ id }) => id);
  await using game = await ArtGame.with({ ...smallGame, board });
  const all = new Promise((killed) => {
    let waiting = 0;
    game.beforePictures = () => {
      if (++waiting === ids.length) killed(undefined);
      return new Promise(() => {});
    };
  });
  void generateObjectImages(game.host, ids, { alone: true });
  await all;
  // By the time the second one is finished, the first is among the pictures that the third would be drawn after.
  const again = new Promise<unknown>((answer) => {
    game.beforePictures = () => {
      const drawn = game.design.board.filter(({ image }) => image);
      if (drawn.length === 0) return;
      game.beforePictures = () => {};
      const undrawn = ids.filter((id) => !drawn.some((object) => object.id === id));
      answer(generateObjectImages(game.host, undrawn, { alone: true }));
    };
  });
  await game.kill();
  expect(await again).toMatchObject([{ error: "already generating" }, { error: "already generating" }]);
  await soon(() => expect(game.design.board.filter(({ image }) => !image?.sprite)).toEqual([]));
  expect(game.server.count("POST /images")).toBe(ids.length);
});

test("a game that may lose something that is paid for says so until it is there, and waits for it a little", async () => {
  await using game = await ArtGame.with(smallGame);
  let answer = () => {};
  game.server.next("POST /images", async (response, request) => {
    await new Promise<void>((go) => {
      answer = go;
    });
    await madePicture(await paint(request.body))(response, request);
  });
  const drawing = draw(game);
  await soon(() => expect(game.server.count("POST /images")).toBe(1));
  expect(game.session.stillComing).toBe("Still being made, and already paid for: Red Vial.");
  const closed = game.close();
  await soon(() => expect(game.session.isLeaving).toBe(true));
  expect(await generateCover(game.host)).toEqual({ ok: false, error: "the game is being closed" });
  answer();
  await closed;
  expect(game.session.stillComing).toBeNull();
  expect(await drawing).toEqual([{ id: VIAL, ok: true }]);
  expect(game.server.count("POST /images")).toBe(1);
  await game.open();
  expect(game.session.interrupted).toMatchObject([{ name: "the cover" }]);
});

test("to undo what was typed right before or after a picture came leaves the picture in the game", async () => {
  await using game = await ArtGame.with(smallGame);
  const type = (description: string) => edit(game, "node.update", { patch: { description } });
  const vial = () => game.design.board.find(({ id }) => id === VIAL);
  const undo = async () => {
    const { changes } = game.session;
    await changes.undo(changes.list().find(({ undoOf, items }) => !undoOf && items[0]?.review !== "undone")?.id ?? "");
    return [vial()?.description, vial()?.image !== undefined];
  };
  await type("Red");
  await draw(game);
  await type("Red, and warm");
  expect(await undo()).toEqual(["Red", true]);
  expect(await undo()).toEqual(["Red", false]);
});

test("a game that is read-only gets a new cover, though the studio is killed once it is paid for", async () => {
  await using game = await ArtGame.with({ ...smallGame, schemaRev: 99 });
  expect(await generateCover(game.host, "A storm")).toMatchObject({ ok: true });
  const first = game.session.file.cover;
  expect(first).toMatchObject({ source: "generated" });
  const killed = killedBefore(game, "storedPicture");
  void generateCover(game.host, "A calm sea");
  await killed;
  await soon(() => expect(game.session.file.cover?.previous).toEqual(first));
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(game.server.count("POST /images")).toBe(2);
});

test("what was ordered and couldn't be fetched is asked for again, and not ordered anew", async () => {
  await using game = await ArtGame.with(smallGame);
  const finish: Pipeline<object>["finish"] = async (_, __, job) => {
    const { data } = await job.made(0, async (order) => {
      asked.push(order);
      return { data: Buffer.from("frames"), costUsd: 0.1 };
    });
    return spent(`${data}`);
  };
  const asked: unknown[] = [];
  const film = () =>
    payForOne(game.host, { name: "film", finish }, VIAL, "it runs", async (job) => {
      await job.keep({});
      await job.pay(async (ordered) => {
        asked.push("anew");
        await ordered("clip 7");
        return Promise.reject(new Error("the server fails"));
      });
      return {};
    });
  expect(await film()).toEqual({ ok: false, error: "the server fails" });
  expect(await film()).toEqual({ ok: false, error: "frames" });
  expect(asked).toEqual(["anew", "clip 7"]);
  expect(await game.files("paid")).toEqual([]);
});

test("a clip whose order a full disk didn't take is named as still coming until that is noted", async () => {
  await using game = await ArtGame.with(smallGame);
  const told: (string | null)[] = [];
  const finish = async () => spent("");
  await payForOne(game.host, { name: "film", finish }, VIAL, "it runs", (job) =>
    job.pay(async (ordered) => {
      disk.full = /paid/;
      await ordered("clip 7");
      told.push(game.session.stillComing);
      disk.full = null;
      await game.session.unsaved();
      told.push(game.session.stillComing);
      const [receipt = ""] = await game.files("paid");
      told.push(await readFile(dataPath(game.dir, "paid", receipt), "utf8"));
      return { data: Buffer.from("frames"), costUsd: 0.1 };
    }),
  );
  expect(told).toEqual(["Still being made, and already paid for: Red Vial.", null, expect.stringContaining("clip 7")]);
});

test("the same moment isn't painted twice at once; another one is", async () => {
  await using game = await ArtGame.with(smallGame);
  const paint = (caption: string) => generateStyleFrame(game.host, caption);
  expect(await Promise.all([paint("The harbor"), paint("The harbor "), paint("The hill")])).toMatchObject([
    { ok: true },
    { ok: false, error: "this moment is being painted already" },
    { ok: true },
  ]);
  expect(game.server.count("POST /images")).toBe(2);
});

test("a look that couldn't be stored is painted anew for another camera", async () => {
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS });
  game.onceBefore("storedPicture", () => {
    disk.full = /images/;
  });
  expect(await generateStyleFrame(game.host, "The harbor")).toMatchObject({ error: "The disk is full." });
  disk.full = null;
  await game.session.edit({ type: "style.set", camera: "top-down" });
  expect(await generateStyleFrame(game.host, "The harbor")).toMatchObject({ ok: true });
  expect(game.server.count("POST /images")).toBe(2);
});

/** What may happen to a lamp's picture before the lamp is asked for again. */
const AGAIN: Record<string, { paid: number; left?: number; act(game: ArtGame): Promise<unknown> }> = {
  "it was deleted, and something else is drawn before it is there again": {
    paid: 2,
    async act(game) {
      game.onceBefore("storedPicture", () => game.session.edit({ type: "node.remove", id: LAMP }));
      await draw(game, LAMP);
      await draw(game, NET);
      await game.session.edit({ type: "node.add", node: LAMPS[0] } as Edit);
    },
  },
  "the disk was full for its piece of a sheet": {
    paid: 1,
    async act(game) {
      game.onceBefore("prepareFigure", () => {
        disk.full = /images/;
        game.onceBefore("storedPicture", () => {
          disk.full = null;
        });
      });
      expect(await draw(game, LAMP, NET)).toMatchObject([{ id: LAMP, ok: false }, { ok: true }]);
    },
  },
  "another program held the pictures, again and again": {
    paid: 1,
    async act(game) {
      disk.held = /images/;
      for (let times = 0; times < 3; times++) expect(await draw(game, LAMP)).toMatchObject([{ ok: false }]);
      disk.held = null;
    },
  },
  "nothing can be made of it, again and again": {
    paid: 2,
    async act(game) {
      game.beforePictures = (job) => {
        if (job === "storedPicture") throw new Error("a broken picture");
      };
      for (let times = 0; times < 2; times++) expect(await draw(game, LAMP)).toMatchObject([{ ok: false }]);
      game.beforePictures = () => {};
    },
  },
  "its picture was cleared away": {
    paid: 2,
    async act(game) {
      game.onceBefore("storedPicture", () => {
        disk.full = /images/;
      });
      await draw(game, LAMP);
      disk.full = null;
      const picture = (await game.files("paid")).find((file) => file.endsWith(".0")) ?? "";
      await rm(dataPath(game.dir, "paid", picture));
    },
  },
  "it is to look different by now": {
    paid: 2,
    left: 2, // the picture and its receipt: the old looks may come back
    async act(game) {
      game.onceBefore("storedPicture", () => {
        disk.full = /images/;
      });
      await draw(game, LAMP);
      disk.full = null;
      await game.session.edit({ type: "node.update", id: LAMP, patch: { description: "Of green glass" } });
    },
  },
};

test.each(Object.entries(AGAIN))("what was paid for is used when it is asked for again: %s", async (_, example) => {
  await using game = await ArtGame.with({ ...smallGame, board: LAMPS });
  await example.act(game);
  expect(await draw(game, LAMP)).toEqual([{ id: LAMP, ok: true }]);
  expect(game.server.count("POST /images")).toBe(example.paid);
  expect(await game.files("paid")).toHaveLength(example.left ?? 0);
});

test.each<[string, (game: ArtGame) => Promise<unknown>]>([
  ["the game is saved", (game) => game.session.edit({ type: "style.set", palette: ["#102030"] })],
  ["the studio is about to quit", (game) => game.session.unsaved()],
  ["some seconds have passed", async () => {}],
])("a picture that a full disk didn't take is named as still coming, and written when %s", async (_, save) => {
  await using game = await ArtGame.with(smallGame);
  game.server.next("POST /images", async (response, request) => {
    disk.full = /images|paid/;
    await madePicture(await paint(request.body))(response, request);
  });
  expect(await draw(game)).toMatchObject([{ error: "The disk is full." }]);
  expect(game.session.stillComing).toBe("Still being made, and already paid for: Red Vial.");
  expect(game.session.notSaved).toBe("The disk is full.");
  disk.full = null;
  await save(game);
  await soon(() => expect([game.session.stillComing, game.session.notSaved]).toEqual([null, null]));
  await game.kill();
  await soon(() => expect(game.design.board.find(({ id }) => id === VIAL)?.image?.sprite).toBeDefined());
  expect(game.server.count("POST /images")).toBe(1);
});
