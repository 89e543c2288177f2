import { readFile } from "node:fs/promises";
import type { MarkedShot } from "../godot/markers.ts";
import { decodePng } from "../imaging/files.ts";
import { lookTarget } from "../imaging/light/look.ts";
import { listen, readHeard } from "../sound/listen.ts";
import type { Playtest, ScreenFacts } from "./record.ts";
import { measureShots } from "./screenshots.ts";

/** The files that a run left behind, and what its screenshots are to be judged by. */
export type Evidence = {
  game: string;
  screens: ScreenFacts[];
  shots: MarkedShot[];
  probes: { name: string; path: string }[];
  recording?: string;
  /** The file of the game's style frame. */
  frame?: string;
};

/** Looks at a run's pictures and listens to its sound: seconds of work. What can't be read is left out. */
export async function examineRun(
  evidence: Evidence,
): Promise<Pick<Playtest, "heard" | "pictures" | "textures" | "frame">> {
  const { game, recording, frame } = evidence;
  const sound = recording === undefined ? null : readHeard(await fileAt(recording));
  const { pictures, textures } = await measureShots(game, evidence);
  const style = frame === undefined ? null : await decodePng(await fileAt(frame)).catch(() => null);
  return {
    ...(sound && { heard: listen(sound) }),
    ...(pictures.length > 0 && { pictures, textures }),
    ...(style && { frame: { play: lookTarget(style) } }),
  };
}

function fileAt(path: string): Promise<Uint8Array> {
  return readFile(path).catch(() => new Uint8Array());
}
