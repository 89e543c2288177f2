import { saveAll } from "../window/saving.ts";
import { confirm } from "../window/telling.ts";

/** What would be lost if the window closed now: texts that were refused, and games that can't be written. */
export async function beforeClose(): Promise<string[]> {
  const refused = await saveAll();
  const games = await plumora.projects.unsaved();
  return [...refused, ...games.map(({ title, reason }) => `${title}: ${reason}`)];
}

/** Whether the user goes on although something is lost with it. Asks only when there is something. */
export async function mayLose(lost: readonly string[], way: "Leave" | "Close"): Promise<boolean> {
  if (lost.length === 0) return true;
  return confirm({
    title: `${way} and lose what isn't saved?`,
    lines: lost,
    note: "Stay to try again, or to copy it somewhere else.",
    confirm: `${way} anyway`,
    danger: true,
    startsOnCancel: true,
  });
}
