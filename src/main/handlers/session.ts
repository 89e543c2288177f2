/** Beginning and ending a piece of work: the open game, waiting for art, questions to the user, finishing. */
import { setTimeout as wait } from "node:timers/promises";
import { designBrief } from "../../shared/brief/brief.ts";
import { isTitled } from "../../shared/brief/story-gaps.ts";
import { MCP_INSTRUCTIONS } from "../../shared/guide/guide.ts";
import { generatingName } from "../../shared/planning/generating.ts";
import { pricedText } from "../../shared/planning/prices.ts";
import { answeredWith } from "../../shared/reply.ts";
import { toolError, toolOk } from "../../shared/tools/tool.ts";
import { isChat } from "../chats/agent-runs.ts";
import { notDone } from "../partner/goals.ts";
import { reportsFor } from "./call/art-job.ts";
import { noteDesign } from "./call/texts-read.ts";
import { takeUp } from "./call/which-game.ts";
import type { ToolContext, ToolHandlers } from "./handler.ts";

/**
 * Used when the caller names no seconds.
 */
const WAIT_SECONDS = 50;
/**
 * The pause between two looks at what is being made, so a wait can run over its end by about this
 * much.
 */
const LOOK_MS = 1000;
/** What has just ended reports a moment later. */
const REPORT_MS = 300;

const ONE_CARD =
  "Another question of yours took this one's place before the user could answer. Ask again, with all questions in one call.";
const KEEPS_TO_ITS_GAME = "This run works on its own game: it can't open or make another.";

export const SESSION_HANDLERS: Pick<
  ToolHandlers,
  "get_started" | "list_games" | "open_game" | "new_game" | "ask_user" | "wait_for_art" | "finish_request"
> = {
  // A chat was started with the instructions, so it gets a reminder only; any other caller gets
  // them in full, with the next step.
  get_started: (_, { caller: { run } }) =>
    toolOk(
      run && isChat(run)
        ? "You know this already: it's what you were started with. Go on with the user's request."
        : `${pricedText(MCP_INSTRUCTIONS)}\n\nNext: list_games, then open_game or new_game.`,
    ),

  async list_games(_, { deps, openGame }) {
    const games = await deps.store.list();
    if (games.length === 0) return toolOk("No games yet. Make one with new_game.");
    const lines = games.map(({ id, title, updatedAt, hasGame, error, details }) => {
      const open = id === openGame?.id ? " (open)" : "";
      // The first 16 characters of the time reach to the minute; the T between day and hour
      // becomes a space.
      const changed = updatedAt.slice(0, 16).replace("T", " ");
      const why = details?.includes("made by a newer")
        ? "a newer Plumora Engine made it"
        : "its design file is damaged";
      // An error outranks the rest: a game that can't be opened isn't called playable, even if it
      // has been built.
      const state = error ? ` (can't be opened: ${why})` : hasGame ? ", playable" : "";
      return `- ${id}${open}: "${title}", changed ${changed}${state}`;
    });
    return toolOk(["Games (the open one is marked):", ...lines].join("\n"));
  },

  async open_game({ game: id }, { deps, caller, openGame }) {
    if (isBackground(caller)) return toolError(KEEPS_TO_ITS_GAME);
    // Looked up in the list first, so an unknown id or a game with an error is refused before a
    // session is asked for it and before the caller's open game changes.
    const found = (await deps.store.list()).find((listed) => listed.id === id);
    if (!found) return toolError(`No game with id ${id}. list_games shows them.`);
    if (found.error) return toolError(`"${found.title}" can't be opened: ${found.error}`);
    const game = await deps.sessions.refreshed(id);
    takeUp(deps, caller, game);
    // What the AI apps change from now on is a step of its own, in both games.
    openGame?.changes.closeMcpWindows();
    game.changes.closeMcpWindows();
    await noteDesign(game, caller);
    // For a run in the app the window follows after the reply; a caller without a run is told that
    // it shows at once.
    const shown = caller.run ? "Plumora Engine shows it once your reply has ended" : "Plumora Engine shows it now";
    return toolOk(`Opened "${game.design.title}" (${id}); ${shown}.\n\n${designBrief(game.design)}`);
  },

  async new_game({ title = "" }, { deps, caller }) {
    if (isBackground(caller)) return toolError(KEEPS_TO_ITS_GAME);
    const name = title.trim();
    const game = await deps.sessions.session(await deps.store.create());
    // A blank title makes no edit, so the game keeps the one it was created with.
    if (name) await game.edit({ type: "rename", title: name });
    takeUp(deps, caller, game);
    const called = name ? ` "${name}"` : "";
    return toolOk(`Made a new game${called} (${game.id}) and opened it. It's empty: start with the concept.`);
  },

  async ask_user(_, { deps, caller: { run }, signal }) {
    if (!run || !isChat(run)) {
      // There's no reply to hold open for this caller, so it's told to end its turn, and the
      // answers come as a message.
      return toolOk(
        "The user sees your questions in the chat, each with its options, and can answer in their own words too. End your turn now: their answers come as their next message.",
      );
    }
    const reply = deps.replies.of(run);
    // Waits until the user answers, the time runs out or the call is stopped. Without a reply the
    // outcome is undefined, which falls to the error below.
    const outcome = await reply?.questions.ask(signal);
    if (outcome?.answered) return toolOk(answeredWith(outcome.text));
    if (outcome?.why !== "timeout") {
      // If questions are open although neither the call nor the reply was stopped, a newer card
      // has taken this one's place. Otherwise the user stopped it.
      const isReplaced = reply?.questions.areOpen && !signal.aborted && !reply.signal.aborted;
      return toolError(isReplaced ? ONE_CARD : "The user stopped the reply before answering.");
    }
    // Running out of time is no error: the work goes on, and the answer can still come.
    return toolOk(
      "No answer yet: the user hasn't answered for a while. Carry on with what doesn't depend on it; their answer comes as a message when they're back.",
    );
  },

  async wait_for_art({ seconds = WAIT_SECONDS }, { deps, game, caller, signal }) {
    // Ends as soon as nothing is being made, or when the time is up; with 0 seconds it doesn't
    // wait here at all. An abort makes the wait reject, which ends the handler without an answer.
    for (const since = Date.now(); game.generating.size > 0 && Date.now() - since < seconds * 1000; ) {
      await wait(LOOK_MS, undefined, { signal });
    }
    await wait(REPORT_MS, undefined, { signal });
    const askedIn = caller.run?.projectId ?? game.id; // a chat asks where it began, also for a game that it has gone on to
    const pending = deps.approvals.list().filter(({ projectId }) => projectId === askedIn);
    // Several keys can share a name, so the names are made unique.
    const making = [...new Set([...game.generating].map((key) => generatingName(game.design, key)))];
    // splice(0) takes the reports out of their list while reading them, so a later call doesn't
    // tell them again.
    const lines = [
      ...reportsFor({ deps, caller }).splice(0),
      ...pending.map(({ title, lines }) => {
        const asked = [title, ...lines].join(", ");
        return `Waiting for the user to approve (the card in the chat): ${asked}. It's made once they do: don't ask for it again.`;
      }),
    ];
    // If only approvals are pending, neither line is added, since the cards already say what is
    // awaited.
    if (making.length > 0) lines.push(`Still being made: ${making.join(", ")}. Call wait_for_art again.`);
    else if (pending.length === 0) lines.push("Nothing is being made now.");
    return toolOk(lines.join("\n"));
  },

  async finish_request({ summary, controls, checked }, { deps, caller, game }) {
    const { run } = caller;
    const goal = run && deps.replies.of(run)?.goal;
    const { concept } = game.design;
    // A title alone isn't enough: the signature counts once its body has text.
    const signature = concept.some(({ title, body }) => isTitled(title, /signature/i) && body.trim() !== "");
    // Only a run with a goal is held to one; for others nothing is left, and the build decides.
    const left = goal ? notDone(goal, { signature, inGame: game.build.hasCode }) : [];
    if (left.length > 0) {
      const lines = left.map((thing) => `- ${thing}`);
      return toolError(["Not finished yet:", ...lines, "Do these, then call finish_request again."].join("\n"));
    }
    const { build, content } = deps.builds.of(game);
    // What another app is building isn't this request's to play and mend.
    const mayHaveBuilt = !goal || goal.codeAt !== undefined || build.isLeftTo(caller);
    if (mayHaveBuilt && !isBackground(caller)) {
      // Its errors go back as a refusal, so the goal below isn't marked done until the build has
      // passed.
      const done = await build.finishExternalBuild({ summary, controls, checked }, caller);
      if (!done.ok) {
        return toolError(
          ["Not finished yet:", ...done.errors, "Fix these, then call finish_request again."].join("\n"),
        );
      }
    }
    // Set only after both refusals are behind, as a request with something left to do must stay
    // open.
    if (goal) goal.isDone = true;
    // Asked after the build has been finished, so it tells the state that this call leaves. A web
    // build alone isn't enough: changed code or content means that it's behind the game.
    const isPlayable = game.build.hasWebBuild && !game.file.codeChanged && !content.changed;
    const playable = isPlayable ? ": the game is checked, exported and playable in the Play tab" : "";
    let missing = "";
    // Code without a web build was never playable, which comes before the milder case of a web
    // build that is older than the code.
    if (game.build.hasCode && !game.build.hasWebBuild) {
      missing = " The game itself can't be played yet: its code was begun, but never checked and exported.";
    } else if (game.file.codeChanged) {
      missing = " Its newest code was never checked and exported, so the Play tab still has the game as it was before.";
    }
    return toolOk(
      `Finished${playable}.${missing} Tell the user in a few short lines what you made and how you checked it.`,
    );
  },
};

/**
 * A caller without a run, such as another app, isn't in the background; only a run that is no chat
 * is.
 */
function isBackground({ run }: ToolContext["caller"]): boolean {
  return run !== undefined && !isChat(run);
}
