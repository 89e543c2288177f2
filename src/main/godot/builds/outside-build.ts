import { basename } from "node:path";
import { type BuildLogEntry, gameFile } from "../../../shared/games.ts";
import { counted } from "../../../shared/words.ts";
import { type Agent, agentKey, type RunRef } from "../../chats/agent-runs.ts";
import { inPlainWords } from "../../games/files.ts";
import { BREAKS } from "../../playtest/finding.ts";
import { hasGameCode } from "../project/files.ts";
import type { Shot } from "../runs/play.ts";
import type { GameWorkspace } from "../workspace.ts";
import { clearShots, completeBuild, keepShots } from "./complete.ts";
import type { GameContent } from "./content.ts";
import type { OpenProject } from "./open-project.ts";
import { type PlayRequest, type PlayResult, playGame } from "./play-game.ts";

const IDLE_MS = 20 * 60_000;
/** Few apps say when they are done: who hasn't called for so long keeps nobody else's build from its end. */
const SILENT_MS = 5 * 60_000;

const NOT_PLAYED =
  "You changed the game and haven't played it since. Call run_game with screenshots so it exercises what you changed, read the playtest report and the pictures, fix what they show, and then finish with `checked` saying what you saw.";

/** A build under way: an AI app writes the game's code and plays it, and the window follows. */
type Build = {
  /** The app, as the user knows it. */
  who: string;
  started: number;
  workspace?: GameWorkspace;
  /** How many pictures were kept so far. */
  shots: number;
  idle?: NodeJS.Timeout;
  wroteAt?: number;
  playedAt?: number;
  /** What was played last breaks. */
  isBroken?: boolean;
};

const SOMEBODY: Agent = { name: "An AI app" };

export type Finish = { summary: string; controls?: string; checked?: string; problems?: readonly string[] };

/** The builds of an open game, one at a time. */
export class OutsideBuild {
  readonly #project: OpenProject;
  readonly #content: GameContent;
  #build: Build | null = null;
  #starting: Promise<GameWorkspace> | null = null;
  /** Who has called and isn't done, with the time of the last call: the build goes on until the last of them is. */
  readonly #callers = new Map<string, number>();
  /** Looks whether those whom somebody left the build to have gone without a word. */
  #lookAgain: NodeJS.Timeout | undefined;

  constructor(project: OpenProject, content: GameContent) {
    this.#project = project;
    this.#content = content;
  }

  /** Whether a build is going in which code was written. */
  get buildOpen(): boolean {
    return this.#build?.wroteAt !== undefined;
  }

  /** Whether the build is the agent's to finish: it works there, or whoever wrote the code has gone. */
  isLeftTo(agent: Agent): boolean {
    return this.#callers.has(agentKey(agent)) || (this.buildOpen && this.#project.session.build.state !== "building");
  }

  /** The build's workspace. The first tool that asks begins a build; those that come meanwhile wait for the same one. */
  ensureExternalWorkspace(agent = SOMEBODY, request?: string): Promise<GameWorkspace> {
    this.#callers.set(agentKey(agent), Date.now());
    clearTimeout(this.#lookAgain); // whoever works on has the build for themselves, and its twenty minutes
    const ready = this.#build?.workspace;
    if (ready && !this.#content.updating) {
      const isResting = this.#project.session.build.state !== "building";
      if (isResting) this.#project.tell({ state: "building", summary: undefined, controls: undefined });
      return Promise.resolve(ready);
    }
    this.#starting ??= this.#start(agent.name, request).finally(() => {
      this.#starting = null;
    });
    return this.#starting;
  }

  async #start(who: string, request?: string): Promise<GameWorkspace> {
    if (this.#content.updating) {
      throw new Error(
        "Plumora Engine is updating the game's content right now (the free update). Try again when it's done, in a few seconds.",
      );
    }
    const { session } = this.#project;
    const build: Build = { who, started: Date.now(), shots: 0 };
    // What an earlier build wrote and never exported is this one's to finish.
    if (session.file.codeChanged) build.wroteAt = build.started;
    this.#drop();
    this.#build = build;
    this.#project.tell({ state: "building", log: [], request, summary: undefined, controls: undefined });
    try {
      this.logExternal({
        kind: "info",
        text: `${who} is building the game (connected through MCP). Preparing the project`,
      });
      await clearShots(session.dir);
      const { workspace, code, assets } = await this.#project.prepare();
      if (this.#build !== build) throw new Error("The build stopped before it was ready. Try again.");
      build.workspace = workspace;
      const what =
        code.length > 0
          ? `updating the game (${code.length} files)`
          : `building from the design with ${assets.length} art assets`;
      this.logExternal({ kind: "info", text: `${who} is ${what}` });
      return workspace;
    } catch (error) {
      if (this.#build === build) {
        this.logExternal({ kind: "error", text: inPlainWords(error) });
        this.#end("failed");
      }
      throw error;
    }
  }

  /** Adds to the log of the build that is going. Twenty minutes without a word end it. */
  logExternal(entry: Omit<BuildLogEntry, "t">): void {
    const build = this.#build;
    if (!build) return;
    const t = Math.round((Date.now() - build.started) / 100) / 10;
    this.#project.tell({ log: [...this.#project.session.build.log, { t, ...entry }] });
    clearTimeout(build.idle);
    build.idle = setTimeout(() => {
      if (this.#build !== build) return;
      this.logExternal({ kind: "info", text: `No word from ${build.who} for 20 minutes, so the build stopped.` });
      this.#end("stopped");
    }, IDLE_MS).unref();
  }

  /** The game's code was changed: it has to be played before the build is finished. */
  async markCodeWritten(): Promise<void> {
    if (this.#build) this.#build.wroteAt = Date.now();
    const { session } = this.#project;
    const hasCode = await hasGameCode(session.dir);
    if (hasCode !== session.build.hasCode) this.#project.tell({ hasCode });
    if (!session.file.codeChanged) await session.saveFile({ codeChanged: true });
  }

  /** Plays the game by script and keeps the pictures for the window. */
  async runExternal(request: PlayRequest, agent?: Agent, wanted?: AbortSignal): Promise<PlayResult> {
    await this.ensureExternalWorkspace(agent);
    const workspace = await this.#project.ready(wanted);
    const { session, deps } = this.#project;
    const began = Date.now(); // code that is written meanwhile isn't in it
    const result = await playGame(workspace, request, session.design, deps.pictures);
    const build = this.#build;
    if (build) {
      build.playedAt = began;
      build.isBroken = result.findings.some(({ kind, severity }) => kind === "problem" && severity === BREAKS);
    }
    this.#project.tell({ playtest: result.report });
    let time = Date.now();
    const next = () => (build ? ++build.shots : time++);
    const screenshots = await keepShots(session.dir, result.screenshots, next);
    this.#logPlayed(request, result, screenshots);
    return { ...result, screenshots };
  }

  #logPlayed({ seconds }: PlayRequest, { errors, scenario, seed }: PlayResult, screenshots: readonly Shot[]): void {
    const { expects = [], timeouts = [] } = scenario ?? {};
    const failed = expects.filter(({ ok }) => ok !== true);
    const checks = scenario ? `, ${expects.length - failed.length}/${expects.length} checks passed` : "";
    const late = timeouts.length > 0 ? `, ${timeouts.length} timed out` : "";
    const wrong = errors.length === 0 ? "no errors" : counted(errors.length, "error");
    this.logExternal({
      kind: "action",
      text: `Played ${seconds}s (seed ${seed}): ${wrong}${checks}${late}`,
      ok: errors.length === 0 && (scenario?.ok ?? true),
      detail: [...errors.slice(0, 6), ...failed.slice(0, 4).map(({ label }) => `failed: ${label}`)],
      shots: screenshots.map(({ path }) => gameFile(this.#project.session.id, `shots/${basename(path)}`)),
    });
  }

  /**
   * Ends the work that the user asked for. What was written, by whomever, or has changed in the design is checked, exported
   * and committed, and so is a game whose web build is gone; a build in which nothing was is dropped.
   */
  async finishExternalBuild(
    { summary, controls, checked = "", problems = [] }: Finish,
    agent = SOMEBODY,
  ): Promise<Finished> {
    const { session } = this.#project;
    await this.#content.look();
    const isMissing = session.build.hasCode && !session.build.hasWebBuild;
    const isBehind =
      session.file.codeChanged === true || (this.#build !== null && (isMissing || this.#content.changed));
    if (!isBehind) {
      this.#leave(agent, "idle");
      return { ok: true };
    }
    await this.ensureExternalWorkspace(agent);
    const { wroteAt, playedAt = 0, isBroken } = this.#build ?? {};
    if (wroteAt !== undefined && playedAt < wroteAt) return { ok: false, errors: [NOT_PLAYED] };
    const { request } = session.build;
    this.#project.tell({ checked: checked || undefined, problems: problems.length > 0 ? [...problems] : undefined });
    const last = session.file.build?.controls ?? ""; // left out, they are as they were
    const outcome = {
      summary,
      controls: controls ?? last,
      ...(request !== undefined && { request }),
      // A chat's agent answers for what it played itself, and may finish what another left.
      isBroken: isBroken === true && wroteAt !== undefined && !agent.run,
    };
    const done = await completeBuild(this.#project, this.#content, (entry) => this.logExternal(entry), outcome);
    if (!done.ok) return done;
    if (this.#build?.wroteAt === wroteAt) {
      delete this.#build?.wroteAt;
      await session.saveFile({ touch: false, codeChanged: undefined });
    }
    if (checked) this.logExternal({ kind: "note", text: `Playtested: ${checked}` });
    for (const problem of problems) this.logExternal({ kind: "note", text: `Noticed: ${problem}` });
    this.logExternal({ kind: "info", text: "Done" });
    this.#leave(agent, "ok");
    return done;
  }

  /** An agent is done. What others are at goes on. */
  #leave(agent: Agent, state: "idle" | "ok"): void {
    this.#callers.delete(agentKey(agent));
    this.#onceSilent(() => this.#end(state));
  }

  /** Does it as soon as nobody works on the game: at once, or when those who have called last don't call again. */
  #onceSilent(over: () => void): void {
    clearTimeout(this.#lookAgain);
    if (this.#isWanted()) this.#lookAgain = setTimeout(() => this.#onceSilent(over), SILENT_MS).unref();
    else over();
  }

  #isWanted(): boolean {
    const isPreparing = this.#starting !== null; // which can take minutes, and whoever called waits for it
    return [...this.#callers.values()].some((calledAt) => isPreparing || Date.now() - calledAt < SILENT_MS);
  }

  /**
   * A chat's agent has ended. When nobody else works on the game, the user isn't told that somebody does: a build that only
   * looked at it is over; what was written is the next request's to finish, and needn't be played again for that.
   */
  rest(run: RunRef): void {
    this.#callers.delete(agentKey({ run }));
    this.#onceSilent(() => {
      if (this.buildOpen) this.#tellOver("stopped");
      else this.#end("idle");
    });
  }

  stopBuild(): void {
    if (!this.#build) return;
    this.logExternal({
      kind: "info",
      text: `Stopped. ${this.#build.who} carries on the next time it writes or plays the game.`,
    });
    this.#end("stopped");
  }

  #end(state: "idle" | "ok" | "failed" | "stopped"): void {
    this.#callers.clear();
    if (!this.#build) return;
    this.#drop();
    this.#tellOver(state);
  }

  /** What is played is the last build that was finished. */
  #tellOver(state: "idle" | "ok" | "failed" | "stopped"): void {
    const { summary, controls } = this.#project.session.file.build ?? {};
    this.#project.tell({ state, summary: summary || undefined, controls: controls || undefined });
  }

  #drop(): void {
    clearTimeout(this.#lookAgain);
    clearTimeout(this.#build?.idle);
    this.#build = null;
  }
}

type Finished = { ok: true } | { ok: false; errors: string[] };
