/** What follows from a sound's record. */
import type { Sound } from "./records/sound.ts";

export function soundLoops(sound: Pick<Sound, "kind" | "loop">): boolean {
  return sound.loop ?? sound.kind !== "sfx";
}

/** How many seconds of an effect or ambience are asked for and paid. Music is made without a length. */
export function madeSeconds(sound: Pick<Sound, "kind" | "loop" | "seconds">): number {
  if (sound.seconds !== undefined) return sound.seconds;
  if (sound.kind === "ambience") return 20;
  return soundLoops(sound) ? 10 : 1.5;
}
