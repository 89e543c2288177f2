import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import { z } from "zod";
import { makeDataFolder, readJson, removeData, writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import type { LiveEnd, LiveGame, LiveInput, LiveMove, LiveStep, StepOptions } from "../runs/live-game.ts";
import { buildRunArgs, runSeed } from "../runs/scenario.ts";
import type { OpenProject } from "./open-project.ts";
import type { OutsideBuild } from "./outside-build.ts";

/** What is kept of a play, so that a later one can come back to where it got to. */
const SavedPlay = z.object({
  id: z.string(),
  startedAt: z.string(),
  seed: z.int(),
  start: z.string().optional(),
  state: z.record(z.string(), z.unknown()).optional(),
  moves: z.array(z.custom<LiveMove>((move) => typeof move === "object" && move !== null && "frames" in move)),
});
type SavedPlay = z.infer<typeof SavedPlay>;

const IDLE_MS = 10 * 60_000;
const KEPT = 8;
const SETTLE_FRAMES = 240;

export type LiveStart = {
  start?: string;
  seed?: number;
  state?: Record<string, unknown>;
  /** "last" or the id of an earlier play, whose moves are played again first: so many of them, or all. */
  from?: string;
  moves?: number;
};

export type LiveStarted = { id: string; step: LiveStep; game: LiveGame; replayed?: number; differs?: number };

export type LiveStopped = Pick<LiveEnd, "errors" | "crashed"> & { id: string; moves: number; seconds: number };

type Playing = { saved: SavedPlay; game: LiveGame; idle: NodeJS.Timeout };

/** How an AI app plays an open game in a player's place: one play at a time, which stands still between its moves. */
export class LivePlay {
  readonly #project: OpenProject;
  readonly #build: OutsideBuild;
  #playing: Playing | null = null;
  /** A start under way: its engine may be running before anyone can play. */
  #starting: AbortController | null = null;

  constructor(project: OpenProject, build: OutsideBuild) {
    this.#project = project;
    this.#build = build;
  }

  async startLive(options: LiveStart, who = "An AI app", wanted?: AbortSignal): Promise<LiveStarted> {
    const { session } = this.#project;
    if (!session.build.hasCode) {
      throw new Error("The game hasn't been built yet: write its code first (the file tools), then play it.");
    }
    const stopped = this.stopLive("restart");
    const starting = new AbortController();
    this.#starting = starting; // before anything else happens, so that whoever comes next can end it
    try {
      await stopped;
      const signal = wanted ? AbortSignal.any([starting.signal, wanted]) : starting.signal;
      return await this.#start(options, who, signal);
    } finally {
      if (this.#starting === starting) this.#starting = null;
    }
  }

  async #start(options: LiveStart, who: string, signal: AbortSignal): Promise<LiveStarted> {
    signal.throwIfAborted(); // the game may be gone: nothing may bring its folder back
    const earlier = options.from === undefined ? null : await this.#earlier(options.from);
    const moves = earlier?.moves.slice(0, options.moves) ?? [];
    const { seed, start, state } = earlier ?? { ...options, start: options.start?.trim() };
    const startedAt = new Date().toISOString();
    const saved: SavedPlay = {
      id: `${startedAt.replace(/\D/g, "").slice(0, 14)}-${randomUUID().slice(0, 4)}`,
      startedAt,
      seed: runSeed(seed === undefined ? {} : { seed }),
      ...(start && { start }),
      ...(state && Object.keys(state).length > 0 && { state }),
      moves: [],
    };
    const shotDir = this.#folder(saved.id);
    await makeDataFolder(shotDir);
    await this.#removeOld(saved.id);

    const workspace = await this.#project.ready();
    const game = await workspace.live({ shotDir, extraArgs: buildRunArgs(saved), signal });
    this.#playing = { saved, game, idle: this.#idleTimer() };
    const { differs, ...step } =
      moves.length > 0
        ? await game.fastForward(moves)
        : { differs: undefined, ...(await game.step(undefined, { settle: SETTLE_FRAMES })) };
    await this.#save();
    const where = saved.start ? ` at ${saved.start}` : "";
    const back = earlier && moves.length > 0 ? `, back where session ${earlier.id} was (${moves.length} moves)` : "";
    this.#build.logExternal({ kind: "action", text: `${who} started playing the game${where}${back}`, ok: true });
    const { opening } = game;
    return {
      id: saved.id,
      step: {
        ...step,
        errors: [...opening.errors, ...step.errors],
        events: [...opening.events, ...step.events],
        flow: [...opening.flow, ...step.flow],
      },
      game,
      ...(moves.length > 0 && { replayed: moves.length }),
      ...(differs !== undefined && { differs }),
    };
  }

  /** The screen as it is. No time passes. */
  async lookLive(): Promise<LiveStep> {
    return this.#current().game.look();
  }

  async moveLive(input: LiveInput | undefined, options: StepOptions): Promise<LiveStep> {
    const step = await this.#current().game.step(input, options);
    await this.#save();
    return step;
  }

  /** Ends the play, or the start of one. Null when there is none. */
  async stopLive(reason: "asked" | "restart" | "idle" | "closed" = "asked"): Promise<LiveStopped | null> {
    this.#starting?.abort(new Error("Another play was started, or this one was stopped, before the game was ready."));
    const playing = this.#playing;
    if (!playing) return null;
    const { game, saved, idle } = playing;
    clearTimeout(idle);
    this.#playing = null;
    const { errors, crashed } = reason === "closed" ? { errors: [], crashed: false } : await game.stop();
    await game.kill();
    await this.#save(playing).catch(() => {}); // with a move that was still being made; the play is over all the same
    if (reason === "idle")
      this.#build.logExternal({ kind: "info", text: "Stopped playing the game: no move for 10 minutes." });
    return { id: saved.id, moves: game.moves.length, seconds: game.t, errors, crashed };
  }

  /** The running play, whose ten minutes begin again. */
  #current(): Playing {
    const playing = this.#playing;
    if (!playing) throw new Error("Nothing is being played: start with play_start.");
    clearTimeout(playing.idle);
    if (!playing.game.running) {
      this.#playing = null;
      throw new Error(
        'The game isn\'t running any more (it closed or crashed): start again with play_start (from: "last" comes back to where it was).',
      );
    }
    playing.idle = this.#idleTimer();
    return playing;
  }

  #idleTimer(): NodeJS.Timeout {
    return setTimeout(() => void this.stopLive("idle"), IDLE_MS).unref();
  }

  async #save(playing = this.#playing): Promise<void> {
    if (!playing) return;
    const { saved, game } = playing;
    const text = JSON.stringify({ ...saved, moves: game.moves }, null, 1);
    await writeText(`${this.#folder(saved.id)}/session.json`, `${text}\n`);
  }

  #folder(id: string): string {
    return dataPath(this.#project.session.dir, "play", id);
  }

  async #earlier(from: string): Promise<SavedPlay> {
    const plays = await this.#plays();
    if (from === "last") {
      const last = plays.sort((a, b) => (a.startedAt < b.startedAt ? 1 : -1))[0];
      if (!last) throw new Error("There's no earlier session to come back to.");
      return last;
    }
    const play = plays.find(({ id }) => id === from);
    if (!play) throw new Error(`There's no session "${from}".`);
    return play;
  }

  async #plays(): Promise<SavedPlay[]> {
    const names = await readdir(this.#folder("")).catch(() => []);
    const files = await Promise.all(
      names.map((name) => readJson(`${this.#folder(name)}/session.json`).catch(() => null)),
    );
    return files.flatMap((file) => SavedPlay.safeParse(file).data ?? []);
  }

  /** Keeps the newest plays; their ids begin with their time. */
  async #removeOld(current: string): Promise<void> {
    const names = (await readdir(this.#folder(""))).filter((name) => name !== current).sort();
    const old = names.slice(0, Math.max(0, names.length - (KEPT - 1)));
    await Promise.all(old.map((name) => removeData(this.#folder(name))));
  }
}
