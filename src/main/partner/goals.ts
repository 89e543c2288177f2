/** What the user asked a chat for, and how far its agent has come: a reply goes on until that is made and checked. */
import type { AgentId } from "../../shared/chats.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { isRecord, recordOf } from "../../shared/record.ts";
import { answeredIn } from "../../shared/reply.ts";
import type { Effect, ToolOutput } from "../../shared/tools/tool.ts";
import { BREAKS, BROKEN } from "../playtest/finding.ts";

/** One call of a tool, as it counts toward the goal. */
export type CallNote = { name: string; effect: Effect; output: ToolOutput };

const CODE_TOOLS: ReadonlySet<string> = new Set(["write_file", "edit_file", "delete_file", "configure_project"]);
const PLAY_TOOLS: ReadonlySet<string> = new Set(["run_game", "play_do"]);
const CHANGES: ReadonlySet<Effect> = new Set<Effect>(["write", "destructive", "costs"]);

/** Nothing that the chat did before its reply counts. Times are in milliseconds since the epoch. */
export class Goal {
  /** The author of what the agent changes during this reply, so that it can be undone by itself. */
  readonly origin: EditOrigin;
  /** The game that the agent went on to; the window follows once the reply has ended. */
  game: string | undefined;
  /** How many calls changed something. */
  changes = 0;
  codeAt: number | undefined;
  playedAt = 0;
  /** The severity of the worst problem that the last run of the game found. */
  worst = 0;
  /** When pictures were last made, also after the call for them was answered. */
  artAt: number | undefined;
  lookedAt = 0;
  sawGameAt = 0;
  /** The game wiki's folders that tell of games like the one that is asked for. */
  follows: readonly string[] = [];
  /** What the agent was handed of the wiki, as "path#section". */
  readonly wikiSeen = new Set<string>();
  /** The agent declared it finished, and the studio agreed. */
  isDone = false;

  /** `title`: what the history calls the agent's changes until it names them itself. */
  constructor({ agent, threadId, title }: { agent: AgentId; threadId: string; title?: string }, since = Date.now()) {
    this.origin = { author: { kind: "agent", agent, threadId }, turn: since, ...(title && { title }) };
  }

  note({ name, effect, output }: CallNote, now = Date.now()): void {
    if (!output.ok) return;
    const { images = [] } = output;
    const wroteCode = CODE_TOOLS.has(name);
    const plays = PLAY_TOOLS.has(name);
    if (wroteCode || CHANGES.has(effect) || (name === "ask_user" && answeredIn(output) !== undefined)) this.changes++;
    if (wroteCode) this.codeAt = now;
    if (plays) this.playedAt = now;
    if (name === "run_game") this.worst = worstFinding(output.data);
    if (images.length === 0) return;
    this.lookedAt = now;
    if (plays) this.sawGameAt = now;
  }
}

/** How bad the worst problem of a playtest's report is; 0 when it found none. */
function worstFinding(data: unknown): number {
  const { findings } = recordOf(data);
  const problems = (Array.isArray(findings) ? findings : []).filter((one) => isRecord(one) && one.kind === "problem");
  return Math.max(0, ...problems.map(({ severity }) => (typeof severity === "number" ? severity : 2)));
}

/** What is missing before the request may end, as sentences for the agent. `signature`: the document has such a section. */
export function notDone(goal: Goal, { signature, inGame }: { signature: boolean; inGame: boolean }): string[] {
  const { codeAt, artAt, playedAt, worst, lookedAt, sawGameAt } = goal;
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
    missing.push(BROKEN);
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
