import { type Content, stampOf, writeText } from "./files.ts";

/**
 * A file of an open game. Other programs may write it too: a cloud drive that brings another computer's work, a backup, git.
 * What they wrote is never written over unseen.
 */
export class SharedFile {
  readonly path: string;
  readonly #takeIn: () => Promise<unknown>;
  /** The file as this studio last read or wrote it, and as it is about to write it. */
  #stamp = "";
  #next = "";
  #writes = 0;

  /** `takeIn` is called before something of another program's would be written over: it joins it, or keeps a copy. */
  constructor(path: string, takeIn: () => Promise<unknown>) {
    this.path = path;
    this.#takeIn = takeIn;
  }

  /** Whatever the reader makes of the file counts as seen. */
  async read<T>(reader: (path: string) => Promise<T>): Promise<T> {
    const stamp = await stampOf(this.path); // before reading: what changes meanwhile counts as changed
    const found = await reader(this.path);
    this.#stamp = stamp;
    return found;
  }

  /** Whether another program has written the file since this studio last read or wrote it. */
  async isChanged(): Promise<boolean> {
    return this.#writes === 0 && (await this.#differs()) && this.#writes === 0;
  }

  async #differs(): Promise<boolean> {
    const stamp = await stampOf(this.path);
    return stamp !== "" && stamp !== this.#stamp;
  }

  /**
   * Writes what `content` gives then. It is asked again when something was taken in, so it must give what is known by now,
   * also when a later write has been asked for. `isReady` holds the new file back until something else is on the disk.
   */
  write(content: () => Content, isReady?: () => Promise<unknown>): Promise<void> {
    this.#writes++;
    const beforeReplacing = async (written: string) => {
      await isReady?.();
      this.#next = written;
      if (!(await this.#differs())) return true;
      await this.read(this.#takeIn);
      return false;
    };
    return writeText(this.path, content, { beforeReplacing })
      .then(() => {
        this.#stamp = this.#next;
      })
      .finally(() => this.#writes--);
  }
}
