import { open, readFile, utimes } from "node:fs/promises";
import type { Design } from "../../../shared/design/design.ts";
import { newId } from "../../../shared/design/keys.ts";
import { markerInPrompt } from "../../../shared/design/node-facts.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { applyEdit } from "../../../shared/edits/apply.ts";
import { type Edit, type EditResult, fail } from "../../../shared/edits/edit.ts";
import { removeData, writeText } from "../../games/files.ts";
import { imagePath } from "../../games/game-folder.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import type { ProjectSession, Workshop } from "../../session/project-session.ts";

/**
 * A picture's files. The one without a word is the picture as it was drawn or uploaded, `thumb` a small one for lists, `cut`
 * what the game shows, `side` and `up` the same seen from there. An animation's frames are its `sheet`, cut from the picture
 * and `strip2`; `terrain` is a tile's atlas, `normal` a sheet's relief.
 */
const VARIANTS = ["", "thumb", "cut", "side", "up", "sheet", "strip2", "terrain", "normal"] as const;
export type Variant = (typeof VARIANTS)[number];

/** Stands for a picture that isn't drawn yet, to see whether an edit with it would be taken. */
export const ANY_PICTURE: ImageRef = { id: "img_000000", prompt: "", source: "generated", createdAt: "" };

/** For what is gone before anything is paid for its art, and for what is gone when that is paid for and waits (`finishReturned`). */
export const REMOVED_BEFORE = fail("it was removed before it was drawn: nothing was paid");
export const REMOVED_MEANWHILE = fail(
  "it was removed while it was made; what was paid for is kept, and comes back with it",
);

/** The record of a picture that nobody was asked to draw. */
export function uploaded(id: string, prompt = ""): ImageRef {
  return { id, prompt, source: "uploaded", createdAt: new Date().toISOString() };
}

/** As much of a PNG as tells its size. */
const PNG_HEAD = 24;

/** How many things that are dear to work out are kept for the next one who asks. */
const RECENT = 32;

const hosts = new WeakMap<ProjectSession, ArtHost>();

/** An open game as the art pipelines know it: always the same one for a session. */
export function artHost(session: ProjectSession): ArtHost {
  const host = hosts.get(session) ?? new ArtHost(session);
  hosts.set(session, host);
  return host;
}

/** What a pipeline reaches a game through: its design as it is at that moment, its pictures, and what art is made with. */
export class ArtHost {
  readonly session: ProjectSession;
  readonly #recent = new Map<string, Promise<unknown>>();
  /** The tail of the pictures' writes; it never fails. */
  #writes: Promise<void> = Promise.resolve();

  constructor(session: ProjectSession) {
    this.session = session;
  }

  get design(): Design {
    return this.session.design;
  }

  get pictures(): PicturePool {
    return this.session.workshop.pictures;
  }

  /** Why the design wouldn't take an edit as it is now. Asked before paying for what the edit will bring in. */
  refusalOf(edit: Edit): string | null {
    const result = applyEdit(this.design, edit);
    return result.ok ? null : result.error;
  }

  edit(edit: Parameters<ProjectSession["edit"]>[0]): Promise<EditResult> {
    return this.session.edit(edit);
  }

  paying(): ReturnType<Workshop["paying"]> {
    return this.session.workshop.paying();
  }

  /** The file, or null when there is none or it can't be read. */
  async readImage(id: string, variant: Variant = ""): Promise<Uint8Array | null> {
    return readFile(imagePath(this.session.dir, id, variant)).catch(() => null);
  }

  async readOrThrow(id: string, variant: Variant = ""): Promise<Uint8Array> {
    return readFile(imagePath(this.session.dir, id, variant)).catch((cause) => {
      throw new Error(`the picture ${id}${variant && `.${variant}`}.png is missing`, { cause });
    });
  }

  /** A picture's width over its height; null when it can't be read. */
  async aspectOf(id: string): Promise<number | null> {
    const file = await open(imagePath(this.session.dir, id)).catch(() => null);
    if (!file) return null;
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(PNG_HEAD), 0, PNG_HEAD, 0);
      const size = pngSize(buffer.subarray(0, bytesRead));
      return size && size.w / size.h;
    } finally {
      await file.close();
    }
  }

  /**
   * Keeps an older picture from being cleared away before an edit names it. False when there is no such picture. Clearing
   * away has its turn among the edits, so it doesn't come in between.
   */
  async takeUp(id: string): Promise<boolean> {
    const now = new Date();
    const path = imagePath(this.session.dir, id);
    return this.session.exclusive(() =>
      utimes(path, now, now).then(
        () => true,
        () => false,
      ),
    );
  }

  /** Puts a picture's files in place once all of them are on the disk: when one can't be written, the old ones stay. */
  writeImages(id: string, files: Partial<Record<Variant, Uint8Array>>): Promise<void> {
    const writes = this.#writes.then(() => this.#writeTogether(id, files)); // in turn, or two could wait for each other
    this.#writes = writes.catch(() => {});
    return writes;
  }

  async #writeTogether(id: string, files: Partial<Record<Variant, Uint8Array>>): Promise<void> {
    const entries = Object.entries(files);
    let left = entries.length;
    const all = new Barrier();
    const beforeReplacing = () => {
      if (--left === 0) all.open();
      return all.opened;
    };
    const writes = entries.map(async ([variant, png]) => {
      try {
        await writeText(imagePath(this.session.dir, id, variant), png, { beforeReplacing });
      } catch (error) {
        all.fail(error);
        throw error;
      }
    });
    const failure = (await Promise.allSettled(writes)).find((write) => write.status === "rejected");
    if (failure) throw failure.reason;
  }

  /** Takes some of a picture's files away, or all of them. */
  async removeImage(id: string, variants: readonly Variant[] = VARIANTS): Promise<void> {
    await Promise.all(variants.map((variant) => removeData(imagePath(this.session.dir, id, variant))));
  }

  /** Keeps a picture of any kind in the game, where nothing names it yet, and gives its id. */
  async storeImage(picture: Uint8Array, id = newId("img_"), thumbSide?: number): Promise<string> {
    const { png, thumb } = await this.pictures.run("storedPicture", picture, thumbSide);
    await this.writeImages(id, { "": png, thumb });
    return id;
  }

  /** A picture as it goes along with a request to an image model: an address that holds it. */
  async referenceUrl(picture: Uint8Array, max?: number): Promise<string> {
    const jpeg = await this.pictures.run("referencePicture", picture, max);
    return `data:image/jpeg;base64,${Buffer.from(jpeg).toString("base64")}`;
  }

  /**
   * One of the game's pictures in that form; null when it can't be read: then the drawing goes on without it. A hand marker
   * is painted out, or the model would draw the coloured square on other fists, too.
   */
  async reference({ id, prompt, views }: Pick<ImageRef, "id" | "prompt" | "views">): Promise<string | null> {
    const marker = markerInPrompt(prompt);
    const made = this.recent(`reference ${id} ${marker}`, async () => {
      const png = await this.readOrThrow(id);
      return this.referenceUrl(marker ? await this.pictures.run("withoutMarker", png, marker, views ? 3 : 1) : png);
    });
    return made.catch(() => null);
  }

  /** What was worked out for this key a moment ago, or is being worked out. What fails is forgotten. */
  recent<T>(key: string, workOut: () => Promise<T>): Promise<T> {
    const known = this.#recent.get(key) as Promise<T> | undefined;
    const value = known ?? workOut();
    this.#recent.delete(key);
    this.#recent.set(key, value);
    if (!known) value.catch(() => this.#recent.delete(key));
    const [oldest] = this.#recent.keys();
    if (this.#recent.size > RECENT && oldest !== undefined) this.#recent.delete(oldest);
    return value;
  }
}

/** A picture's size, read from the start of its file; null for anything but a PNG. */
export function pngSize(file: Uint8Array): { w: number; h: number } | null {
  const bytes = Buffer.from(file.buffer, file.byteOffset, Math.min(file.byteLength, PNG_HEAD));
  if (bytes.length < PNG_HEAD || bytes.readUInt32BE(0) !== 0x89504e47 || bytes.toString("latin1", 12, 16) !== "IHDR")
    return null;
  const [w, h] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  return w > 0 && h > 0 ? { w, h } : null;
}

class Barrier {
  open = () => {};
  fail: (reason: unknown) => void = () => {};
  readonly opened = new Promise<void>((open, fail) => {
    this.open = open;
    this.fail = fail;
  });

  constructor() {
    this.opened.catch(() => {}); // whoever waits for it is told
  }
}
