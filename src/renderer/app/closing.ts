import { saveAll, settled } from "../window/saving.ts";
import { confirm, questions } from "../window/telling.ts";

const SLOW_SAVE_MS = 1000;
const LOOK_MS = 1000;

/** As `saveAll`, but undefined where that takes long: a disk that hangs can leave an edit without an answer for good. */
export function saveInTime(saving = saveAll()): Promise<string[] | undefined> {
  return Promise.race([saving, new Promise<undefined>((resolve) => setTimeout(resolve, SLOW_SAVE_MS))]);
}

/** Whether the page may load anew. What was refused is in it alone, and so are edits that wait behind a slow one. */
export async function beforeReload(): Promise<boolean> {
  return mayLose((await saveInTime()) ?? ["What you changed last is still being saved."], "Reload");
}

/**
 * What would be lost if the window closed now: texts that were refused, and games that can't be written. Where a save takes
 * long, the games tell why: the main process doesn't wait for ever.
 */
export async function beforeClose(saving = saveAll()): Promise<string[]> {
  const refused = await saveInTime(saving);
  const games = (await plumora.projects.unsaved()).map(({ title, reason }) => `${title}: ${reason}`);
  return refused === undefined && games.length > 0 ? games : [...(await saving), ...games];
}

/** Whether the user goes on although something is lost with it. Asks only when there is something. */
export async function mayLose(lost: readonly string[], way: "Leave" | "Close" | "Reload"): Promise<boolean> {
  if (lost.length === 0) return true;
  return confirm({
    title: `${way} and lose what isn't saved?`,
    lines: lost,
    note: "Stay to wait for it, to try again, or to copy it somewhere else.",
    confirm: `${way} anyway`,
    danger: true,
    startsOnCancel: true,
  });
}

/** As `mayLose`, for a window that closes by itself once nothing would be lost with it any more. */
export function mayClose(lost: readonly string[]): Promise<boolean> {
  const answer = mayLose(lost, "Close");
  const question = questions.getState();
  const look = async () => {
    if (!question || questions.getState() !== question) return;
    const left = await beforeClose(settled(true)).catch(() => lost); // nobody can tell just now: the user still can
    if (left.length === 0) question.answer(true);
    else setTimeout(look, LOOK_MS);
  };
  setTimeout(look, LOOK_MS);
  return answer;
}
