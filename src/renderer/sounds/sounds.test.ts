import { afterEach, expect, test, vi } from "vitest";
import { Sound } from "../../shared/design/records/sound.ts";
import { localGame } from "../state/testing/local-game.tsx";
import { changeSound, newSoundEdit, soundGroups, sourceText, standardSoundEdits } from "./game-sounds.ts";
import { isPlaying, playSound, stopSound } from "./player.ts";

afterEach(() => vi.unstubAllGlobals());

/**
 * `fields` comes last, so a test can replace the id, key or name too.
 */
const sound = (fields: Partial<Sound>) => Sound.parse({ id: "snd_1", key: "bell", name: "Bell", ...fields });

test("sounds are added under the next free key, and what the game has already is not added twice", async () => {
  const game = localGame({});
  // Each one is awaited, so the next is planned from a design that has the key before it: effect,
  // effect_2, effect_3.
  for (let n = 0; n < 3; n++) await game.apply((design) => newSoundEdit(design, "sfx"));
  await game.apply((design) => standardSoundEdits(design, ["ui_click"]));
  // "ui_click" is there already, so only "jump" comes of this.
  await game.apply((design) => standardSoundEdits(design, ["ui_click", "jump"]));
  const { sounds } = game.latest();
  expect(sounds.map(({ key, name }) => [key, name])).toEqual([
    ["effect", "Effect"],
    ["effect_2", "Effect 2"],
    ["effect_3", "Effect 3"],
    ["ui_click", "Ui click"],
    ["jump", "Jump"],
  ]);
  expect(soundGroups({ sounds }).standard).toHaveLength(10);
});

test("a change takes nothing back: neither a text that is on its way, nor a take that has just come", async () => {
  const game = localGame({ sounds: [sound({})] });
  const take = { source: "generated", file: ".plumora/sounds/snd_1-made-1.wav" } as const;
  // All three start before any is over. Each names just its own fields; writing back a whole sound
  // as it was at the start would lose the other two changes.
  await Promise.all([
    game.apply(changeSound("snd_1", { prompt: "a ship's bell" })),
    game.apply(changeSound("snd_1", take)),
    game.apply(changeSound("snd_1", { loop: true })),
  ]);
  expect(game.latest().sounds).toMatchObject([{ prompt: "a ship's bell", loop: true, ...take }]);

  await game.apply({ type: "sound.remove", key: game.latest().sounds[0]?.key ?? "" });
  // `save` gives the reason back as its result, for a field to show.
  expect(await game.save(changeSound("snd_1", { prompt: "a gong" }))).toBe("it was removed meanwhile");
});

// The last row has a file but the source "none": the source decides, not the file.
test.each([
  [{}, "no audio: describe it or upload a file"],
  [{ prompt: "a bell" }, "no audio: make it"],
  [{ source: "uploaded", file: ".plumora/sounds/a.ogg" }, "ogg file"],
  [{ source: "generated", kind: "music", file: ".plumora/sounds/a-made-1.wav" }, "made by Murl"],
  [{ source: "none", prompt: "a bell", file: ".plumora/sounds/a.ogg" }, "no audio: make it"],
] as [Partial<Sound>, string][])("it says where its audio comes from: %j", (fields, text) => {
  expect(sourceText(sound(fields))).toBe(text);
});

test("of two sounds asked for at once the second is heard, and after a stop none", async () => {
  const started: string[] = [];
  // Serves as both the source and the gain node; the gain's options have no `buffer`, which then
  // stays undefined.
  class Node {
    buffer: string;
    onended = () => {};
    constructor(_context: unknown, { buffer }: { buffer: string }) {
      this.buffer = buffer;
    }
    /**
     * Gives back its argument as the real one does, since the player chains its calls.
     */
    connect = (next: unknown) => next;
    start = () => started.push(this.buffer);
    stop = () => this.onended();
  }
  class Context {
    state = "running";
    /**
     * The "audio" is the key as bytes, so decoding yields the key and `started` lists what was
     * heard.
     */
    decodeAudioData = async (bytes: ArrayBuffer) => new TextDecoder().decode(bytes);
  }
  vi.stubGlobal("AudioContext", Context);
  vi.stubGlobal("AudioBufferSourceNode", Node);
  vi.stubGlobal("GainNode", Node);
  const preview = async (_game: string, key: string) =>
    key === "mute" ? { ok: false, error: "it has no audio" } : { ok: true, bytes: new TextEncoder().encode(key) };
  vi.stubGlobal("plumora", { audio: { preview } });

  // The first play takes request 1 and the second raises it to 2 before any answer is in. The
  // first then finds 2 and ends without starting or giving a reason.
  expect(await Promise.all([playSound("g", "jump"), playSound("g", "land")])).toEqual([undefined, undefined]);
  expect(started).toEqual(["land"]);
  const late = playSound("g", "step");
  stopSound();
  await late;
  expect([started, isPlaying()]).toEqual([["land"], false]);
  expect(await playSound("g", "mute")).toBe("it has no audio");
});
