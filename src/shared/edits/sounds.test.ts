/*
 * Proves how sounds are stored, renamed and removed, and what that does to the events on the board
 * that play them. The cases start from `smallGame`, which holds the sounds "jump" and "hum", and
 * look at the ids, the warnings and the refusals as well as at the resulting design.
 */
import { expect, test } from "vitest";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { smallGame } from "./testing/small-game.ts";

const upsert = (sound: unknown) => ({ type: "sound.upsert", sound });

test("a sound is replaced whole, keeping its id and its place", () => {
  // The key finds the stored sound, whose id wins over the free one given here. The volume of 0
  // comes from validation, as the old sound's fields aren't merged in.
  const { design, id, warnings } = proveOk(smallGame, upsert({ id: "snd_free", key: "jump", name: "Hop" }));
  expect(design.sounds[0]).toMatchObject({ id: "snd_jump", name: "Hop", volume: 0 });
  expect([id, design.sounds.length, warnings]).toEqual(["snd_jump", 2, undefined]);
});

test("a new sound keeps a free id or gets one", () => {
  expect(proveOk(smallGame, upsert({ id: "snd_mine", key: "bell", name: "Bell" })).id).toBe("snd_mine");
  // An empty id counts as none, so one is generated.
  expect(proveOk(smallGame, upsert({ id: "", key: "bell", name: "Bell" })).id).toMatch(/^snd_./);
});

test("a new key goes to every event that plays the sound, and only to those", () => {
  const key = `hop_${"x".repeat(76)}`;
  const { design, warnings } = proveOk(smallGame, upsert({ id: "snd_jump", key, name: "Jump" }));
  // The expected board is made by replacing text, which needs `type` directly before `name` in
  // each event. Comparing whole boards also shows that nothing else changed.
  const renamed = JSON.stringify(smallGame.board).replaceAll(
    '"type":"sound","name":"jump"',
    `"type":"sound","name":"${key}"`,
  );
  // Splitting gives one piece more than there are matches: 4 renamed events make 5 pieces.
  expect(renamed.split(key)).toHaveLength(5); // frames, earlier frames, the rig's clip, its front view's clip
  expect(JSON.stringify(design.board)).toBe(renamed);
  // An object that doesn't play the sound stays the very same object, not an equal copy.
  expect(design.board[1]).toBe(smallGame.board[1]);
  expect(warnings).toEqual([`renamed "jump" to "${key}": change the game's code where it plays "jump"`]);
});

test.each([
  ["uploaded", `"bell" is marked uploaded but has no file yet: it's silent until one is uploaded`],
  ["generated", `"bell" is marked made from its description but hasn't been made yet: generate_sounds makes it`],
])("a sound %s without a file is stored with a warning", (source, warning) => {
  const bell = { key: "bell", name: "Bell", source };
  expect(proveOk(smallGame, upsert(bell)).warnings).toEqual([warning]);
  expect(proveOk(smallGame, upsert({ ...bell, file: ".plumora/sounds/snd_a1-made-0f3.wav" })).warnings).toBeUndefined();
});

// In turn: another folder, a path that climbs out, a space, a capital extension, a trailing line
// break, and an empty name, which counts as a file and not as none.
test.each([
  "sounds/a.wav",
  ".plumora/sounds/../../a.wav",
  ".plumora/sounds/a b.wav",
  ".plumora/sounds/a.WAV",
  ".plumora/sounds/a.wav\n",
  "",
])("a file outside the game's own sounds is refused: %j", (file) => {
  proveRefused(
    smallGame,
    upsert({ key: "bell", name: "Bell", file }),
    `sound.file: "${file}" isn't an uploaded sound (.plumora/sounds/<id>.wav, .ogg or .mp3); upload files in the Sound inspector`,
  );
});

test("refused sounds, and a sound removed", () => {
  // The id finds one sound and the key another, so it is unclear which to replace.
  proveRefused(smallGame, upsert({ id: "snd_jump", key: "hum", name: "Jump" }), 'a sound already has the key "hum"');
  proveRefused(smallGame, upsert(undefined), /^sound\.key: /);

  const { design } = proveOk(smallGame, { type: "sound.remove", key: "jump" });
  expect(design.sounds.map((sound) => sound.key)).toEqual(["hum"]);
  // Events that play a removed sound stay as they are; the board isn't even copied.
  expect(design.board).toBe(smallGame.board);
  proveRefused(smallGame, { type: "sound.remove", key: "bell" }, 'no sound "bell"');
});
