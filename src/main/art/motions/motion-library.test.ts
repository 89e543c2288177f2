import { cp, mkdir, mkdtemp, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type GenerationServer, json, type Reply, startGenerationServer } from "../../../../test/generation-server.ts";
import { hasFrames, ownMove } from "../../../shared/moves/library.ts";
import { useAccountMotions } from "./account-motions.ts";
import { loadOwnMoves, motionListing, ownMoveClip } from "./motion-library.ts";
import { readPack } from "./motion-packs.ts";

const MANNEQUIN = new URL("../../../../resources/mannequin/mannequin.glb", import.meta.url);

let dir: string;
let server: GenerationServer;
beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), "motions-"));
  server = await startGenerationServer();
});
afterEach(async () => {
  vi.useRealTimers();
  useAccountMotions(async () => null);
  await server[Symbol.asyncDispose]();
  await rm(dir, { recursive: true, force: true });
});

async function addPack(folder: string, pack: object): Promise<void> {
  await mkdir(join(dir, folder), { recursive: true });
  await writeFile(join(dir, folder, "pack.json"), JSON.stringify(pack));
}

const move = (id: string, more: object = {}) => ({ id, file: `clips/${id}.glb`, ...more });
const read = (fields: object, name = "pack") => readPack({ moves: [move("kick", fields)], ...fields }, name);

test.each<[string, object, object | null]>([
  ["another format", { format: 2 }, null],
  ["no moves", { moves: {} }, null],
  ["a file outside its folder", { file: "a/../../x.glb" }, { moves: [] }],
  ["a file of Windows' kind", { file: "clips\\kick.GLB" }, { moves: [{ file: "clips/kick.GLB" }] }],
  ["30 frames a second", { fps: 30, frames: 90 }, { moves: [{ info: { seconds: 3, frames: 73, fps: 24 } }] }],
  ["the same in a loop", { fps: 30, frames: 90, loop: true }, { moves: [{ info: { frames: 72 } }] }],
  ["24 frames a second", { frames: 50 }, { moves: [{ info: { frames: 50, seconds: 2.08 } }] }],
  [
    "an id that is none",
    { id: "high kick" },
    { listing: { id: "my-moves-" }, moves: [{ info: { id: "my-moves-:high kick" } }] },
  ],
])("a pack's description with %s", (_, fields, expected) => {
  const pack = read(fields, "My Moves!");
  if (expected) expect(pack).toMatchObject(expected);
  else expect(pack).toBeNull();
});

test("moves come from the user's folder and from their account, the folder's first", async () => {
  await addPack("fights", { title: "Fights", moves: [move("kick"), move("kick", { label: "Again" }), move("out")] });
  await addPack(".hidden", { moves: [move("secret")] });
  await mkdir(join(dir, "fights", "clips"));
  await writeFile(join(dir, "fights", "clips", "kick.glb"), "a kick");
  await writeFile(join(dir, "private.glb"), "not for packs");
  await symlink(join(dir, "private.glb"), join(dir, "fights", "clips", "out.glb"));

  const packs = [
    { id: "fights", stamp: "1", pack: { title: "Other fights", moves: [move("punch")] } },
    { id: "dances", stamp: "1", pack: { moves: [move("waltz"), move("deep", { file: "clips/a/b.glb" })] } },
    { id: "../x", stamp: "1", pack: { moves: [move("no")] } },
  ];
  const listing: Reply = (response, request) => {
    if (request.headers["if-none-match"] === "v1") return void response.writeHead(304).end();
    response.setHeader("ETag", "v1");
    return json(200, { packs })(response, request);
  };
  server.always("GET /api/motion-library", listing);
  server.always("GET /api/motion-library/dances/clips/waltz.glb", (response) => void response.end("a waltz"));
  let token: string | null = "token";
  const url = new URL(server.account.baseUrl).origin;
  useAccountMotions(async () => (token ? { server: `${url}/`, token } : null));

  const ids = async () => (await motionListing(dir)).moves.map(({ id }) => id);
  const all = ["fights:kick", "fights:out", "dances:waltz"];
  expect(await Promise.all([ids(), ids()])).toEqual([all, all]);
  expect(await motionListing(dir)).toMatchObject({
    available: true,
    packs: [{ title: "Fights", moves: 2 }, { moves: 1 }],
  });
  expect(server.received).toHaveLength(1);
  expect(server.received[0]?.headers.authorization).toBe("Bearer token");
  const clips = await Promise.all([...all, "dances:waltz", "walk"].map((id) => ownMoveClip(id, dir)));
  expect(clips.map((clip) => clip && `${Buffer.from(clip)}`)).toEqual(["a kick", null, "a waltz", "a waltz", null]);
  expect(server.received).toHaveLength(2);

  vi.useFakeTimers({ now: Date.now() + 31_000, toFake: ["Date"] });
  expect(await ids()).toEqual(all); // nothing has changed, says the account
  expect(server.received).toHaveLength(3);
  token = null;
  expect(await ids()).toEqual(["fights:kick", "fights:out"]);
});

test("a move's motion is read when it is needed, and again when its file has changed", async () => {
  await addPack("own", { moves: [move("a", { animation: "dance" }), move("gone")] });
  const file = join(dir, "own", "clips", "a.glb");
  await cp(MANNEQUIN, file);
  await loadOwnMoves(["own:a", "own:gone", "other:b"], dir);
  const first = ownMove("own:a");
  expect(first && hasFrames(first)).toBe(true);
  expect(hasFrames(ownMove("own:gone") as never)).toBe(false);
  await loadOwnMoves(["own:a"], dir);
  expect(ownMove("own:a")).toBe(first);
  await utimes(file, new Date(), new Date(Date.now() + 5000));
  await loadOwnMoves(["own:a"], dir);
  expect(ownMove("own:a")).not.toBe(first);
});
