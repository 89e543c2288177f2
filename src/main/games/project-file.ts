import { isDeepStrictEqual } from "node:util";
import { readJson } from "./files.ts";
import { type Cover, dataPath, type ProjectFile, projectFileOf } from "./game-folder.ts";
import { SharedFile } from "./shared-file.ts";

/** The project file of an open game. What another program writes there is joined with what was changed here. */
export class OpenProjectFile {
  /** Whoever changes it has it saved. It stays the same record. */
  readonly now: ProjectFile;
  /** As it was last read or written. */
  #known: ProjectFile;
  readonly #file: SharedFile;

  private constructor(path: string) {
    this.now = projectFileOf(null);
    this.#known = { ...this.now };
    this.#file = new SharedFile(path, () => this.#takeIn());
  }

  static async load(gameFolder: string): Promise<OpenProjectFile> {
    const project = new OpenProjectFile(dataPath(gameFolder, "project.json"));
    await project.#file.read(() => project.#takeIn());
    return project;
  }

  /** Takes over what another program has written there since. */
  async follow(): Promise<void> {
    if (await this.#file.isChanged()) await this.#file.read(() => this.#takeIn());
  }

  async #takeIn(): Promise<void> {
    const stored = await readJson(this.#file.path);
    if (stored === null) return; // there is none, or it is damaged, and kept as it is by the next write
    const theirs = projectFileOf(stored);
    const joined = joinedFiles(this.now, this.#known, theirs);
    for (const name of Object.keys(this.now)) delete this.now[name as keyof ProjectFile];
    Object.assign(this.now, joined);
    this.#known = theirs;
  }

  async save(): Promise<void> {
    let written = this.#known; // stays that when a later save writes for this one
    await this.#file.write(() => {
      written = { ...this.now };
      return `${JSON.stringify(written, null, 2)}\n`;
    });
    this.#known = written;
  }
}

/**
 * What was changed here since the file was known counts, and all else is as it was found. Costs add up, and of two new covers
 * the found one is kept to go back to.
 */
function joinedFiles(here: ProjectFile, known: ProjectFile, found: ProjectFile): ProjectFile {
  const names = Object.keys({ ...here, ...known }) as (keyof ProjectFile)[];
  const changed = names.filter((name) => !isDeepStrictEqual(here[name], known[name]));
  const joined = { ...found, ...Object.fromEntries(changed.map((name) => [name, here[name]])) };
  joined.costUsd = found.costUsd + here.costUsd - known.costUsd;
  const isNew = found.cover && ![known.cover?.image, here.cover?.image].includes(found.cover.image);
  if (joined.cover && found.cover && isNew && changed.includes("cover")) {
    const { previous, ...before }: Cover = found.cover;
    joined.cover = { ...joined.cover, previous: before };
  }
  return joined;
}
