import { stat } from "node:fs/promises";
import { z } from "zod";
import { pitchOf } from "../../shared/brief/pitch.ts";
import { type GameListing, gameFile } from "../../shared/games.ts";
import { lookFrame } from "../../shared/look/look-in-use.ts";
import { recordOf } from "../../shared/record.ts";
import { claimedTitle, loadDesign } from "./design-file.ts";
import { exists, inPlainWords, readJson, stampOf, writeText } from "./files.ts";
import { coverOf, dataPath, hasImage, type ProjectFile, webBuildPage } from "./game-folder.ts";

const PITCH_LENGTH = 240;
const PALETTE_SHOWN = 6;

/** Raised whenever a listing made from the same files would come out differently. */
const NOTES_VERSION = 3;
const Notes = z.object({
  version: z.literal(NOTES_VERSION),
  games: z.record(z.string(), z.object({ stamp: z.string(), listing: z.custom<GameListing>().nullable() })),
});
type Note = z.infer<typeof Notes>["games"][string];

/**
 * What home shows of each game folder. It is noted down from one start to the next, so that hundreds of designs aren't
 * read and checked before the user sees their games.
 */
export class GameListings {
  readonly #file: string | null;
  #notes: Promise<Map<string, Note>> | undefined;
  /** Listings being made, so that two looks at once read a game once. */
  readonly #making = new Map<string, Promise<GameListing | null>>();

  constructor(file: string | null) {
    this.#file = file;
  }

  async of(id: string, dir: string): Promise<GameListing | null> {
    const stamp = await stampOfGame(dir);
    this.#notes ??= this.#read();
    const notes = await this.#notes;
    const known = notes.get(dir);
    if (known?.stamp === stamp) return known.listing;
    const key = `${dir} ${stamp}`;
    let making = this.#making.get(key);
    if (!making) {
      making = this.#make(id, dir, stamp, notes).finally(() => this.#making.delete(key));
      this.#making.set(key, making);
    }
    return making;
  }

  async #make(id: string, dir: string, stamp: string, notes: Map<string, Note>): Promise<GameListing | null> {
    const project = await readJson(dataPath(dir, "project.json")).catch(() => undefined);
    const listing = await describe(id, dir, project);
    // What couldn't be read may only have been held by another program for a moment.
    if (project === undefined || listing?.error) return listing;
    notes.set(dir, { stamp, listing });
    if (this.#file !== null) {
      const text = () => JSON.stringify({ version: NOTES_VERSION, games: Object.fromEntries(notes) });
      writeText(this.#file, text).catch(() => {}); // without them the next start takes longer, and nothing else
    }
    return listing;
  }

  async #read(): Promise<Map<string, Note>> {
    const stored = this.#file === null ? null : await readJson(this.#file).catch(() => null);
    return new Map(Object.entries(Notes.safeParse(stored).data?.games ?? {}));
  }
}

/** What the listing is made from, as times and sizes: the same stamp, the same listing. */
async function stampOfGame(dir: string): Promise<string> {
  const paths = [
    dataPath(dir, "design.json"),
    dataPath(dir, "project.json"),
    dataPath(dir, "sync.json"),
    dataPath(dir, "images"),
    webBuildPage(dir),
  ];
  return (await Promise.all(paths.map(stampOf))).join();
}

async function describe(id: string, dir: string, project: unknown): Promise<GameListing | null> {
  const common = {
    id,
    updatedAt: await updatedAt(dir, project),
    hasGame: await exists(webBuildPage(dir)),
  };
  let design: Awaited<ReturnType<typeof loadDesign>>;
  try {
    design = await loadDesign(dir);
  } catch (error) {
    const title = (await claimedTitle(dir)) ?? id;
    return { ...common, title, error: inPlainWords(error), details: (error as Error).message };
  }
  if (!design) return null;
  const { title, style, board } = design.design;
  const image = (name: string) => gameFile(id, `images/${name}`);

  const cover = coverOf(recordOf(project).cover);
  const coverShown = cover !== undefined && (await hasImage(dir, cover.image, "thumb"));
  const frame = lookFrame(style);
  return {
    ...common,
    title,
    ...(coverShown ? { cover: image(`${cover.image}.thumb.png`), coverFull: image(`${cover.image}.png`) } : {}),
    ...(cover?.previous ? { previousCover: true } : {}),
    ...(coverShown && cover.source === "generated" && cover.title !== undefined && cover.title !== title
      ? { coverTitle: cover.title }
      : {}),
    ...(frame && (await hasImage(dir, frame.id)) ? { art: image(`${frame.id}.png`) } : {}),
    pitch: pitchOf(design.design, PITCH_LENGTH),
    palette: style.palette.slice(0, PALETTE_SHOWN),
    objects: board.length,
    ...(await keptIn(dir)),
    ...(recordOf(project).archived === true ? { archived: true } : {}),
  };
}

/** Whether the account has the game, as far as is known. Its ledger has no number before all of it was sent. */
async function keptIn(dir: string): Promise<Pick<GameListing, "kept" | "halfSent">> {
  const ledger = await readJson(dataPath(dir, "sync.json")).catch(() => ({ rev: 1 })); // another program holds it
  const { gone, rev } = recordOf(ledger);
  if (ledger === null || gone === true) return {};
  return { kept: true, ...(!(Number(rev) > 0) && { halfSent: true }) };
}

async function updatedAt(dir: string, project: unknown): Promise<string> {
  const { updatedAt: stored } = recordOf(project) as Partial<ProjectFile>;
  if (typeof stored === "string" && stored !== "") return stored;
  const folder = await stat(dataPath(dir)).catch(() => null);
  return (folder?.mtime ?? new Date(0)).toISOString();
}
