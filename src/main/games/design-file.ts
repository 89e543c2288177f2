import { type Design, SCHEMA_REV } from "../../shared/design/design.ts";
import { DesignLoadError, type LoadedDesign, loadDesignText } from "../../shared/design/load.ts";
import { recordOf } from "../../shared/record.ts";
import { exists, keepCopy, readText, writeText } from "./files.ts";
import { dataPath } from "./game-folder.ts";
import { SharedFile } from "./shared-file.ts";

/** What design files before revision 4 may hold at their top, and no design has any more. */
const KIT_PARTS = [
  "levels",
  "levelTypes",
  "terrain",
  "world",
  "flow",
  "backdrops",
  "variables",
  "conversations",
  "items",
  "shops",
  "enemies",
  "tables",
  "kit",
];

/** How our own files begin: most of them need no second parse to tell that there is nothing to keep. */
const CURRENT_START = new RegExp(`^\\{\\s*"version": 3,\\s*"schemaRev": ${SCHEMA_REV},`);

/** An entity as it stands in the file. Designs share what didn't change, so only what did is put in words again. */
const entityFiles = new WeakMap<object, Uint8Array>();

/** The game's design, or null when it has no design file. A file that is there and can't be read is a DesignLoadError. */
export async function loadDesign(gameFolder: string): Promise<LoadedDesign | null> {
  const path = dataPath(gameFolder, "design.json");
  const text = await readText(path).catch((cause: Error) => {
    throw Object.assign(new DesignLoadError(path, [{ path: "", message: cause.message }]), { cause });
  });
  if (text === null) return null;
  const loaded = loadDesignText(text, { path });
  if (!loaded.readOnly) await keepKitDesign(gameFolder, text);
  return loaded;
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

/** The first save drops parts that this studio doesn't know any more, so the file is kept once as it was. */
async function keepKitDesign(gameFolder: string, text: string): Promise<void> {
  if (CURRENT_START.test(text)) return;
  const stored = recordOf(JSON.parse(text));
  const revision = typeof stored.schemaRev === "number" ? stored.schemaRev : 0;
  if (revision >= SCHEMA_REV || !KIT_PARTS.some((part) => Object.hasOwn(stored, part))) return;
  const copy = dataPath(gameFolder, "design-before-one-chat.json");
  if (await exists(copy)) return;
  await writeText(copy, text).catch(() => {}); // the game opens without it; the old file stands until the first edit
}

/** The design file of an open game. What another program writes there is followed, or kept beside it. */
export class DesignFile {
  readonly #gameFolder: string;
  readonly #file: SharedFile;
  /** The newest of those that were to be written. */
  #design: Design | undefined;
  readonly #kept: string[] = [];
  #written: Promise<void> = Promise.resolve();

  constructor(gameFolder: string) {
    this.#gameFolder = gameFolder;
    this.#file = new SharedFile(dataPath(gameFolder, "design.json"), async () => {
      this.#kept.push(await keepCopy(this.#file.path, "from-outside"));
    });
  }

  load(): Promise<LoadedDesign | null> {
    return this.#file.read(() => loadDesign(this.#gameFolder));
  }

  /** Whether another program has written the file since this studio last read or wrote it. */
  isChanged(): Promise<boolean> {
    return this.#file.isChanged();
  }

  /** Writes the design as it is now; one that is still waiting is passed over for a newer one. */
  write(design: Design): Promise<void> {
    this.#design = design;
    this.#written = this.#file.write(() => designBytes(this.#design as Design));
    return this.#written;
  }

  /** The copies that were kept of what another program wrote, each given once: whoever asks tells the user. */
  keptCopies(): string[] {
    return this.#kept.splice(0);
  }

  /** Settles with the latest write. */
  get written(): Promise<unknown> {
    return this.#written;
  }
}

/** `JSON.stringify(design, null, 2)` and a line break, in pieces, at the price of what changed since the last time. */
export function designBytes(design: Design): Uint8Array[] {
  const pieces: Uint8Array[] = [];
  let text = "{";
  for (const [field, value] of Object.entries(design)) {
    text += `${text === "{" ? "" : ","}\n  ${JSON.stringify(field)}: `;
    if (!Array.isArray(value) || value.length === 0) {
      text += JSON.stringify(value, null, 2).replaceAll("\n", "\n  ");
      continue;
    }
    for (const [i, entity] of value.entries()) {
      pieces.push(Buffer.from(`${text}${i === 0 ? "[" : ","}\n    `), entityBytes(entity));
      text = "";
    }
    text = "\n  ]";
  }
  pieces.push(Buffer.from(`${text}\n}\n`));
  return pieces;
}

function entityBytes(entity: object): Uint8Array {
  let bytes = entityFiles.get(entity);
  if (bytes === undefined) {
    bytes = Buffer.from(JSON.stringify(entity, null, 2).replaceAll("\n", "\n    "));
    if (Object.isFrozen(entity)) entityFiles.set(entity, bytes);
  }
  return bytes;
}
