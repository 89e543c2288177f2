/** What the user asked a chat for, and how far its agent has come: a reply goes on until that is made and checked. */
import type { AgentId } from "../../shared/chats.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { isRecord, recordOf } from "../../shared/record.ts";
import type { Effect, ToolOutput } from "../../shared/tools/tool.ts";
import type { RunRef } from "../chats/agent-runs.ts";
import { keyOf } from "./questions.ts";

/** Times are in milliseconds since the epoch. */
export type GoalState = {
  /** When the user asked. */
  since: number;
  agent: AgentId;
  /** What the history calls the agent's changes until it names them itself. */
  title?: string;
  /** The game that the agent went on to; the window follows once the reply has ended. */
  game?: string;
  codeAt?: number;
  /** How many calls changed something. */
  changes: number;
  artAt?: number;
  playedAt?: number;
  /** The severity of the worst problem that the last run of the game found. */
  worst: number;
  lookedAt?: number;
  sawGameAt?: number;
  /** The game wiki's folders that tell of games like the one that is asked for. */
  follows: readonly string[];
  /** What the agent was handed of the wiki, as "path#section". */
  wikiSeen: ReadonlySet<string>;
  /** When the agent declared it finished, and the studio agreed. */
  doneAt?: number;
};

/** One call of a tool, as it counts toward the goal. */
export type CallNote = { name: string; effect: Effect; output: ToolOutput };

/** Begins the result of `ask_user` when the user has answered. */
export const ANSWERED_PREFIX = "The user answered:";

const CODE_TOOLS: ReadonlySet<string> = new Set(["write_file", "edit_file", "delete_file", "configure_project"]);
const PLAY_TOOLS: ReadonlySet<string> = new Set(["run_game", "play_do"]);
const CHANGES: ReadonlySet<Effect> = new Set<Effect>(["write", "destructive", "costs"]);
/** Such a problem breaks the game. */
const BREAKS = 3;

/** The goals of all chats whose replies are under way. */
export class Goals {
  readonly #states = new Map<string, GoalState>();

  /** Nothing that the chat did before counts. */
  begin(chat: RunRef, by: { agent: AgentId; title?: string }, now = Date.now()): void {
    this.#states.set(keyOf(chat), { ...by, since: now, changes: 0, worst: 0, follows: [], wikiSeen: new Set() });
  }

  get(chat: RunRef): GoalState | undefined {
    return this.#states.get(keyOf(chat));
  }

  /** The author of what the agent changes during this reply, so that it can be undone by itself. */
  origin(chat: RunRef): EditOrigin | undefined {
    const state = this.get(chat);
    if (!state) return undefined;
    const { agent, since, title } = state;
    return { author: { kind: "agent", agent, threadId: chat.threadId }, turn: since, ...(title && { title }) };
  }

  note(chat: RunRef, call: CallNote, now = Date.now()): void {
    this.#change(chat, (state) => noteCall(state, call, now));
  }

  /** The agent has opened another game. */
  goOn(chat: RunRef, game: string): void {
    this.#change(chat, (state) => ({ ...state, game }));
  }

  follow(chat: RunRef, folders: readonly string[]): void {
    this.#change(chat, (state) => ({ ...state, follows: folders }));
  }

  saw(chat: RunRef, sections: ReadonlySet<string>): void {
    this.#change(chat, (state) => ({ ...state, wikiSeen: new Set([...state.wikiSeen, ...sections]) }));
  }

  finish(chat: RunRef, now = Date.now()): void {
    this.#change(chat, (state) => ({ ...state, doneAt: now }));
  }

  end(chat: RunRef): void {
    this.#states.delete(keyOf(chat));
  }

  #change(chat: RunRef, change: (state: GoalState) => GoalState): void {
    const state = this.get(chat);
    if (state) this.#states.set(keyOf(chat), change(state));
  }
}

function noteCall(state: GoalState, { name, effect, output }: CallNote, now: number): GoalState {
  if (!output.ok) return state;
  const { text = "", images = [] } = output;
  const wroteCode = CODE_TOOLS.has(name);
  const plays = PLAY_TOOLS.has(name);
  const changed = wroteCode || CHANGES.has(effect) || (name === "ask_user" && text.startsWith(ANSWERED_PREFIX));
  const madeArt = effect === "costs" || (name === "wait_for_art" && text.includes("\n"));
  const looked = images.length > 0;
  return {
    ...state,
    ...(wroteCode && { codeAt: now }),
    ...(changed && { changes: state.changes + 1 }),
    ...(madeArt && { artAt: now }),
    ...(plays && { playedAt: now }),
    ...(name === "run_game" && { worst: worstFinding(output.data) }),
    ...(looked && { lookedAt: now }),
    ...(looked && plays && { sawGameAt: now }),
  };
}

/** How bad the worst problem of a playtest's report is; 0 when it found none. */
function worstFinding(data: unknown): number {
  const { findings } = recordOf(data);
  const problems = (Array.isArray(findings) ? findings : []).filter((one) => isRecord(one) && one.kind === "problem");
  return Math.max(0, ...problems.map(({ severity }) => (typeof severity === "number" ? severity : 2)));
}

/** What is missing before the request may end, as sentences for the agent. `signature`: the document has such a section. */
export function notDone(state: GoalState, { signature, inGame }: { signature: boolean; inGame: boolean }): string[] {
  const { codeAt, artAt, playedAt = 0, worst, lookedAt = 0, sawGameAt = 0 } = state;
  const missing: string[] = [];
  if (codeAt && !signature) {
    missing.push(
      'The Game document has no signature: write what the player does in this game that no other game does (write_concept_section "Signature"), and make sure the code you wrote plays it.',
    );
  }
  if (codeAt && playedAt < codeAt) {
    missing.push(
      "You changed the game's code and haven't played it since: run_game with screenshots so it exercises what you changed, then fix what the report and the pictures show.",
    );
  } else if (codeAt && worst >= BREAKS) {
    missing.push("Your last playtest found a problem that breaks the game: fix it and play again.");
  }
  if (artAt && inGame && sawGameAt < artAt) {
    missing.push(
      "You made art and haven't seen it in the game since: run_game with screenshots where it appears, beside the player and the level, and fix what doesn't fit (size, palette, how it reads).",
    );
  } else if (artAt && lookedAt < artAt) {
    missing.push(
      "You made art and haven't looked at it since: look at it (view_object, view_style, or a run's screenshots) and fix what doesn't fit.",
    );
  }
  return missing;
}
