/*
 * Puts a whole game together in memory, as a record from path to content. The parts that come from
 * a design are first written to a temporary folder, read back and merged over the files read from
 * the repository. The ledger of the art is handed on beside the files.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { syncAssets } from "../src/main/godot/export/art.ts";
import { syncData } from "../src/main/godot/export/data.ts";
import { syncLetters } from "../src/main/godot/export/letters.ts";
import { syncSounds } from "../src/main/godot/export/sounds.ts";
import { scaleScript } from "../src/main/godot/project/scale-script.ts";
import { picturesHere } from "../src/main/imaging/testing/pictures-here.ts";
import type { Design } from "../src/shared/design/design.ts";
import { readProject } from "./engine/project.ts";
import { TAUGHT_DESIGN, taughtFiles, writeTaughtArt } from "./taught-files.ts";

/** The design's art, sounds and numbers as the studio puts them into the game, and the list of its art. */
async function exported(design: Design) {
  const folder = await mkdtemp(join(tmpdir(), "taught-"));
  await writeTaughtArt(folder);
  const ledger = await syncAssets(folder, design, picturesHere);
  const sounds = await syncSounds(folder, design, picturesHere);
  const letters = await syncLetters(folder, "resources/game", design);
  // Comes after the other three, since it takes what each of them returned.
  await syncData(folder, design, { assets: ledger, sounds, letters });
  const files = Object.fromEntries(await readProject(folder));
  // The files are in memory by now, so the result doesn't need the folder.
  await rm(folder, { recursive: true });
  return { files, ledger };
}

/** All that the partner is taught as one game, with what every game writes for itself. */
export async function taughtGame(
  design = TAUGHT_DESIGN,
): Promise<{ files: Record<string, string | Uint8Array>; ledger: object[] }> {
  const written = Object.fromEntries(await readProject(join(import.meta.dirname, "taught-game")));
  const runtime = Object.fromEntries(await readProject("resources/game"));
  // Paths come relative to the folder that was read: "a.ttf" becomes "assets/fonts/a.ttf".
  const fonts = [...(await readProject("resources/fonts"))].map(([path, font]) => [`assets/fonts/${path}`, font]);
  const scale = { "plumora/scale.gd": scaleScript(design) };
  const { files, ledger } = await exported(design);
  return {
    files: { ...written, ...runtime, ...scale, ...Object.fromEntries(fonts), ...taughtFiles(), ...files },
    ledger,
  };
}
