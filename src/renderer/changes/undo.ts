/** Whole steps of the game's history: kept, taken back, brought back; and the keys that do it. */
import { useEffect, useRef } from "react";
import { type ChangesetInfo, doneLastFirst } from "../../shared/history.ts";
import { chatNews } from "../chat/news.ts";
import { keyName, useKeys } from "../kit/layers.tsx";
import { type Blueprint, useBlueprint } from "../state/blueprint.ts";
import { settled } from "../window/saving.ts";
import { confirm, say, sayWhy } from "../window/telling.ts";

type Step = Pick<ChangesetInfo, "id" | "title">;
/** What an AI has changed in one reply, which can be several steps. */
type ReplySteps = { ids: string[]; title: string };

/** Later changes give way only when the user says so. They can: or a paid picture that was undone could be out of reach. */
function isWantedAnyway(title: string, count: number): Promise<boolean> {
  return confirm({
    title: "Changed since",
    note: `${count === 1 ? "One thing" : `${count} things`} in “${title}” changed after it. Restore anyway?`,
    confirm: "Restore anyway",
  });
}

/** What is done to one step, each with a word on how it went. None of these fails. */
export function stepActions(gameId: string) {
  const tell =
    <Titled extends { title: string }>(what: string, act: (step: Titled) => Promise<void>) =>
    async (step: Titled): Promise<void> => {
      try {
        await act(step);
      } catch (error) {
        sayWhy(`Couldn't ${what} “${step.title}”`, error);
      }
    };

  async function undo({ id, title }: Step, force = false): Promise<void> {
    const { ok, conflicts, warnings = [] } = await plumora.changes.undo(gameId, id, undefined, { force });
    const [warning] = warnings;
    const asks = conflicts.length > 0 && !force;
    if (ok) say(`Undid “${title}”${warning ? `. ${warning}` : ""}`);
    else if (!asks) say(`Couldn't undo “${title}”${warning ? `: ${warning}` : "."}`, "warn");
    if (asks && (await isWantedAnyway(title, conflicts.length))) await undo({ id, title }, true);
  }

  async function redo(step: Step | ReplySteps, force = false): Promise<void> {
    const { title } = step;
    const { redo: redoStep, redoReply } = plumora.changes;
    const answer = "ids" in step ? redoReply(gameId, step.ids, { force }) : redoStep(gameId, step.id, { force });
    const { ok, conflicts, missing = [] } = await answer;
    const asks = conflicts.length > 0 && !force;
    const why = missing.length > 0 ? ": the app stopped before its copy was saved" : "";
    if (ok) say(`Redid “${title}”`);
    else if (!asks) say(`Couldn't redo “${title}”${why}.`, "warn");
    if (asks && (await isWantedAnyway(title, conflicts.length))) await redo(step, true);
  }

  return {
    keep: tell("keep", async ({ id, title }: Step) => {
      await plumora.changes.keep(gameId, id);
      say(`Kept “${title}”`);
    }),
    undo: tell("undo", (step: Step) => undo(step)),
    redo: tell("redo", (step: Step | ReplySteps) => redo(step)),
  };
}

/** Whether a reply that is still being given has made a change: it isn't done with it yet. */
type IsUnderWay = (step: ChangesetInfo) => boolean;

/** What was done last and is still there. Never one by the studio itself: an undo isn't undone. */
export function undoTarget(history: readonly ChangesetInfo[], isUnderWay: IsUnderWay): ChangesetInfo | undefined {
  return doneLastFirst(history).find(
    (step) =>
      step.items > step.undone &&
      !step.undoOf &&
      !step.redoOf &&
      step.author.kind !== "system" &&
      !step.lost &&
      !isUnderWay(step),
  );
}

/** What was taken back last. Once the user has gone on to change something else, nothing comes back by a key. */
export function redoTarget(history: readonly ChangesetInfo[]): ChangesetInfo | undefined {
  for (const { author, undoOf } of history) {
    if (author.kind === "user") return undefined;
    const undone = undoOf && history.find(({ id }) => id === undoOf);
    if (undone && undone.undone > 0) return undone;
  }
  return undefined;
}

/** An open step is still added to, also by a chat of another game; a reply's earlier ones may be closed. */
export const underWayIn =
  (gameId: string): IsUnderWay =>
  ({ author, open, createdAt }) =>
    author.kind === "agent" &&
    (open ||
      chatNews.getState().some(({ projectId, threadId, busy, since }) => {
        const isIts = projectId === gameId && threadId === author.threadId;
        return busy && isIts && Date.parse(createdAt) >= since;
      }));

/** Whether a key belongs to a field that is typed in. A slider or a tick box has no words to take back. */
function inTextField(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  if (target.isContentEditable || target.matches("textarea, select")) return true;
  return target instanceof HTMLInputElement && !NOT_TYPED.has(target.type);
}

const NOT_TYPED: ReadonlySet<string> = new Set(["button", "checkbox", "color", "file", "radio", "range", "submit"]);

export function undoCommand(event: KeyboardEvent): "undo" | "redo" | undefined {
  if (!(event.ctrlKey || event.metaKey) || event.altKey) return undefined;
  const key = keyName(event);
  if (key === "z") return event.shiftKey ? "redo" : "undo";
  return key === "y" ? "redo" : undefined;
}

function targetOf(command: "undo" | "redo", { id, getState }: Blueprint): ChangesetInfo | undefined {
  const { history } = getState().project;
  return command === "undo" ? undoTarget(history, underWayIn(id)) : redoTarget(history);
}

/** Ctrl+Z takes back the newest change of the game, wherever the user is in the studio. */
export function useUndoKeys(): void {
  const game = useBlueprint();
  const last = useRef<Promise<void>>(Promise.resolve());

  async function run(command: "undo" | "redo"): Promise<void> {
    await settled(); // the text of the field that was just left is the newest change
    await plumora.changes.list(game.id, 1).catch(() => {}); // what came of it has arrived before this answer
    const step = targetOf(command, game);
    if (step) await stepActions(game.id)[command](step);
  }

  useKeys((event) => {
    const command = undoCommand(event);
    if (!command || inTextField(event.target)) return;
    if (targetOf(command, game)) event.preventDefault();
    if (event.repeat) return; // a step can be an hour's work
    last.current = last.current.then(() => run(command));
  });

  useEffect(() => {
    // Outside of fields the browser would take back words of the one that was left last, even from under a dialog.
    const keepWords = (event: KeyboardEvent) => {
      if (undoCommand(event) && !inTextField(event.target)) event.preventDefault();
    };
    window.addEventListener("keydown", keepWords); // after all who use the key themselves
    return () => window.removeEventListener("keydown", keepWords);
  }, []);
}
