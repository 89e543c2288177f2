import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { recordOf } from "../../shared/record.ts";
import { DATA_FOLDER, exists, isMissing, realPlace, refuseWayOut } from "./files.ts";

export function dataPath(gameFolder: string, ...names: string[]): string {
  return join(gameFolder, DATA_FOLDER, ...names);
}

/**
 * For a folder of a game's in which the studio or another program writes, moves and deletes unasked: fails when a link there
 * leads out of the game, also behind links that lead to other folders of the game. A link to nothing does no harm, as some
 * editors leave one beside each file that is open in them, unless other programs write there (`byOthers`).
 */
export async function refuseLinksOut(gameFolder: string, folder = DATA_FOLDER, byOthers = false): Promise<void> {
  const game = await realPlace(gameFolder);
  const looked = new Set<string>();
  const look = async (path: string): Promise<void> => {
    if (!byOthers && !(await exists(path))) return;
    const place = await refuseWayOut(gameFolder, path);
    if (place === game) throw new Error(`${path} is a link to the game's own folder. Put a folder in its place.`);
    if (looked.has(place)) return;
    looked.add(place);
    const entries = await readdir(place, { recursive: true, withFileTypes: true }).catch((error) => {
      if (isMissing(error) || error.code === "ENOTDIR") return [];
      throw error;
    });
    for (const entry of entries) if (entry.isSymbolicLink()) await look(join(entry.parentPath, entry.name));
  };
  await look(join(gameFolder, folder));
}

/** The page of the game's web build: without it the game can't be played in the studio. */
export function webBuildPage(gameFolder: string): string {
  return join(gameFolder, "build", "web", "index.html");
}

/**
 * A picture's file; a processed variant has its word before the ending. Ids come from designs, which may come from
 * anywhere: what isn't an id must never become a path.
 */
export function imagePath(gameFolder: string, id: string, variant?: string): string {
  if (!/^[A-Za-z0-9_.-]{1,120}$/.test(id)) throw new Error(`"${id.slice(0, 60)}" isn't an image's id`);
  return dataPath(gameFolder, "images", variant ? `${id}.${variant}.png` : `${id}.png`);
}

export async function hasImage(gameFolder: string, id: string, variant?: string): Promise<boolean> {
  try {
    return await exists(imagePath(gameFolder, id, variant));
  } catch {
    return false; // no id, no picture
  }
}

export type Cover = {
  image: string;
  source: "generated" | "uploaded";
  createdAt: string;
  /** The game's title when it was drawn. */
  title?: string;
  /** The cover before this one, kept to go back to. */
  previous?: Cover;
};

type LastBuild = { summary?: string; controls?: string; finishedAt?: string };

/** What is known of a game beside its design. */
export type ProjectFile = {
  version: 2;
  createdAt: string;
  /** When the game itself last changed: a cover, a cost or archiving is no change of it. */
  updatedAt: string;
  /** What generation for this game has cost in total, in US dollars. */
  costUsd: number;
  build?: LastBuild;
  cover?: Cover;
  archived?: true;
  /** The game's own code was written since the last web build. */
  codeChanged?: true;
};

function lastBuildOf(raw: unknown): LastBuild {
  const texts = ["summary", "controls", "finishedAt"].flatMap((name) => {
    const value = recordOf(raw)[name];
    return typeof value === "string" ? [[name, value]] : [];
  });
  return Object.fromEntries(texts);
}

export function coverOf(raw: unknown, nested = false): Cover | undefined {
  const { image, source, createdAt, title, previous } = recordOf(raw);
  if (typeof image !== "string" || !/^img_[a-z0-9]+$/.test(image)) return undefined;
  const before = nested ? undefined : coverOf(previous, true);
  return {
    image,
    source: source === "uploaded" ? "uploaded" : "generated",
    createdAt: typeof createdAt === "string" ? createdAt : "",
    ...(typeof title === "string" ? { title } : {}),
    ...(before ? { previous: before } : {}),
  };
}

/** A stored project file, whatever it holds: what can't be used has its default. */
export function projectFileOf(raw: unknown): ProjectFile {
  const now = new Date().toISOString();
  const { version, createdAt, updatedAt, costUsd, build, cover, archived, codeChanged } = recordOf(raw);
  const shown = coverOf(cover);
  return {
    version: 2,
    createdAt: typeof createdAt === "string" ? createdAt : now,
    updatedAt: typeof updatedAt === "string" ? updatedAt : now,
    costUsd: typeof costUsd === "number" ? costUsd : 0,
    ...(version === 2 && build ? { build: lastBuildOf(build) } : {}),
    ...(shown ? { cover: shown } : {}),
    ...(archived === true ? { archived } : {}),
    ...(codeChanged === true ? { codeChanged } : {}),
  };
}
