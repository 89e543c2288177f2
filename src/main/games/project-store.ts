import { mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { pitchOf } from "../../shared/brief/pitch.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { type GameListing, isProjectId } from "../../shared/games.ts";
import { lookFrame } from "../../shared/scale/sizes.ts";
import { projectsDirOverride } from "../app/environment.ts";
import { loadDesign, writeDesign } from "./design-file.ts";
import { exists, readJson, readText, writeJson } from "./files.ts";
import { moveClaudeConversations } from "./move-folder.ts";
import { hasImage } from "./pictures.ts";
import { coverOf, dataPath, type ProjectFile, recordOf } from "./project-file.ts";
import { upgradeGameFolder } from "./upgrade.ts";

const PITCH_LENGTH = 240;
const PALETTE_SHOWN = 6;

/** The folder in which every game has a folder of its own. */
export class ProjectStore {
  readonly #chosen: () => string;
  /** Per game folder, its upgrade from the product's former name: once a run, before anything else touches it. */
  readonly #upgrades = new Map<string, Promise<void>>();
  /** A game's files are not parsed again for every look at home. */
  readonly #listed = new Map<string, { stamp: string; listing: GameListing | null }>();

  constructor(chosen: () => string) {
    this.#chosen = chosen;
  }

  /** Asked at each use: the user can choose another folder while the studio runs. */
  get root(): string {
    return projectsDirOverride() ?? this.#chosen();
  }

  dir(id: string): string {
    if (!isProjectId(id)) throw new Error(`invalid project id "${id}"`);
    return join(this.root, id);
  }

  upgrade(gameFolder: string): Promise<void> {
    let run = this.#upgrades.get(gameFolder);
    if (!run) {
      run = upgradeGameFolder(gameFolder).then(
        async ({ movedData }) => {
          if (movedData) await moveClaudeConversations(join(movedData.from, "claude"), join(movedData.to, "claude"));
        },
        (error: Error) => console.warn(`couldn't upgrade ${gameFolder}: ${error.message}`),
      );
      this.#upgrades.set(gameFolder, run);
    }
    return run;
  }

  /** Every game, the one changed last first. */
  async list(): Promise<GameListing[]> {
    await mkdir(this.root, { recursive: true });
    const entries = await readdir(this.root, { withFileTypes: true });
    const ids = entries.filter((entry) => entry.isDirectory() && isProjectId(entry.name)).map(({ name }) => name);
    const games = await Promise.all(ids.map((id) => this.#listing(id)));
    return games
      .filter((game) => game !== null)
      .sort((a, b) => (a.updatedAt === b.updatedAt ? 0 : a.updatedAt < b.updatedAt ? 1 : -1));
  }

  async #listing(id: string): Promise<GameListing | null> {
    const dir = this.dir(id);
    await this.upgrade(dir);
    const stamp = await stampOf(dir);
    const known = this.#listed.get(dir);
    if (known?.stamp === stamp) return known.listing;
    const project = await readJson(dataPath(dir, "project.json")).catch(() => undefined);
    const listing = await describe(id, dir, project);
    // What couldn't be read may only have been held by another program for a moment.
    if (project !== undefined && !listing?.error) this.#listed.set(dir, { stamp, listing });
    return listing;
  }

  /** Makes a new game and gives its id. The folder is claimed by making it, so two at once get two. */
  async create(): Promise<string> {
    await mkdir(this.root, { recursive: true });
    const now = new Date().toISOString();
    const id = await this.#claim(`game-${now.slice(0, 10)}`);
    await writeJson(dataPath(this.dir(id), "project.json"), { version: 2, createdAt: now, updatedAt: now, costUsd: 0 });
    await writeDesign(this.dir(id), emptyDesign());
    return id;
  }

  async #claim(name: string): Promise<string> {
    for (let n = 1; ; n++) {
      const id = `${name}-${n}`;
      try {
        await mkdir(this.dir(id));
        return id;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      }
    }
  }
}

/** What the listing is made from, as times and sizes: the same stamp, the same listing. */
async function stampOf(dir: string): Promise<string> {
  const paths = [
    dataPath(dir, "design.json"),
    dataPath(dir, "project.json"),
    dataPath(dir, "sync.json"),
    dataPath(dir, "images"),
    join(dir, "build", "web", "index.html"),
  ];
  const stamps = await Promise.all(
    paths.map((path) =>
      stat(path).then(
        ({ mtimeMs, size }) => `${mtimeMs}:${size}`,
        () => "",
      ),
    ),
  );
  return stamps.join();
}

async function describe(id: string, dir: string, project: unknown): Promise<GameListing | null> {
  const common = {
    id,
    updatedAt: await updatedAt(dir, project),
    hasGame: await exists(join(dir, "build", "web", "index.html")),
  };
  let design: Awaited<ReturnType<typeof loadDesign>>;
  try {
    design = await loadDesign(dir);
  } catch (error) {
    return { ...common, title: (await claimedTitle(dir)) ?? id, error: (error as Error).message };
  }
  if (!design) return null;
  const { title, style, board } = design.design;
  const image = (name: string) => `game://${id}/images/${name}`;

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
    ...((await exists(dataPath(dir, "sync.json"))) ? { kept: true } : {}),
    ...(recordOf(project).archived === true ? { archived: true } : {}),
  };
}

async function updatedAt(dir: string, project: unknown): Promise<string> {
  const { updatedAt: stored } = recordOf(project) as Partial<ProjectFile>;
  if (typeof stored === "string" && stored !== "") return stored;
  const folder = await stat(dataPath(dir)).catch(() => null);
  return (folder?.mtime ?? new Date(0)).toISOString();
}

/** The title that a design file claims, though it can't be loaded. */
export async function claimedTitle(dir: string): Promise<string | null> {
  try {
    const { title } = recordOf(JSON.parse((await readText(dataPath(dir, "design.json"))) ?? "null"));
    return typeof title === "string" && title.trim() !== "" ? title.trim().slice(0, 80) : null;
  } catch {
    return null;
  }
}
