import { exists } from "./files.ts";
import { dataPath } from "./project-file.ts";

/**
 * A picture's file in the game's store; a processed variant has its word before the ending. Ids come from designs, which
 * may come from anywhere: what isn't an id must never become a path.
 */
export function imagePath(gameFolder: string, id: string, variant?: string): string {
  if (!/^[A-Za-z0-9_-]{1,80}$/.test(id)) throw new Error(`"${id}" is not a picture's id`);
  return dataPath(gameFolder, "images", variant ? `${id}.${variant}.png` : `${id}.png`);
}

export async function hasImage(gameFolder: string, id: string, variant?: string): Promise<boolean> {
  try {
    return await exists(imagePath(gameFolder, id, variant));
  } catch {
    return false; // no id, no picture
  }
}
