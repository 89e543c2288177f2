import { createHash } from "node:crypto";
import { mkdir, mkdtemp, readdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { conversationIn } from "../../src/main/chats/conversation.ts";
import { ProjectStore } from "../../src/main/games/project-store.ts";
import { OpenSessions } from "../../src/main/session/open-sessions.ts";
import type { ProjectSession } from "../../src/main/session/project-session.ts";

const COMPUTERS = ["ada", "ben"];
const KINDS = ["said", "changed", "added"];
/** A history forgets its oldest steps at some time, so each game is worked on for a few days only. */
const DAYS = 2;
const WORDS_A_DAY = 60;
/** What a drive leaves alone, and the mark that a game is open: here it always comes too late. */
const NOT_BROUGHT = /\.tmp$|open\.json/;

type Outcome = { words: number; copies: number; lost: number };

/**
 * Two computers work on one games folder at the same time, while a drive brings each what the other has written: file by file,
 * in any order, and where both have changed a file, only the newer one. In the end both must have every word that anybody
 * wrote, in the game, in its history, or in a copy that the studio kept beside it.
 */
export async function tortureDrive(words: number): Promise<Outcome> {
  const outcome: Outcome = { words: 0, copies: 0, lost: 0 };
  while (outcome.words < words) {
    const root = await mkdtemp(join(tmpdir(), "torture-"));
    const folders = COMPUTERS.map((name) => join(root, name)) as [string, string];
    const written = await workOnOneGame(folders);

    const found = await Promise.all(folders.map((folder) => new Studio(folder).everyWord()));
    const inCopies = await Promise.all(folders.map(wordsInCopies));
    const missing = written.filter((word) => !found.every((text) => text.includes(word)));
    const lost = missing.filter((word) => !found.every((text, i) => `${text}${inCopies[i]}`.includes(word)));
    for (const word of lost) console.log(`${word} is gone`);
    outcome.words += written.length;
    outcome.copies += missing.length - lost.length;
    outcome.lost += lost.length;
    await rm(root, { recursive: true, force: true });
  }
  return outcome;
}

/** Gives what was written. */
async function workOnOneGame(folders: [string, string]): Promise<string[]> {
  const written: string[] = [];
  await mkdir(folders[1]);
  await new ProjectStore(() => folders[0]).create();
  const drive = new Drive(...folders);
  await drive.bringAll();
  for (let day = 0; day < DAYS; day++) {
    const studios = folders.map((folder) => new Studio(folder));
    let atWork = studios.length;
    const work = studios.map(async (studio, i) => {
      for (let n = 0; n < WORDS_A_DAY; n++) {
        const word = `${COMPUTERS[i]}${written.length}${KINDS[n % KINDS.length]}`;
        written.push(word);
        await studio.write(word);
      }
      atWork--;
    });
    while (atWork > 0) await drive.bringSome();
    await Promise.all(work);
    for (const studio of studios) {
      await studio.close();
      await drive.bringAll();
    }
  }
  return written;
}

/** A studio with the only game of a games folder open. */
class Studio {
  readonly #sessions: OpenSessions;
  readonly #opened: Promise<ProjectSession>;

  constructor(folder: string) {
    const store = new ProjectStore(() => folder);
    this.#sessions = new OpenSessions(store, { onChange() {} });
    this.#opened = store.list().then(([game]) => this.#sessions.session(game?.id));
  }

  /** Somewhere in the game. */
  async write(word: string): Promise<void> {
    const session = await this.#opened;
    const isSaid = word.endsWith("said");
    if (isSaid) {
      const conversation = await conversationIn(session.threads, "main");
      await conversation.begin([{ id: `m_${word}`, role: "user", parts: [{ type: "text", text: word }] }]);
      conversation.push({ type: "start", messageId: `r_${word}`, messageMetadata: {} as never });
      conversation.push({ type: "text-start", id: "t" });
      conversation.push({ type: "text-delta", id: "t", delta: `You said ${word}.` });
      return conversation.end();
    }
    const { board } = session.design;
    const known = board[Math.floor(Math.random() * board.length)];
    const result = await session.edit((live) => {
      const node = word.endsWith("changed") && live.board.find(({ id }) => id === known?.id);
      if (!node) return { type: "node.add", node: { name: word } };
      return { type: "node.update", id: node.id, patch: { description: `${node.description} ${word}` } };
    });
    if (!result.ok || session.notSaved) throw new Error(`${word}: ${result.ok ? session.notSaved : result.error}`);
  }

  /** Of the design, of every step that can be taken back, and of the chat. */
  async everyWord(): Promise<string> {
    const session = await this.#opened;
    const steps = session.changes.list(10_000).filter(({ lost }) => !lost);
    const values = steps.flatMap(({ id, items }) => items.map(({ key }) => session.changes.detail(id, key)));
    const { messages } = await conversationIn(session.threads, "main");
    const text = JSON.stringify([session.design, await Promise.all(values), messages]);
    await this.close();
    return text;
  }

  async close(): Promise<void> {
    await this.#opened;
    await this.#sessions.closeAll();
  }
}

/** The copies that the studio has kept of what it couldn't join. */
async function wordsInCopies(folder: string): Promise<string> {
  const names = (await readdir(folder, { recursive: true })).filter((name) => name.includes("from-outside"));
  return (await Promise.all(names.map((name) => readFile(join(folder, name), "utf8")))).join();
}

class Drive {
  readonly #sides: [string, string];
  /** The hash of each file when both sides had the same. */
  readonly #same = new Map<string, string>();

  constructor(one: string, other: string) {
    this.#sides = [one, other];
  }

  /** Brings some of the files, in any order. */
  async bringSome(part = Math.random()): Promise<void> {
    const names = (await this.#names()).filter(() => Math.random() < part);
    for (const name of names.sort(() => Math.random() - 0.5)) await this.#bringFile(name);
  }

  /** Goes on until both sides have the same. */
  async bringAll(): Promise<void> {
    for (let isSame = false; !isSame; ) {
      isSame = true;
      for (const name of await this.#names()) isSame = (await this.#bringFile(name)) && isSame;
    }
  }

  async #names(): Promise<string[]> {
    return [...new Set((await Promise.all(this.#sides.map(filesIn))).flat())];
  }

  /** Gives whether there was nothing to do. */
  async #bringFile(name: string): Promise<boolean> {
    const paths = this.#sides.map((side) => join(side, name)) as [string, string];
    const [one, other] = (await Promise.all(paths.map(fileAt))) as [File | null, File | null];
    if (one?.hash === other?.hash) {
      this.#same.set(name, one?.hash ?? "");
      return true;
    }
    const last = this.#same.get(name) ?? "";
    const isFirst =
      (other?.hash ?? "") === last || ((one?.hash ?? "") !== last && (one?.time ?? 0) > (other?.time ?? 0));
    const [from, to, target] = isFirst ? [one, other, paths[1]] : [other, one, paths[0]];
    const incoming = `${target}.drive.tmp`;
    if (from) {
      await mkdir(dirname(target), { recursive: true });
      await writeFile(incoming, from.bytes);
      await utimes(incoming, from.time / 1000, from.time / 1000);
    }
    if ((await fileAt(target))?.hash !== to?.hash) return false; // it is being changed: the next time
    if (from) await rename(incoming, target);
    else await rm(target, { force: true });
    this.#same.set(name, from?.hash ?? "");
    return false;
  }
}

type File = { bytes: Buffer; hash: string; time: number };

async function fileAt(path: string): Promise<File | null> {
  try {
    const { mtimeMs } = await stat(path);
    const bytes = await readFile(path);
    return { bytes, hash: createHash("sha256").update(bytes).digest("hex").slice(0, 12), time: mtimeMs };
  } catch {
    return null; // it was removed
  }
}

async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []); // one has just gone
  return entries
    .filter((entry) => entry.isFile() && !NOT_BROUGHT.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));
}
