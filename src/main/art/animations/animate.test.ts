import { readFile, rm, writeFile } from "node:fs/promises";
import sharp from "sharp";
import { afterEach, describe, expect, test, vi } from "vitest";
import { json, problem } from "../../../../test/generation-server.ts";
import type { Outcome } from "../../../shared/art.ts";
import type { Animation, AnimEvent, SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { estimate } from "../../../shared/planning/estimate.ts";
import { PLAYER_ENDED } from "../../desktop/video.ts";
import { dataPath } from "../../games/game-folder.ts";
import { disk } from "../../games/testing/failing-disk.ts";
import { generateObjectImages } from "../objects/object-pictures.ts";
import { setObjectImage } from "../objects/prepare-object.ts";
import { REMOVED_MEANWHILE, uploaded } from "../road/art-host.ts";
import { recut, recutsOver } from "../road/recuts.ts";
import { ArtGame, soon } from "../testing/art-game.ts";
import { filmFor, playsFilms } from "../testing/films.ts";
import { generateAnimations } from "./animate.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);
afterEach(() => {
  vi.useRealTimers();
  Object.assign(disk, { full: null, held: null });
});

const OBJECT = "n_0";
const LOOPS = ["walk", "idle", "run"];

/** A game with one object, drawn already, whose animations' ids are "a_" and their names. */
async function gameWith(names: readonly string[], object: object = {}, game: object = {}) {
  const animations = names.map((name) => ({ id: `a_${name}`, name, loop: LOOPS.includes(name) }));
  const board = [{ id: OBJECT, key: "wolf", name: "Wolf", kind: "creature", animations, ...object }];
  const made = await ArtGame.with({ ...smallGame, board, characters: [], ...game });
  const films = filmFor(made.server);
  await generateObjectImages(made.host, [OBJECT]);
  made.session.changes.closeAll(); // what follows is undone by itself
  return Object.assign(made, { films });
}
type Game = Awaited<ReturnType<typeof gameWith>>;

const animate = (game: ArtGame, ...names: string[]) =>
  generateAnimations(game.host, OBJECT, names.length > 0 ? names.map((name) => `a_${name}`) : undefined);
const animation = (game: ArtGame, name: string) =>
  game.design.board[0]?.animations.find((one) => one.name === name) as Animation;
const errors = (outcomes: Outcome[]) => outcomes.flatMap((outcome) => (outcome.ok ? [] : [outcome.error]));

/** From then on another clip is asked for. */
const PROUDLY: Edit = {
  ...{ type: "animation.upsert", nodeId: OBJECT, id: "a_walk", name: "walk" },
  description: "Proudly",
};

/** The computer has other troubles than the clip, three times. */
async function withoutPlayer(act: () => Promise<Outcome[]>, code = "EPLAY"): Promise<Outcome[]> {
  const trouble = Object.assign(new Error("the browser can't start"), { code });
  const decode = vi.spyOn(playsFilms, "decode").mockRejectedValue(trouble);
  const outcomes = [...(await act()), ...(await act()), ...(await act())];
  decode.mockRestore();
  return outcomes;
}

/** The studio is killed while a clip is being made. `meanwhile` gets the text of its receipt, and gives the one that is found. */
async function killedWhileFilmed(game: Game, meanwhile = (receipt: string) => receipt): Promise<void> {
  const completed = json(200, { status: "completed", usage: { cost: 0.09 } });
  game.server.always("GET /videos/:id", json(200, { status: "running" }));
  void animate(game, "walk");
  await soon(async () => {
    const [file = ""] = (await game.files("paid")).filter((name) => name.endsWith(".json"));
    const path = dataPath(game.dir, "paid", file);
    const receipt = await readFile(path, "utf8");
    expect(receipt).toContain('"clip-');
    await writeFile(path, meanwhile(receipt));
  });
  await game.kill();
  game.server.always("GET /videos/:id", completed);
}

type Case = { act(game: Game): Promise<Outcome[] | undefined>; paid: number; told?: string; isMade?: boolean };

const still = { isStill: true };
const STILL = "the video came back without movement (the model held the picture still), so it wasn't used: try again";

const CASES: Record<string, Case> = {
  "all goes well": { act: (game) => animate(game, "walk"), paid: 1 },
  "it is asked for twice at once": {
    act: async (game) => (await Promise.all([animate(game, "walk"), animate(game)])).flat(),
    paid: 1,
    told: "already generating",
  },
  "nobody is signed in": {
    act(game) {
      game.signedIn = false;
      return animate(game, "walk");
    },
    paid: 0,
    told: "not signed in to a Plumora account",
    isMade: false,
  },
  "the clip shows somebody else": {
    act(game) {
      game.films.next.push({ isMixedUp: true });
      return animate(game, "walk");
    },
    paid: 1,
    told: "the video came back from another picture (the animator mixed up two clips), so it wasn't used: make it again",
    isMade: false,
  },
  "the clip is still, and the next one isn't": {
    async act(game) {
      game.films.next.push(still);
      return [...(await animate(game, "walk")), ...(await animate(game, "walk"))];
    },
    paid: 2,
    told: STILL,
  },
  "the account makes no clip of it, and then one": {
    async act(game) {
      game.server.next("GET /videos/:id", json(200, { status: "failed" }));
      return [...(await animate(game, "walk")), ...(await animate(game, "walk"))];
    },
    paid: 2,
    told: "Something went wrong with the video model.",
  },
  "the disk fills up when it arrives, and has room again when it is asked for anew": {
    async act(game) {
      game.onceBefore("cutClipParts", () => {
        disk.full = /images|videos|paid/;
      });
      const first = await animate(game, "walk");
      disk.full = null;
      return [...first, ...(await animate(game, "walk"))];
    },
    paid: 1,
    told: "The disk is full.",
  },
  "the animation is deleted meanwhile, and brought back": {
    async act(game) {
      const edit = { type: "animation.remove", nodeId: OBJECT, id: "a_walk" } as const;
      game.onceBefore("cutClipParts", () => game.session.edit(edit));
      const first = await animate(game, "walk");
      expect(animation(game, "walk")).toBeUndefined();
      await game.session.changes.undo(game.session.changes.list()[0]?.id ?? "");
      await soon(() => expect(animation(game, "walk")?.sheet).toBeDefined());
      return first;
    },
    paid: 1,
    told: REMOVED_MEANWHILE.error,
  },
  "its download fails again and again": {
    async act(game) {
      const refused = Array.from({ length: 6 }, () => problem(503));
      game.server.next("GET /videos/:id/content", ...refused);
      return [...(await animate(game, "walk")), ...(await animate(game, "walk")), ...(await animate(game, "walk"))];
    },
    paid: 1,
    told: "Try again in a minute",
  },
  "the browser that plays it can't start, again and again": {
    async act(game) {
      const outcomes = await withoutPlayer(() => animate(game, "walk"));
      return [...outcomes, ...(await animate(game, "walk"))];
    },
    paid: 1,
    told: "the browser can't start",
  },
  "the browser that plays it ends over it, for days": {
    async act(game) {
      const ends = () => withoutPlayer(() => animate(game, "walk"), PLAYER_ENDED);
      const outcomes = await ends();
      expect(await game.files("paid")).not.toEqual([]);
      vi.setSystemTime(Date.now() + 25 * 3_600_000);
      outcomes.push(...(await ends()));
      vi.useRealTimers();
      return [...outcomes, ...(await animate(game, "walk"))];
    },
    paid: 2, // by then it may be the clip
    told: "the browser can't start",
  },
  "the disk was full, and the object is called something else by now": {
    async act(game) {
      game.onceBefore("cutClipParts", () => {
        disk.full = /images/;
      });
      const first = await animate(game, "walk");
      disk.full = null;
      await game.session.edit({ type: "node.update", id: OBJECT, patch: { name: "Fox" } });
      return [...first, ...(await animate(game, "walk"))];
    },
    paid: 1,
    told: "The disk is full.",
  },
  "the studio is killed while it is cut": {
    async act(game) {
      const killed = new Promise<void>((done) => {
        game.onceBefore("cutClipParts", () => {
          void game.kill().then(done);
          return new Promise(() => {});
        });
      });
      void animate(game, "walk");
      await killed;
      return undefined;
    },
    paid: 1,
  },
  "the studio is killed while it is filmed": {
    async act(game) {
      await killedWhileFilmed(game);
      return undefined;
    },
    paid: 1,
  },
  "the game is opened, and the clip asked for, while another account is signed in": {
    async act(game) {
      await killedWhileFilmed(game, (receipt) => {
        game.payer = "kai";
        return receipt;
      });
      await soon(() => expect([...game.session.generating]).toEqual([]));
      const others = await animate(game, "walk");
      game.payer = "mira";
      return [...others, ...(await animate(game, "walk"))];
    },
    paid: 1,
    told: "it's being made on another Plumora account",
  },
  "the account has been making it for two days when it is asked for again": {
    async act(game) {
      const since = new Date(Date.now() - 48 * 3_600_000).toISOString();
      await killedWhileFilmed(game, (receipt) => {
        game.payer = "kai"; // so nobody waits for it
        return receipt.replace('"clip-1"', `"clip-1", "held": { "as": "pending", "since": "${since}" }`);
      });
      await soon(() => expect([...game.session.generating]).toEqual([]));
      game.payer = "mira";
      game.server.next("GET /videos/:id", json(200, { status: "running" }));
      return animate(game, "walk");
    },
    paid: 2,
  },
};

test.each(Object.entries(CASES))("a clip is paid once: %s", async (_, { act, paid, told, isMade = true }) => {
  await using game = await gameWith(["walk"]);
  const outcomes = (await act(game)) ?? [];
  expect(errors(outcomes)[0]).toEqual(told && expect.stringContaining(told));
  if (isMade) {
    await soon(() => expect(animation(game, "walk").sheet).toMatchObject({ video: true, cut: "cycle", frames: 22 }));
    const { id } = animation(game, "walk").sheet as { id: string };
    await soon(async () => expect(await game.files("videos")).toEqual([`${id}.mp4`]));
    expect(await game.files("images")).toEqual(expect.arrayContaining([`${id}.png`, `${id}.sheet.png`]));
  } else expect(animation(game, "walk").sheet).toBeUndefined();
  await soon(async () => expect([...(await game.files("paid")), ...game.session.generating]).toEqual([]));
  expect(game.server.count("POST /videos")).toBe(paid);
});

test("an animation that becomes dearer while its object's picture is drawn isn't filmed", async () => {
  const animations = [{ id: "a_walk", name: "walk", loop: true }];
  const board = [{ id: OBJECT, key: "mira", name: "Mira", kind: "character", animations }];
  await using game = await ArtGame.with({ ...smallGame, board, characters: [] });
  game.onceBefore("storedPicture", () =>
    game.session.edit({ type: "node.update", id: OBJECT, patch: { kind: "creature" } }),
  );
  expect(errors(await animate(game))).toEqual([expect.stringContaining("would cost about 9 cents now")]);
  expect(game.server.received.map(({ route }) => route)).toEqual(["POST /images"]);
});

test("a game that can't be changed pays for nothing", async () => {
  await using game = await gameWith(["walk"], {}, { schemaRev: 99 });
  expect(errors(await animate(game))[0]).toContain("it's open read-only");
  expect(game.server.received).toEqual([]);
});

test("a clip that was paid for comes when it is wanted again, also over one that was made for other words since", async () => {
  await using game = await gameWith(["walk"]);
  const describe = (description: string) =>
    game.session.edit({ type: "animation.upsert", nodeId: OBJECT, id: "a_walk", name: "walk", description });
  game.onceBefore("cutClipParts", () => {
    disk.full = /images/;
  });
  await describe("Slowly");
  expect(errors(await animate(game, "walk"))).toEqual(["The disk is full."]);
  disk.full = null;
  await describe("Limping");
  expect(errors(await animate(game, "walk"))).toEqual([]);
  const other = animation(game, "walk").sheet?.id;
  await describe("Slowly");
  expect(errors(await animate(game, "walk"))).toEqual([]);
  expect(animation(game, "walk").sheet?.id).not.toBe(other);
  expect(game.server.count("POST /videos")).toBe(2);
});

test("a clip that comes late doesn't replace what an undo went back to", async () => {
  await using game = await gameWith(["walk"]);
  const { changes } = game.session;
  const film = async (description: string) => {
    await game.session.edit({ type: "animation.upsert", nodeId: OBJECT, id: "a_walk", name: "walk", description });
    return errors(await animate(game, "walk"));
  };
  expect(await film("Proudly")).toEqual([]);
  const first = animation(game, "walk").sheet?.id;
  game.onceBefore("cutClipParts", () => {
    disk.full = /images/;
  });
  expect(await film("Slowly")).toEqual(["The disk is full."]);
  disk.full = null;
  expect(await film("Limping")).toEqual([]);
  const newest = animation(game, "walk").sheet?.id;
  await changes.undo(changes.list()[0]?.id ?? "");
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  const { sheet, versions } = animation(game, "walk");
  expect(sheet?.id).toBe(first);
  expect(versions.filter((one) => ![first, newest].includes(one.sheet?.id))).toHaveLength(1);
});

test("a clip that comes late doesn't replace the earlier frames that were picked while it waited", async () => {
  await using game = await gameWith(["walk"]);
  const shown = () => animation(game, "walk").sheet?.id;
  await animate(game, "walk");
  const first = shown();
  await animate(game, "walk");
  game.onceBefore("cutClipParts", () => {
    disk.full = /images/;
  });
  expect(errors(await animate(game, "walk"))).toEqual(["The disk is full."]);
  disk.full = null;
  const version = animation(game, "walk").versions.findIndex(({ sheet }) => sheet?.id === first);
  await game.session.edit({ type: "animation.restore", nodeId: OBJECT, id: "a_walk", version });
  expect(shown()).toBe(first);
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(shown()).toBe(first);
});

test.each([
  ["a fall that was cut out of the jump's clip", "fall", "jump", "creature"],
  ["a move that was in another one's clip", "recoil", "hurt", "character"],
])("a clip that comes late doesn't replace what an undo went back to from %s", async (_, name, other, kind) => {
  await using game = await gameWith([name, other], { kind });
  const { changes } = game.session;
  expect(errors(await animate(game, name))).toEqual([]);
  const first = animation(game, name).sheet?.id;
  game.server.next("GET /videos/:id/content", (response, request) => {
    disk.full = /images|videos/;
    return game.films.content(response, request);
  });
  expect(errors(await animate(game, name))).toEqual(["The disk is full."]);
  disk.full = null;
  for (let times = 0; times < 2; times++) expect(errors(await animate(game, other))).toEqual([]);
  const paid = game.server.received.filter(({ route }) => route.startsWith("POST")).length;
  changes.closeAll();
  expect(errors(await animate(game, name))).toEqual([]);
  expect(animation(game, name).sheet?.id).not.toBe(first);
  await changes.undo(changes.list()[0]?.id ?? "");
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(animation(game, name).sheet?.id).toBe(first);
  expect(game.server.received.filter(({ route }) => route.startsWith("POST"))).toHaveLength(paid);
});

test("a clip that is still being made when the game is opened replaces nothing that an undo goes back to by then", async () => {
  await using game = await gameWith(["walk"]);
  await animate(game, "walk");
  const shown = () => animation(game, "walk").sheet?.id;
  const first = shown();
  await killedWhileFilmed(game, (receipt) => {
    game.payer = "kai";
    return receipt;
  });
  await soon(() => expect([...game.session.generating]).toEqual([]));
  game.payer = "mira";
  await game.session.edit(PROUDLY);
  game.server.always("GET /videos/:id/content", (response, request) => {
    if (request.url.includes("clip-3")) disk.full = /images/; // the killed studio still cuts its own
    return game.films.content(response, request);
  });
  expect(errors(await animate(game, "walk"))).toEqual(["The disk is full."]);
  disk.full = null;
  let isMade = false;
  game.server.always("GET /videos/:id", (response, request) =>
    json(200, { status: isMade ? "completed" : "running" })(response, request),
  );
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toHaveLength(1));
  expect(shown()).not.toBe(first);
  await game.session.changes.undo(game.session.changes.list()[0]?.id ?? "");
  isMade = true;
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(shown()).toBe(first);
});

test("a clip that is asked for now is shown, though the computer's clock was ahead when the one before was made", async () => {
  await using game = await gameWith(["walk"]);
  await animate(game, "walk");
  const sheet = { ...(animation(game, "walk").sheet as SpriteSheetRef), createdAt: "2999-01-01T00:00:00.000Z" };
  await game.session.edit({ type: "animation.sheet", nodeId: OBJECT, id: "a_walk", facing: "down", sheet });
  expect(errors(await animate(game, "walk"))).toEqual([]);
  expect(animation(game, "walk").sheet?.id).not.toBe(sheet.id);
});

test("a clip of all sides that comes late, where there is a newer one, is one of the earlier ones", async () => {
  const style = { ...smallGame.style, camera: "top-down" };
  await using game = await gameWith(["walk"], { kind: "character" }, { style });
  await killedWhileFilmed(game, (receipt) => {
    game.payer = "kai";
    return receipt;
  });
  await soon(() => expect([...game.session.generating]).toEqual([]));
  await game.session.edit(PROUDLY);
  expect(errors(await animate(game, "walk"))).toEqual([]);
  const { sheet, side, up } = animation(game, "walk");
  game.payer = "mira";
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(animation(game, "walk")).toMatchObject({ sheet, side, up });
  const [earlier, ...others] = animation(game, "walk").versions;
  const ids = [earlier?.sheet, earlier?.side, earlier?.up].map((one) => one?.id);
  expect([others, ids.filter((id) => id && ![sheet, side, up].some((one) => one?.id === id)).length]).toEqual([[], 3]);
});

test("three clips that come late, one for each side, are one of the earlier ones together", async () => {
  const style = { ...smallGame.style, camera: "top-down" };
  await using game = await gameWith(["walk"], {}, { style });
  game.onceBefore("cutClipParts", () => {
    disk.full = /images/;
  });
  expect(errors(await animate(game, "walk"))).toEqual(Array(3).fill("The disk is full."));
  disk.full = null;
  await game.session.edit(PROUDLY);
  expect(errors(await animate(game, "walk"))).toEqual([]);
  const { sheet, side, up } = animation(game, "walk");
  await game.kill();
  await soon(async () => expect(await game.files("paid")).toEqual([]));
  expect(animation(game, "walk")).toMatchObject({ sheet, side, up });
  const newest = [sheet, side, up].map((one) => one?.id);
  const late = animation(game, "walk").versions.map((one) =>
    [one.sheet, one.side, one.up].filter((old) => !newest.includes(old?.id)),
  );
  expect(late.map(({ length }) => length)).toEqual([3]);
});

describe("a jump's clip", () => {
  test("shows the fall and the landing, too, as the price says", async () => {
    await using game = await gameWith(["jump", "fall", "land"]);
    const ids = game.design.board[0]?.animations.map(({ id }) => id) ?? [];
    expect(estimate(game.design, { kind: "frames", id: OBJECT, animations: ids }).images).toBe(1);
    expect(errors(await animate(game))).toEqual([]);
    expect(game.server.count("POST /videos")).toBe(1);
    const { id } = animation(game, "jump").sheet ?? {};
    expect(animation(game, "fall").sheet).toMatchObject({ clip: id, cut: "descent" });
    expect(animation(game, "land").sheet).toMatchObject({ clip: id, cut: "landing" });
    disk.full = /images/;
    expect(errors(await animate(game, "fall"))).toEqual(["The disk is full."]);
    disk.full = null;
    // Nobody agreed to pay for a clip of the fall's own.
    await rm(dataPath(game.dir, "videos", `${id}.mp4`));
    expect(errors(await animate(game, "fall"))[0]).toContain("animate the jump again");
    expect(game.server.count("POST /videos")).toBe(1);
  });

  test("is filmed for a fall alone, and anew when that is asked for again", async () => {
    await using game = await gameWith(["fall", "land"]);
    await animate(game, "fall");
    await animate(game, "land");
    expect(game.server.count("POST /videos")).toBe(1);
    await animate(game, "fall");
    expect(game.server.count("POST /videos")).toBe(2);
    expect(game.server.received.find(({ route }) => route === "POST /videos")?.body.prompt).toContain(
      "jumps straight up",
    );
  });
});

test("who was drawn with empty hands is filmed with empty hands", async () => {
  await using game = await gameWith(["salute"], { hands: "empty", imagePrompt: "A wolf holding a huge sword" });
  await animate(game, "salute");
  const { prompt } = game.server.received.find(({ route }) => route === "POST /videos")?.body ?? {};
  expect(prompt).toMatch(/^Wolf, the creature in the picture\b.* Empty-handed: /);
});

type GuidedCase = [what: string, clips: number, act: (game: Game) => Promise<unknown>];

const GUIDED: GuidedCase[] = [
  [
    "another animation with a move that is in a kept clip",
    1,
    async (game) => {
      await animate(game, "hurt");
      await game.session.edit({ type: "animation.upsert", nodeId: OBJECT, name: "flinch", move: "hurt", loop: false });
      const { id } = animation(game, "flinch");
      expect(errors(await generateAnimations(game.host, OBJECT, [id]))).toEqual([]);
    },
  ],
  [
    "the same one three times in a row",
    3,
    async (game) => {
      for (let times = 0; times < 3; times++) expect(errors(await animate(game, "walk"))).toEqual([]);
      expect(new Set(animation(game, "walk").versions.map(({ sheet }) => sheet?.clip)).size).toBe(2);
    },
  ],
  [
    "a drop, which no move shows, from the jump",
    1,
    async (game) => {
      await animate(game, "jump");
      expect(errors(await animate(game, "drop"))).toEqual([]);
      const [jump, drop] = ["jump", "drop"].map((name) => animation(game, name).sheet);
      expect(drop).toMatchObject({ cut: "descent", clip: jump?.clip, guide: jump?.guide });
    },
  ],
  [
    "again after a clip that was still",
    2,
    async (game) => {
      game.films.next.push(still);
      expect(errors(await animate(game, "walk"))).toEqual([STILL]);
      expect(errors(await animate(game, "walk"))).toEqual([]);
    },
  ],
  [
    "again after the disk was full for its frames",
    1,
    async (game) => {
      game.onceBefore("cutClipParts", () => {
        disk.full = /images/;
      });
      expect(errors(await animate(game, "walk"))).toEqual(["The disk is full."]);
      disk.full = null;
      expect(errors(await animate(game, "walk"))).toEqual([]);
    },
  ],
  [
    "again after the browser couldn't start to play it",
    1,
    async (game) => {
      expect(new Set(errors(await withoutPlayer(() => animate(game, "walk"))))).toEqual(
        new Set(["the browser can't start"]),
      );
      expect(errors(await animate(game, "walk"))).toEqual([]);
    },
  ],
  [
    "again after the game was closed while it was cut from the kept clip",
    1,
    async (game) => {
      game.onceBefore("cutClipParts", () => {
        disk.full = /images/;
      });
      expect(errors(await animate(game, "walk"))).toEqual(["The disk is full."]);
      disk.full = null;
      game.onceBefore("cutClipParts", async () => {
        await game.close();
        throw new Error("the studio is closing");
      });
      expect(errors(await animate(game, "walk"))).toEqual(["the studio is closing"]);
      await game.open();
      expect(errors(await animate(game, "walk"))).toEqual([]);
    },
  ],
  [
    "one of two after the disk was full, then the other",
    1,
    async (game) => {
      game.server.next("GET /videos/:id/content", (response, request) => {
        disk.full = /videos/;
        return game.films.content(response, request);
      });
      expect(errors(await animate(game, "hurt", "jump"))).toEqual(["The disk is full.", "The disk is full."]);
      disk.full = null;
      expect(errors(await animate(game, "jump"))).toEqual([]);
      expect(errors(await animate(game, "hurt"))).toEqual([]);
    },
  ],
  [
    "each of two that were deleted meanwhile, as soon as it is back",
    1,
    async (game) => {
      const { changes } = game.session;
      game.onceBefore("cutClipParts", async () => {
        for (const id of ["a_hurt", "a_jump"]) {
          await game.session.edit({ type: "animation.remove", nodeId: OBJECT, id });
          changes.closeAll();
        }
      });
      const { error } = REMOVED_MEANWHILE;
      expect(errors(await animate(game, "jump", "hurt"))).toEqual([error, error]);
      const [jump, hurt] = changes.list().map(({ id }) => id);
      for (const removal of [jump, hurt]) await changes.undo(removal ?? "");
      await soon(() => expect(["jump", "hurt"].filter((name) => !animation(game, name)?.sheet)).toEqual([]));
      await soon(async () => expect(await game.files("paid")).toEqual([]));
    },
  ],
];

test.each(GUIDED)("a guided clip serves whoever it can: %s", async (_, clips, act) => {
  await using game = await gameWith(["walk", "hurt", "jump", "drop"], { kind: "character" });
  await act(game);
  expect(game.server.count("POST /motions")).toBe(clips);
  expect(game.server.count("POST /videos")).toBe(0);
  expect(await game.files("paid")).toEqual([]);
});

test("a clip whose guide only a newer version can read waits for that", async () => {
  await using game = await gameWith(["walk"], { kind: "character" });
  const guide = { segments: [{ move: "walk", frames: "4-48" }], heights: [[100]] };
  game.server.next("POST /motions", json(200, { id: "clip-9", guide }));
  game.server.next("GET /videos/:id/content", (response) => void response.end(Buffer.alloc(9)));
  for (let times = 0; times < 4; times++)
    expect(errors(await animate(game, "walk"))[0]).toContain("too old to make art");
  expect([game.server.count("POST /motions"), (await game.files("paid")).length]).toEqual([1, 2]);
});

test("one guided clip shows a hero's moves from all sides; one that fails takes no other along", async () => {
  await using game = await gameWith(
    ["walk", "idle", "dance"],
    { kind: "character" },
    { style: { ...smallGame.style, camera: "top-down" } },
  );
  game.server.next("POST /motions", problem(500));
  const outcomes = await animate(game);
  const [lost, made] = [outcomes.filter(({ ok }) => !ok), outcomes.filter(({ ok }) => ok)];
  expect([lost.length % 3, made.length % 3, lost.length > 0, made.length > 0]).toEqual([0, 0, true, true]);
  const [{ body } = { body: {} }] = game.server.received.filter(({ route }) => route === "POST /motions").slice(-1);
  expect(body.characters).toHaveLength(3);
  expect(body.guide).toMatchObject({ fps: 24, views: [{ facing: "front" }, { facing: "right" }, { facing: "back" }] });
  const one = game.design.board[0]?.animations.find(({ up }) => up);
  expect(one?.up?.guide).toMatchObject({ part: 2, parts: 3 });
});

describe("what happens while an animation is filmed", () => {
  test("throws no frames away: those that the user went back to join the earlier ones", async () => {
    await using game = await gameWith(["walk"]);
    const shown = () => animation(game, "walk").sheet?.id;
    await animate(game, "walk");
    const first = shown();
    await animate(game, "walk");
    const second = shown();
    game.onceBefore("cutClipParts", () =>
      game.session.edit({ type: "animation.restore", nodeId: OBJECT, id: "a_walk", version: 1 }),
    );
    await animate(game, "walk");
    expect(animation(game, "walk").versions.map(({ sheet }) => sheet?.id)).toEqual([first, second]);
  });

  test("counts: a new size, a sound, another name", async () => {
    await using game = await gameWith(["attack"], { cells: 2 });
    game.onceBefore("cutClipParts", async () => {
      await game.session.edit({ type: "node.update", id: OBJECT, patch: { cells: 1 } });
      const events: AnimEvent[] = [
        { frame: 3, type: "sound", name: "jump" },
        { frame: 0, type: "hit" },
      ];
      await game.session.edit({ type: "animation.upsert", nodeId: OBJECT, id: "a_attack", name: "Bite", events });
    });
    await animate(game, "attack");
    const { sheet, events } = animation(game, "Bite");
    const steps = sheet?.order?.length ?? 0;
    expect(sheet?.frameHeight).toBeLessThan(1.3 * (game.design.board[0]?.image?.sprite?.height ?? 0));
    expect(events).toEqual([
      { frame: steps - 1, type: "sound", name: "jump" },
      { frame: expect.any(Number), type: "hit" },
    ]);
    expect(events[1]?.frame).toBeGreaterThan(0);
  });
});

test("frames are cut anew in the object's new size, from one decoding a clip, and nothing else changes", async () => {
  await using game = await gameWith(["jump", "fall"], { cells: 2 });
  await animate(game);
  const sheets = () => ["jump", "fall"].map((name) => animation(game, name).sheet);
  const first = sheets();
  const there = game.design;
  expect(await recut(game.host)).toEqual({ cut: 1, failed: [] });
  expect(game.design).toBe(there);
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { cells: 1 } });
  await soon(() => {
    for (const [i, sheet] of sheets().entries())
      expect(sheet?.frameHeight).toBeLessThan(0.7 * (first[i]?.frameHeight ?? 0));
  });
  expect(sheets().map((sheet) => sheet?.id)).toEqual(first.map((sheet) => sheet?.id));
  expect(game.server.count("POST /videos")).toBe(1);
});

test("frames whose clip is on another computer take the object's new size, and an undo their old one", async () => {
  await using game = await gameWith(["attack", "jump", "fall"], { cells: 2 });
  await animate(game, "attack", "jump");
  const sheet = () => animation(game, "attack").sheet;
  const made = sheet();
  for (const file of await game.files("videos")) await rm(dataPath(game.dir, "videos", file));
  const sizeOf = async () => {
    const { width, height } = await sharp(await game.host.readOrThrow(sheet()?.id ?? "", "sheet")).metadata();
    return [width % (sheet()?.frameWidth ?? 0), height % (sheet()?.frameHeight ?? 0)];
  };
  game.session.changes.closeAll();
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { cells: 1 } });
  await soon(() => expect(sheet()?.frameHeight).toBe(Math.round((made?.frameHeight ?? 0) / 2)));
  expect([await sizeOf(), sheet()?.clip]).toEqual([[0, 0], made?.id]);
  expect(errors(await animate(game, "fall"))[0]).toContain("isn't on this computer");
  await recutsOver(game.host);
  await game.session.changes.undo(game.session.changes.list()[0]?.id ?? "");
  await recutsOver(game.host);
  expect([await sizeOf(), sheet()]).toEqual([[0, 0], made]);
});

test("frames that the user went back to take the object's new size, too, where their clip is on another computer", async () => {
  await using game = await gameWith(["attack"], { cells: 2 });
  await animate(game, "attack");
  const first = animation(game, "attack").sheet;
  await animate(game, "attack");
  expect(animation(game, "attack").sheet?.id).not.toBe(first?.id);
  await game.session.edit({ type: "animation.restore", nodeId: OBJECT, id: "a_attack", version: 0 });
  expect(animation(game, "attack").sheet?.id).toBe(first?.id);
  for (const file of await game.files("videos")) await rm(dataPath(game.dir, "videos", file));
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { cells: 1 } });
  await recutsOver(game.host);
  expect(animation(game, "attack").sheet?.frameHeight).toBe(Math.round((first?.frameHeight ?? 0) / 2));
});

test("frames of a blow stay one when another move is chosen over them, and are cut as one in a new size", async () => {
  await using game = await gameWith(["attack"], { cells: 2 });
  await animate(game);
  const made = animation(game, "attack").sheet;
  const guard = { move: "guard", loop: true, description: "Stands behind its raised shield." } as const;
  await game.session.edit({ type: "animation.upsert", nodeId: OBJECT, id: "a_attack", name: "attack", ...guard });
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { cells: 1 } });
  await soon(() => expect(animation(game, "attack").sheet?.frameHeight).toBeLessThan(0.7 * (made?.frameHeight ?? 0)));
  expect(animation(game, "attack")).toMatchObject({ loop: true, sheet: { id: made?.id, cut: "strike", loop: false } });
});

test("what is said of frames while they are cut anew stays: that they are kept for another picture", async () => {
  await using game = await gameWith(["walk"], { cells: 2 });
  await animate(game, "walk");
  const { sheet } = animation(game, "walk");
  game.onceBefore("cutClipParts", () =>
    game.session.edit({
      ...{ type: "animation.sheet", nodeId: OBJECT, id: "a_walk", facing: "down" },
      sheet: { ...(sheet as SpriteSheetRef), base: "img_other" },
    }),
  );
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { cells: 1 } });
  await soon(() => expect(animation(game, "walk").sheet?.frameHeight).toBeLessThan(0.7 * (sheet?.frameHeight ?? 0)));
  expect(animation(game, "walk").sheet?.base).toBe("img_other");
});

test("animations follow the object's new size, though it gets another picture while it is being cut", async () => {
  await using game = await gameWith(["walk"]);
  await animate(game, "walk");
  game.onceBefore("prepareFigure", () => generateObjectImages(game.host, [OBJECT]));
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { size: 20 } });
  await soon(() => expect(animation(game, "walk").sheet?.frameHeight).toBeLessThan(50));
});

test("frames follow the object's new size, though nothing can be cut out of the picture that it has got since", async () => {
  await using game = await gameWith(["walk"]);
  await animate(game, "walk");
  const backdrop = sharp({
    create: {
      width: 64,
      height: 64,
      channels: 3,
      background: "grey",
      noise: { type: "gaussian", mean: 128, sigma: 60 },
    },
  });
  const id = await game.host.storeImage(await backdrop.png().toBuffer());
  await setObjectImage(game.host, OBJECT, uploaded(id));
  expect(game.design.board[0]?.image).not.toHaveProperty("sprite");
  await game.session.edit({ type: "node.update", id: OBJECT, patch: { size: 20 } });
  await soon(() => expect(animation(game, "walk").sheet?.frameHeight).toBeLessThan(50));
});
