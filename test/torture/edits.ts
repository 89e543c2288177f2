import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { lastStep, openGame } from "./game.ts";
import { untilKilled } from "./until-killed.ts";

type Outcome = { kills: number; lost: number; unreadable: number };

/**
 * Kills a program that edits a game, at a random moment, again and again. Each time the game is opened again: every
 * edit that was answered must be there, every file must read, and the last step must be one that can be undone.
 */
export async function tortureEdits(kills: number, programs: string): Promise<Outcome> {
  const root = await mkdtemp(join(tmpdir(), "torture-"));
  const outcome: Outcome = { kills: 0, lost: 0, unreadable: 0 };
  let next = 0;
  try {
    while (outcome.kills < kills) {
      const answered = await editUntilKilled(join(programs, "editor.js"), root, next);
      outcome.kills++;
      const problems = await unreadableFiles(root);
      const session = await openGame(root).catch((error: Error) => void problems.push(error.message));
      const reached = session && lastStep(session.design);
      if (session && (reached == null || reached < answered)) {
        outcome.lost++;
        console.log(`edit ${answered} was answered, and the game is at ${reached}`);
      }
      if (session && reached != null) {
        const [last] = session.changes.list().filter(({ lost }) => !lost);
        const [, told] = last?.items.find(({ kind }) => kind === "title")?.summary.split(" → ") ?? [];
        if (Number(told) > reached) problems.push(`the history tells of edit ${told}, and the game is at ${reached}`);
        const undone = last && (await session.changes.undo(last.id, [], { force: true }));
        if (last && !undone?.ok) problems.push(`the last step can't be undone: ${JSON.stringify(undone)}`);
        if (undone?.ok) await session.changes.redo(last?.id ?? "", { force: true });
        next = Math.max(reached, lastStep(session.design) ?? 0) + 1;
        await session.close();
      }
      for (const problem of problems) console.log(problem);
      if (problems.length > 0) outcome.unreadable++;
      if (!session || reached == null) break; // nothing more to learn from this game
    }
  } finally {
    await rm(root, { recursive: true, force: true });
  }
  return outcome;
}

/** The number of the last edit that was answered before the kill. */
async function editUntilKilled(editor: string, root: string, from: number): Promise<number> {
  const output = await untilKilled(editor, [root, `${from}`], 400);
  return Number(output.slice(0, output.lastIndexOf("\n")).split("\n").at(-1));
}

async function unreadableFiles(root: string): Promise<string[]> {
  const problems: string[] = [];
  for (const name of await readdir(root, { recursive: true })) {
    if (!name.endsWith(".json")) continue;
    try {
      JSON.parse(await readFile(join(root, name), "utf8"));
    } catch (error) {
      problems.push(`${name}: ${(error as Error).message}`);
    }
  }
  return problems;
}
