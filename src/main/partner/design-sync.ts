import { once } from "node:events";
import { gddMarkdown } from "../../shared/brief/game-document.ts";
import type { ReplyChunk } from "../../shared/chats.ts";
import { ENGINES } from "../../shared/engines.ts";
import type { DesignSyncState } from "../../shared/games.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { fromTheAccount } from "../account/game-sync.ts";
import type { Deps } from "../app/deps.ts";
import { runHeader } from "../chats/agent-runs.ts";
import { ENGINE_AGENTS, findEngine, prepareRun, startRun } from "../engines/agents.ts";
import type { EngineRun } from "../engines/run.ts";
import { inPlainWords } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";
import { forget } from "../session/known-to-agents.ts";
import { type Change, type Companion, type ProjectSession, registerStateSlice } from "../session/project-session.ts";
import { parseSyncReply, syncGuide, syncTask } from "./sync-task.ts";

const SYNC_DELAY_MS = 300_000;

/** Keeps an open game's settings in step with its document: the user writes there, and their AI does the rest unseen. */
export class DesignSync implements Companion {
  state: DesignSyncState | null = null;
  readonly #deps: () => Deps;
  readonly #session: ProjectSession;
  #timer: NodeJS.Timeout | undefined;
  /** From before its agent is there: two would change the same settings. */
  #isRunning = false;
  /** The latest run's agent, and what it answers. */
  #run: EngineRun | undefined;
  #answer: Promise<string> | undefined;
  #stop = new AbortController();
  /** The document was changed during the run. */
  #edited = false;
  /** Another run was asked for during this one. */
  #again = false;
  /** The document as the last run saw it that went well. */
  #synced: string | undefined;
  #isOver = false;

  constructor(session: ProjectSession, deps: () => Deps) {
    this.#session = session;
    this.#deps = deps;
  }

  /** What the user writes counts, here or in the account's copy; what agents write was their own idea. */
  changed(origin: EditOrigin, { before, after }: Change): void {
    const isTheirs = origin.author.kind === "user" || fromTheAccount(origin);
    if (isTheirs && before.concept !== after.concept) this.scheduleDesignSync();
  }

  scheduleDesignSync(): void {
    clearTimeout(this.#timer);
    const problem = this.#problem();
    if (problem !== null) this.#tell({ state: "off", note: problem });
    else if (this.#isRunning) this.#edited = true;
    else this.#tell({ state: "waiting", ...this.#last() });
    if (problem !== null || !this.#isAutomatic()) return;
    this.#timer = setTimeout(() => {
      if (this.#isAutomatic()) void this.runDesignSync();
    }, SYNC_DELAY_MS).unref();
  }

  /** The user has left the document. */
  async leftDesign(): Promise<void> {
    if (this.#isAutomatic() && this.state?.state === "waiting") await this.runDesignSync();
  }

  async runDesignSync(): Promise<void> {
    clearTimeout(this.#timer);
    if (this.#isOver) return;
    if (this.#isRunning) {
      this.#again = true;
      return;
    }
    const problem = this.#problem();
    if (problem !== null) return this.#tell({ state: "off", note: problem });
    const { concept } = this.#session.design;
    const document = gddMarkdown(concept);
    const { at = new Date().toISOString(), questions } = this.#last();
    if (document === this.#synced) {
      const note = (this.state?.state === "done" && this.state.note) || "Nothing to change.";
      return this.#tell({ state: "done", at, note, ...(questions && { questions }) });
    }
    if (concept.every(({ body }) => body.trim() === "")) {
      return this.#tell({ state: "done", at, note: "Nothing written yet." });
    }

    this.#isRunning = true;
    this.#stop = new AbortController();
    this.#edited = false;
    this.#tell({ state: "running", ...this.#last() });
    try {
      this.#answer = this.#ask();
      const reply = parseSyncReply(await this.#answer);
      this.#synced = document;
      this.#tell({ state: this.#edited ? "waiting" : "done", at: new Date().toISOString(), ...reply });
    } catch (error) {
      const off = this.#problem(); // then the user has ended it themselves
      if (off !== null) this.#tell({ state: "off", note: off });
      else this.#tell({ state: "failed", at: new Date().toISOString(), note: inPlainWords(error) });
    }
    this.#isRunning = false;
    if (!this.#again) return;
    this.#again = false;
    void this.runDesignSync();
  }

  /** Gives the last thing that the agent says. Fails with its reason when it doesn't come to that. */
  async #ask(): Promise<string> {
    const { settings, mcp } = this.#deps();
    const { signal } = this.#stop;
    await Promise.race([mcp.settled, once(signal, "abort")]); // it may be about to listen
    if (signal.aborted || mcp.url === undefined) throw new Error("Stopped.");
    const { id, dir, design } = this.#session;
    const { engine } = settings;
    const options = await prepareRun({
      engine,
      exe: findEngine(engine) ?? "",
      plumoraDir: dataPath(dir),
      purpose: "sync",
      guide: syncGuide(design.title, id),
      mcp: { url: mcp.url, token: mcp.agentToken, run: runHeader(id, "sync") },
      ...ENGINE_AGENTS[engine].background,
    });
    await forget(this.#session, { projectId: id, threadId: "sync" });
    if (this.#stop.signal.aborted) throw new Error("Stopped.");
    const run = startRun(options);
    this.#run = run;
    const texts = new Map<string, string>();
    let last = "";
    const hear = (chunk: ReplyChunk) => {
      if (chunk.type === "text-delta") texts.set(chunk.id, (texts.get(chunk.id) ?? "") + chunk.delta);
      if (chunk.type === "text-end") last = texts.get(chunk.id)?.trim() || last;
    };
    const { error } = await run.turn({ text: syncTask(design.title) }, hear, this.#stop.signal);
    run.close();
    if (error !== undefined) throw new Error(error);
    return last;
  }

  /** Why no run is possible, as a sentence for the user. */
  #problem(): string | null {
    const { settings, mcp } = this.#deps();
    const so = "so the game's settings aren't kept in step with this document.";
    if (findEngine(settings.engine) === null) {
      return `${ENGINES[settings.engine].app} isn't installed (Settings, AI), ${so}`;
    }
    return !mcp.isOn ? `The connection for AIs is off (Settings, AI), ${so}` : null;
  }

  #isAutomatic(): boolean {
    return this.#deps().settings.designSync === "auto";
  }

  /** What still holds of the last run while there is no newer one. */
  #last(): Pick<DesignSyncState, "at" | "questions"> {
    const { at, questions } = this.state ?? {};
    return { ...(at && { at }), ...(questions && { questions }) };
  }

  #tell(state: DesignSyncState): void {
    this.state = state;
    this.#session.changedSoon();
  }

  /** Ends a run under way. */
  stop(): void {
    this.#again = false;
    this.#stop.abort();
  }

  async leave(): Promise<void> {
    this.#isOver = true;
    clearTimeout(this.#timer);
    this.stop();
    await this.#answer?.catch(() => {}); // its folder may still be laid out, in a game that is about to be moved or deleted
    await this.#run?.ended;
  }
}

const syncs = new WeakMap<ProjectSession, DesignSync>();

registerStateSlice("designSync", (session) => {
  const state = syncs.get(session)?.state;
  return state ? { designSync: state } : {};
});

/** Has every game that opens kept in step; for the open games' `accompany`. */
export function keepInStep(deps: () => Deps) {
  return (session: ProjectSession): Companion => {
    const sync = new DesignSync(session, deps);
    syncs.set(session, sync);
    return sync;
  };
}

/** None for a game that can only be read. */
export function designSyncOf(session: ProjectSession): DesignSync | undefined {
  return syncs.get(session);
}

/** The agents are about to lose the studio's tools. */
export async function stopDesignSyncs({ sessions }: Pick<Deps, "sessions">): Promise<void> {
  for (const session of await sessions.all()) syncs.get(session)?.stop();
}

/** The setting has become "auto": what waits for the user is now done without them. */
export function designSyncAutomatic(deps: Pick<Deps, "sessions">): Promise<void> {
  return scheduleThose(deps, "waiting");
}

/** The agents have the studio's tools again: what was written meanwhile still has its turn. */
export function designSyncPossible(deps: Pick<Deps, "sessions">): Promise<void> {
  return scheduleThose(deps, "off");
}

async function scheduleThose({ sessions }: Pick<Deps, "sessions">, state: DesignSyncState["state"]): Promise<void> {
  for (const session of await sessions.all()) {
    const sync = syncs.get(session);
    if (sync?.state?.state === state) sync.scheduleDesignSync();
  }
}
