/*
 * Takes a finished build through its last gates and looks after its pictures. A failed check, a
 * broken playtest or a failed export is logged and returned as errors, before anything is
 * committed or saved. Once the export is made, the commit, the saved record and the content's new
 * state follow in that order. The pictures are copied into one data folder, which is cleared as a
 * whole.
 */
import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import type { BuildLogEntry } from "../../../shared/games.ts";
import { counted } from "../../../shared/words.ts";
import { exists, inPlainWords, makeDataFolder, removeData } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { BROKEN } from "../../playtest/finding.ts";
import { codeHash } from "../project/code-hash.ts";
import { commitAll } from "../project/commits.ts";
import type { Shot } from "../runs/play.ts";
import type { GameContent } from "./content.ts";
import type { OpenProject } from "./open-project.ts";

export type Log = (entry: Omit<BuildLogEntry, "t">) => void;

/**
 * `isBroken` fails the build even when the code compiles. Without a `request`, the commit is named
 * after the design's title.
 */
export type Outcome = { summary: string; controls: string; request?: string; isBroken?: boolean };

/** The end of a build: the game is checked, exported for the window and committed. */
export async function completeBuild(
  project: OpenProject,
  content: GameContent,
  log: Log,
  { summary, controls, request = "", isBroken }: Outcome,
): Promise<{ ok: true } | { ok: false; errors: string[] }> {
  const { workspace, design } = await project.prepare();
  log({ kind: "info", text: "Final check" });
  const { ok, errors } = await workspace.check();
  if (!ok) {
    const count = counted(errors.length, "error");
    // The log shows at most eight errors, but the caller gets them all: with 11, the text counts
    // 11, the detail lists 8 and the result holds 11.
    log({ kind: "error", text: `The game doesn't compile yet (${count}).`, detail: errors.slice(0, 8) });
    return { ok: false, errors };
  }
  if (isBroken) {
    log({ kind: "error", text: "The last playtest found a problem that breaks the game." });
    return { ok: false, errors: [BROKEN] };
  }
  log({ kind: "info", text: "Exporting the playable build" });
  // Taken before the export as well: code that changes while it runs then differs from this hash
  // when `markExported` looks again.
  const code = await codeHash(workspace.dir); // after the check: an import writes translations beside their tables
  const made = await project.exclusive(() => workspace.exportWeb());
  if (!made.ok) {
    log({ kind: "error", text: "Export failed.", detail: made.issues.slice(0, 8) });
    return { ok: false, errors: made.issues };
  }
  // A request of blanks alone counts as none; a longer one is cut to 60 characters after trimming.
  const asked = request.trim().slice(0, 60);
  const message = asked ? `Change: ${asked}` : `Build "${design.title}"`;
  // In its turn: a game that is closed may be moved, and half a commit with it.
  await project
    .exclusive(() => commitAll(workspace.dir, message))
    .catch(async (error: NodeJS.ErrnoException) => {
      // A failed commit doesn't fail the build. It is passed over in silence without git or a
      // repository, and logged otherwise.
      if (error.code === "ENOENT" || !(await exists(join(workspace.dir, ".git")))) return; // not everyone has git
      log({ kind: "info", text: `This version isn't in the game's repository: ${inPlainWords(error)}` });
    });
  const build = { summary, controls, finishedAt: new Date().toISOString() };
  await project.session.saveFile({ build });
  project.tell({ summary: summary || undefined, controls: controls || undefined });
  // Comes last, since it raises the version and tells that there is a web build; by then the
  // summary and controls are already saved and told.
  await content.markExported(design, code);
  return { ok: true };
}

/** Keeps a run's pictures for the window, which finds them under the numbers that `next` gives. */
export async function keepShots(gameFolder: string, shots: readonly Shot[], next: () => number): Promise<Shot[]> {
  await makeDataFolder(dataPath(gameFolder, "buildshots"));
  return Promise.all(
    shots.map(async ({ t, path }) => {
      // `next` is called before the first wait, so the numbers follow the order of `shots`
      // although the copies run side by side. If it gives 4 and 5, the first two become `4.png`
      // and `5.png`.
      const kept = dataPath(gameFolder, "buildshots", `${next()}.png`);
      await copyFile(path, kept);
      return { t, path: kept };
    }),
  );
}

/**
 * The whole folder goes; `keepShots` makes it anew, so paths it gave earlier no longer lead to a
 * picture.
 */
export async function clearShots(gameFolder: string): Promise<void> {
  await removeData(dataPath(gameFolder, "buildshots"));
}
