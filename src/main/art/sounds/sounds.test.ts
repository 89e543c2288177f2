/*
 * Runs the making and uploading of sounds against a test server that records each request. What is
 * asked for, what it costs and what ends up in the game are compared, also where the design
 * changes while a request is under way. Hooks on the game bring in such a change at a set moment:
 * a recording by the user, or an edit that alters a price. The counts of requests show what was
 * paid for, and what was taken from an earlier payment instead.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { json } from "../../../../test/generation-server.ts";
import { toMake } from "../../../shared/brief/sounds.ts";
import type { Sound } from "../../../shared/design/records/sound.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { sine, sound as soundOf } from "../../sound/testing/sounds.ts";
import { encodePcmWav, wavInfo } from "../../sound/wav.ts";
import { ArtGame } from "../testing/art-game.ts";
import { makeSounds, uploadSound } from "./sounds.ts";

/**
 * The prompt is the key, so a request on the server can be told by its body. What is in `more`
 * comes last and wins.
 */
const sound = (key: string, more: object = {}) => ({ id: `snd_${key}`, key, name: key, prompt: key, ...more });
const tone = () => encodePcmWav(soundOf(0.2, sine(440, -6)));
const withSounds = (...sounds: object[]) => ArtGame.with({ ...smallGame, sounds });
const fileOf = (game: ArtGame, key: string) => game.design.sounds.find((one) => one.key === key)?.file;

test("each kind of sound is asked for as it is played, each once and in the order of the keys", async () => {
  const kinds = [sound("jump"), sound("rain", { kind: "ambience" }), sound("theme", { kind: "music" })];
  await using game = await withSounds(...kinds, sound("fanfare", { kind: "music", loop: false }));
  // Jump is named twice and answered once, at its first place. The game has no bell, which fails
  // by itself and doesn't hold up the others.
  const made = await makeSounds(game.host, ["theme", "jump", "fanfare", "jump", "rain", "bell"]);
  expect(made.map(({ id, ok }) => [id, ok])).toEqual([
    ["theme", true],
    ["jump", true],
    ["fanfare", true],
    ["rain", true],
    ["bell", false],
  ]);
  const asked = (route: string) => game.server.received.filter((request) => request.route === route);
  const effects = asked("POST /sounds").map(({ body }) => [body.prompt, body.seconds, body.loop]);
  // They are asked for at once.
  expect(effects.sort()).toEqual([
    ["jump", 1.5, false],
    ["rain", 20, true],
  ]);
  // The sound's own prompt ends at the first full stop; the wish for a loop stands somewhere in
  // the text.
  const music = asked("POST /music").map(({ body }) => [body.prompt.split(".")[0], /made to loop/.test(body.prompt)]);
  expect(music.sort()).toEqual([
    ["fanfare", false],
    ["theme", true],
  ]);
  const loops = ["jump", "rain", "theme", "fanfare"].map(async (key) => {
    return wavInfo(await readFile(join(game.dir, fileOf(game, key) ?? "")))?.loop !== undefined;
  });
  // Ambience and music loop unless told otherwise, as the fanfare is; a plain effect doesn't.
  expect(await Promise.all(loops)).toEqual([false, true, true, false]);
  expect(game.session.file.costUsd).toBeCloseTo(0.12);
});

test("what the user has recorded is never made over, unless they ask for that", async () => {
  await using game = await withSounds(sound("door"), sound("bell"));
  const own = () => uploadSound(game.host, "snd_door", tone(), "door.wav");
  // The recording arrives while the door is being made. The hook takes itself out first, so that
  // it runs just once.
  game.beforePictures = async () => {
    game.beforePictures = () => {};
    await own();
  };
  expect(await makeSounds(game.host, ["door"])).toMatchObject([
    { ok: false, error: expect.stringMatching(/is kept$/) },
  ]);
  expect(game.design.sounds[0]).toMatchObject({ source: "uploaded" });
  expect(game.design.sounds.filter(toMake).map(({ key }) => key)).toEqual(["bell"]);
  // Asked for again, the door may replace the recording. It comes from what the first call paid
  // for, which is why the server counts one request for two calls.
  expect(await makeSounds(game.host, ["door"])).toMatchObject([{ ok: true }]);
  expect(game.design.sounds[0]).toMatchObject({ source: "generated" });
  expect(game.server.count("POST /sounds")).toBe(1);
});

test("a sound that becomes dearer while it waits for its turn isn't paid for", async () => {
  const keys = ["hum", "door", "bell", "step", "wind", "rain"];
  await using game = await withSounds(...keys.map((key) => sound(key, { seconds: 2 })));
  // By the time the first sound is finished, the last two keys still wait: wind turns into music,
  // which costs more, and rain gets shorter.
  game.onceBefore("finishSound", async () => {
    const [wind, rain] = game.design.sounds.slice(4) as [Sound, Sound];
    await game.session.edit({ type: "sound.upsert", sound: { ...wind, kind: "music" } });
    await game.session.edit({ type: "sound.upsert", sound: { ...rain, seconds: 1 } });
  });
  const made = await makeSounds(game.host, keys);
  expect(made.flatMap(({ id, ...one }) => (one.ok ? [] : [[id, one.error]]))).toEqual([
    ["wind", expect.stringContaining("would cost about 8 cents now")],
  ]);
  // Four sounds as they were and the shorter rain make five requests. Wind is refused before
  // either route hears of it.
  expect([game.server.count("POST /sounds"), game.server.count("POST /music")]).toEqual([5, 0]);
});

test("sound that can't be read is told, and asked for anew the next time", async () => {
  await using game = await withSounds(sound("door"));
  // Proper base64 around bytes that are no audio: the answer arrives and costs its cent, and only
  // reading it fails.
  const noise = Buffer.from("not a sound").toString("base64");
  game.server.next("POST /sounds", json(200, { data: [{ b64_wav: noise }], usage: { cost: 0.01 } }));
  expect(await makeSounds(game.host, ["door"])).toMatchObject([
    { error: "Zint sent back audio the app can't read. Try again.", costUsd: 0.01 },
  ]);
  // Unlike a sound that was merely outdone, this answer isn't kept for the next call, so a second
  // request goes out.
  expect(await makeSounds(game.host, ["door"])).toMatchObject([{ ok: true }]);
  expect(game.server.count("POST /sounds")).toBe(2);
});

// The last column is the error expected, undefined where the upload succeeds. The biggest file is
// one byte over the limit, which rounds to the same 50 MB in the message.
test.each<[string, Uint8Array, string | undefined]>([
  ["a tone", tone(), undefined],
  ["nothing", new Uint8Array(), "hit.wav is empty."],
  ["a text", Buffer.from("a text file"), "hit.wav isn't a WAV, Ogg or MP3 file."],
  [
    "too much",
    new Uint8Array(50 * 1024 * 1024 + 1),
    "hit.wav is 50 MB; sounds can be up to 50 MB (Ogg keeps music small).",
  ],
])("the user brings %s", async (_, bytes, error) => {
  // An id may hold what a path would take for folders. In the file's name each of the four
  // characters in "/../" becomes an underscore, which gives snd____hit.
  await using game = await withSounds({ ...sound("hit"), id: "snd/../hit" });
  const upload = () => uploadSound(game.host, "snd/../hit", bytes, "hit.wav");
  expect(await upload()).toEqual(error ? { ok: false, error } : { ok: true });
  await upload(); // the same file again
  // Bringing the same bytes twice leaves one file, and a refused upload leaves none.
  expect(await game.files("sounds")).toHaveLength(error ? 0 : 1);
  if (!error) expect(fileOf(game, "hit")).toMatch(/^\.plumora\/sounds\/snd____hit-[0-9a-f]{10}\.wav$/);
});
