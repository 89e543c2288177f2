/*
 * Gives each open session one set of build parts, made when first asked for and shared from then
 * on. The window's content state and the closing of a game both reach the parts through `of`, so
 * they act on the same objects.
 */
import { type Companion, type ProjectSession, registerStateSlice } from "../../session/project-session.ts";
import { stopSpares } from "../runs/spares.ts";
import { GameContent } from "./content.ts";
import { LivePlay } from "./live-play.ts";
import { type BuildDeps, OpenProject } from "./open-project.ts";
import { OutsideBuild } from "./outside-build.ts";
import { SeenFiles } from "./seen-files.ts";

/** What makes a game out of an open design, and plays it. */
export type GameBuild = {
  project: OpenProject;
  content: GameContent;
  build: OutsideBuild;
  live: LivePlay;
  seen: SeenFiles;
};

/** The builds of all open games. */
export class Builds {
  readonly #deps: BuildDeps;
  readonly #games = new WeakMap<ProjectSession, GameBuild>();

  constructor(deps: BuildDeps) {
    this.#deps = deps;
    // `follow` starts a look at the folder without waiting for it. The slice holds what is known
    // now, and the session tells of news later.
    registerStateSlice("content", (session) => {
      const { content } = this.of(session);
      content.follow();
      return content.slice;
    });
  }

  of(session: ProjectSession): GameBuild {
    const known = this.#games.get(session);
    if (known) return known;
    // The order matters: each part takes those made before it. Nothing is awaited before the set
    // is stored, so one session can't get two.
    const project = new OpenProject(session, this.#deps);
    const content = new GameContent(project);
    const build = new OutsideBuild(project, content);
    const game = { project, content, build, live: new LivePlay(project, build), seen: new SeenFiles(session) };
    this.#games.set(session, game);
    return game;
  }

  /** Ends all that goes on in a game's folder before the game is closed. */
  accompany = (session: ProjectSession): Companion => ({
    changed() {},
    leave: async () => {
      const { project, build, live } = this.of(session);
      // Builds and spares are told to stop before the project closes.
      build.stopBuild();
      stopSpares(session.dir);
      await Promise.all([live.stopLive("closed"), project.close()]);
    },
  });
}
