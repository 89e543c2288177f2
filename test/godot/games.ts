/*
 * Makes throwaway games for the tests that need a real project on disk. One temporary folder holds
 * the engine and all games, and one pool of picture workers serves them. A test file opens this
 * once, then asks for a prepared workspace around a script or for an open session around a design,
 * and closes it at the end.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { writeJson } from "../../src/main/games/files.ts";
import { Builds } from "../../src/main/godot/builds/builds.ts";
import { findGodot, type GodotInstall } from "../../src/main/godot/engine/godot-install.ts";
import { prepareProject } from "../../src/main/godot/project/prepare.ts";
import { GameWorkspace } from "../../src/main/godot/workspace.ts";
import { PicturePool } from "../../src/main/imaging/pool.ts";
import { ProjectSession } from "../../src/main/session/project-session.ts";
import type { Design } from "../../src/shared/design/design.ts";
import { emptyDesign } from "../../src/shared/design/load.ts";
import { installGodot } from "../engine/install.ts";
import { scene } from "../engine/project.ts";

export type Files = Record<string, string | Uint8Array>;

/** Games in folders of their own, with the engine's stand-in. */
export class Games {
  readonly folder: string;
  readonly godot: GodotInstall;
  /**
   * Without STUDIO_BUILD the path is relative to the working directory.
   */
  readonly #pictures = new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") });

  /**
   * Private because the folder and the engine need awaiting first, which open does.
   */
  private constructor(folder: string, godot: GodotInstall) {
    this.folder = folder;
    this.godot = godot;
  }

  static async open(): Promise<Games> {
    const folder = await mkdtemp(join(tmpdir(), "games-"));
    // The engine must be in place before findGodot searches the folder, and the cast relies on
    // that.
    await installGodot(join(folder, "engine"));
    return new Games(folder, (await findGodot(join(folder, "engine"))) as GodotInstall);
  }

  /** A game whose main scene has this script, as the studio prepares it. */
  async make(main: string, files: Files = {}, design: Design = emptyDesign()): Promise<GameWorkspace> {
    const dir = await mkdtemp(join(this.folder, "game-"));
    // The caller's files are spread last, so they can replace even the main scene or script.
    const all = { "scenes/main.tscn": scene("game/main.gd"), "game/main.gd": main, ...files };
    // The .gdignore keeps the engine from importing what lies in .plumora. Writing it also creates
    // that folder, which callers may count on.
    for (const [path, content] of Object.entries({ ".plumora/.gdignore": "", ...all })) {
      await mkdir(dirname(join(dir, path)), { recursive: true });
      await writeFile(join(dir, path), content);
    }
    const workspace = new GameWorkspace(dir, this.godot, "resources/game", { design: () => design });
    await prepareProject(workspace, design, { pictures: this.#pictures });
    return workspace;
  }

  /** A design as the studio has it open, with what builds and plays it. */
  async openGame(design: Design) {
    const dir = await mkdtemp(join(this.folder, "game-"));
    await mkdir(join(dir, ".plumora"));
    // The session is given just the folder, so the design has to be on disk before it opens.
    await writeJson(join(dir, ".plumora", "design.json"), design);
    const { godot } = this;
    const deps = { godot: async () => godot, runtimeDir: "resources/game", version: "1.0.0", pictures: this.#pictures };
    const builds = new Builds(deps);
    const session = await ProjectSession.open("fox", dir, { onChange() {}, accompany: builds.accompany });
    return { dir, session, ...builds.of(session) };
  }

  async close(): Promise<void> {
    // The pool's workers end before their games' folder goes. The retries help where a process
    // that has just ended still holds a file.
    await this.#pictures.close();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
