/*
 * Registers the channels through which the window has sounds made, hands in a file of its own and
 * fetches bytes to play. Each handler opens the game's session first; making and uploading then go
 * through that session's art host, while a preview reads from the game's folder and design.
 */
import type { Deps } from "../app/deps.ts";
import { artHost } from "../art/road/art-host.ts";
import { makeSounds, uploadSound } from "../art/sounds/sounds.ts";
import { soundPreview } from "../godot/export/sounds.ts";
import { gameId, text, texts } from "./arguments.ts";

const MIME = { wav: "audio/wav", ogg: "audio/ogg", mp3: "audio/mpeg" } as const;

/** The audio of a game's sounds, as the window has it made, brings it and plays it. */
export function registerAudio({ bridge, sessions }: Deps): void {
  // A value that isn't a list counts as no keys and empty strings are dropped; with nothing left,
  // the session isn't even opened.
  bridge.handle("audio:make", [gameId, (keys) => (texts(keys) ?? []).filter(Boolean)], async (id, keys) =>
    keys.length > 0 ? makeSounds(artHost(await sessions.session(id)), keys) : [],
  );
  const fileName = (name: unknown) => (typeof name === "string" && name ? name : "the file");
  bridge.handle(
    "audio:upload",
    [gameId, text("a sound id"), (bytes) => bytes as Uint8Array, fileName],
    async (id, soundId, bytes, name = "the file") => {
      // The argument's parser only casts, so this is the real check of the bytes.
      if (!(bytes instanceof Uint8Array)) return { ok: false, error: "no file" };
      return uploadSound(artHost(await sessions.session(id)), soundId, bytes, name);
    },
  );
  bridge.handle("audio:preview", [gameId, text("a sound's key")], async (id, key) => {
    const { dir, design } = await sessions.session(id);
    const found = await soundPreview(dir, design, key);
    return found.ok ? { ok: true, bytes: found.bytes, mime: MIME[found.kind] } : found;
  });
}
