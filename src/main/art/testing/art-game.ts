import { cp, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";
import { type GenerationServer, startGenerationServer } from "../../../../test/generation-server.ts";
import type { Design } from "../../../shared/design/design.ts";
import { resolveModels } from "../../../shared/paid-models.ts";
import { writeJson } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { ProjectStore } from "../../games/project-store.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import { picturesHere } from "../../imaging/testing/pictures-here.ts";
import type { TextModel } from "../../models/planner.ts";
import { modelsFor } from "../../session/charges.ts";
import { OpenSessions } from "../../session/open-sessions.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import { keepArt, keepCover } from "../keep-art.ts";
import { type ArtHost, artHost } from "../road/art-host.ts";
import { playsFilms } from "./films.ts";

/** Waits until a check holds, also on a computer that is busy with much else. */
export function soon(check: () => unknown): Promise<unknown> {
  return vi.waitFor(check);
}

/** A game in a folder of its own, and an account that draws for it. */
export class ArtGame implements AsyncDisposable {
  /** Whether somebody is signed in, and who. */
  signedIn = true;
  payer = "mira";
  /** What the user has picked. */
  models = resolveModels({});
  /** The user's own AI. */
  textModel: TextModel | null = null;
  session!: ProjectSession;
  /** Runs before each piece of picture work, which waits for it. */
  beforePictures: (job: string) => unknown = () => {};
  /** Runs before the account is looked up, which waits for it: a keychain can take its time. */
  beforePaying: () => unknown = () => {};
  readonly server: GenerationServer;
  readonly #roots: string[];
  readonly #studios: OpenSessions[] = [];

  private constructor(server: GenerationServer, root: string) {
    this.server = server;
    this.#roots = [root];
  }

  /** Does something once, before the picture work of that name. */
  onceBefore(work: string, what: () => unknown): void {
    this.beforePictures = async (job) => {
      if (job !== work) return;
      this.beforePictures = () => {};
      await what();
    };
  }

  get dir(): string {
    return join(this.#roots.at(-1) as string, "game");
  }

  static async with(design: object): Promise<ArtGame> {
    const game = new ArtGame(await startGenerationServer(), await mkdtemp(join(tmpdir(), "art-")));
    await mkdir(dataPath(game.dir), { recursive: true });
    await writeJson(dataPath(game.dir, "design.json"), design);
    await game.open();
    return game;
  }

  /** Opens the game as a studio does that knows nothing of an earlier one. */
  async open(): Promise<void> {
    const root = this.#roots.at(-1) as string;
    const pictures = {
      run: async (job: "storedPicture", ...args: [Uint8Array]) => {
        await this.beforePictures(job);
        return picturesHere.run(job, ...args);
      },
    } as PicturePool;
    const sessions = new OpenSessions(new ProjectStore(() => root), {
      onChange: () => {},
      accompany: keepArt,
      accompanyReadOnly: keepCover,
      workshop: {
        pictures,
        clips: playsFilms,
        paying: async () => {
          await this.beforePaying();
          const account = { ...this.server.account, payer: this.payer, pollMs: 5 }; // it doesn't take long here
          return this.signedIn ? { account, models: modelsFor(this) } : null;
        },
        textModel: () => this.textModel,
      },
    });
    this.#studios.push(sessions);
    this.session = await sessions.session("game");
  }

  /** The studio is gone from one moment to the next, and another one opens the game as it is on the disk. */
  async kill(): Promise<void> {
    const root = await mkdtemp(join(tmpdir(), "art-"));
    await cp(this.dir, join(root, "game"), { recursive: true, filter: (path) => !path.endsWith(".tmp") });
    this.#roots.push(root); // the dead one can write to its own folder only
    await this.open();
  }

  get host(): ArtHost {
    return artHost(this.session);
  }

  get design(): Design {
    return this.session.design;
  }

  async close(): Promise<void> {
    await this.#studios.at(-1)?.closeAll();
  }

  /** The names in one of the folders beside the design, in order. */
  async files(folder: string): Promise<string[]> {
    return (await readdir(dataPath(this.dir, folder)).catch(() => [])).sort();
  }

  async [Symbol.asyncDispose]() {
    await Promise.all(this.#studios.map((sessions) => sessions.closeAll()));
    await this.server[Symbol.asyncDispose]();
    await Promise.all(this.#roots.map((root) => rm(root, { recursive: true, force: true })));
  }
}
