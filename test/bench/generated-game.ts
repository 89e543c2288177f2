/*
 * Makes a large game out of nothing but a number of objects, and writes such a game into a user's
 * folder. The content follows from each object's index, so the same number gives the same input
 * every time and results can be compared. The finished value goes through the normal loader, which
 * turns it into a Design.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { designBytes } from "../../src/main/games/design-file.ts";
import { dataPath } from "../../src/main/games/game-folder.ts";
import { type Design, SCHEMA_REV } from "../../src/shared/design/design.ts";
import { loadDesignValue } from "../../src/shared/design/load.ts";
import type { Folders } from "../studio.ts";

/**
 * Must keep ten entries, because the kind is picked with i % 10. The same remainder decides what
 * an object carries: 0 and 1 have a sheet, 1 also a rig, and 0 to 2 have animations.
 */
const KINDS = ["character", "creature", "item", "prop", "tile", "environment", "ui", "effect", "vehicle", "other"];

/**
 * Pictures differ in nothing but their id. No image file is made here; a benchmark that shows
 * pictures has to write them itself.
 */
function picture(id: string) {
  return {
    id,
    prompt: "a keeper of a lighthouse, seen from the side, in a long coat",
    source: "generated",
    createdAt: "2026-03-01T10:00:00Z",
    model: "openai/gpt-image-2.5-flare@high",
    sprite: { width: 64, height: 96, rev: "abcdef01" },
    inputs: { v: 2, brief: "0123abcd", style: "4567cdef" },
  };
}

function frameSheet(id: string) {
  return { id, frames: 8, frameWidth: 64, frameHeight: 96, createdAt: "2026-03-01T10:00:00Z" };
}

/**
 * Fourteen parts, thirteen of which hang from part_0, since the root alone must have no parent.
 */
function rig(i: number) {
  const parts = Array.from({ length: 14 }, (_, k) => ({
    name: `part_${k}`,
    ...(k > 0 ? { parent: "part_0" } : {}),
    image: { id: `img_p${i}_${k}`, width: 20, height: 40, createdAt: "2026-03-01T10:00:00Z" },
    pivot: { x: 0.5, y: 0.5 },
    height: 20,
    at: { x: 1, y: 2 },
    z: k,
  }));
  // Five moments, each with a pose for the first twelve parts. The four animations share this
  // array in memory, but written out as JSON it appears four times, so one rig comes to 240 poses.
  const keys = [0, 0.25, 0.5, 0.75, 1].map((t) => ({
    t,
    poses: parts.slice(0, 12).map(({ name }, k) => ({ part: name, r: k * 2, x: 1, y: t })),
  }));
  return { plan: "custom", parts, anims: ["idle", "walk", "run", "attack"].map((name) => ({ name, length: 1, keys })) };
}

/** A game as months of work leave it: drawn objects, a third of them animated, a tenth with a rig, and a story. */
export function generatedGame(objects: number): Design {
  // For 1,000 objects this gives 200 sheets, 100 rigs, 900 animations, 50 characters and 50
  // places. Characters use every twentieth object from 0 and places every twentieth from 10, so
  // they never share an index. A character's concept has the id of its object's sheet, which
  // exists because such an index always ends in 0.
  const all = Array.from({ length: objects }, (_, i) => i);
  const value = {
    version: 3,
    schemaRev: SCHEMA_REV,
    title: "Last Light",
    concept: [{ id: "s_pitch", title: "Pitch", body: "Keep the light burning, whatever the sea sends. ".repeat(20) }],
    board: all.map((i) => ({
      id: `n_${i}`,
      key: `object_${i}`,
      name: `Object ${i}`,
      kind: KINDS[i % 10],
      description: `It does something of interest in the game, and this is number ${i}.`,
      imagePrompt: "a weathered brass lamp with a green glass shade",
      cells: 1.5,
      image: picture(`img_i${i}`),
      versions: [picture(`img_v${i}`)],
      ...(i % 10 < 2 ? { sheet: picture(`img_s${i}`) } : {}),
      ...(i % 10 === 1 ? { rig: rig(i) } : {}),
      animations:
        i % 10 < 3
          ? ["idle", "walk", "attack"].map((name, j) => ({
              id: `a_${i}_${j}`,
              name,
              frames: 8,
              fps: 12,
              sheet: frameSheet(`img_a${i}_${j}`),
            }))
          : [],
    })),
    characters: all
      .filter((i) => i % 20 === 0)
      .map((i) => ({
        id: `ch_${i}`,
        key: `character_${i}`,
        name: `Character ${i}`,
        object: `n_${i}`,
        concept: picture(`img_s${i}`),
        panels: [{ id: `p_${i}`, kind: "text", title: "Backstory", body: "Once upon a time there was a keeper." }],
      })),
    lore: all
      .filter((i) => i % 20 === 10)
      .map((i) => ({ id: `lo_${i}`, key: `place_${i}`, name: `Place ${i}`, kind: "location" })),
  };
  return loadDesignValue(value, { path: "generated" }).design;
}

/** Puts a game into a user's folder. */
export async function addGame({ projects }: Pick<Folders, "projects">, id: string, design: Design): Promise<void> {
  // Creates the whole path, the projects folder included, so a game can be added before the studio
  // has ever started.
  await mkdir(dataPath(join(projects, id)), { recursive: true });
  // The bytes come in several pieces, which are joined so that the file is written in one go.
  await writeFile(dataPath(join(projects, id), "design.json"), Buffer.concat(designBytes(design)));
}
