/** The game's own code: its files and settings, checking it, and playing it by script. */
import { realpath } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, sep } from "node:path";
import { toolOk } from "../../../shared/tools/tool.ts";
import { counted, listed } from "../../../shared/words.ts";
import { exists, inPlainWords } from "../../games/files.ts";
import type { OpenProject } from "../../godot/builds/open-project.ts";
import type { OutsideBuild } from "../../godot/builds/outside-build.ts";
import type { SeenFiles } from "../../godot/builds/seen-files.ts";
import type { ScenarioResult } from "../../godot/runs/scenario.ts";
import type { GameWorkspace } from "../../godot/workspace.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import type { ToolContext, ToolHandlers } from "../handler.ts";

const LOGGED_ERRORS = 8;
const TOLD_EVENTS = 20;
const SHOT_PIXELS = 640;

export const GAME_CODE_HANDLERS: Pick<
  ToolHandlers,
  | "list_files"
  | "read_file"
  | "write_file"
  | "edit_file"
  | "delete_file"
  | "configure_project"
  | "check_game"
  | "run_game"
> = {
  async list_files(_, call) {
    const { workspace } = await underWay(call);
    return toolOk((await workspace.listFiles()).join("\n"));
  },

  async read_file({ path: given }, call) {
    const { workspace, seen } = await underWay(call);
    const path = await inProject(call.game, given);
    return toolOk(await seen.read(call.caller, path, () => workspace.readFile(path)));
  },

  async write_file({ path: given, content }, call) {
    const { build, project, workspace, seen } = await underWay(call);
    const path = await inProject(call.game, given);
    const did = `Wrote ${path}`;
    await orLogged(
      build,
      did,
      project.exclusive(async () => {
        await workspace.placeToWrite(path); // first: nobody needs to read what they may not write
        await seen.replace(call.caller, path, () => workspace.writeFile(path, content));
      }),
    );
    project.noteText(content);
    await written(build, `${did} (${content.split("\n").length} lines)`);
    return toolOk(`${did}.`);
  },

  async edit_file({ path: given, find, replace }, call) {
    const { build, project, workspace, seen } = await underWay(call);
    const path = await inProject(call.game, given);
    const did = `Edited ${path}`;
    await orLogged(
      build,
      did,
      project.exclusive(() => seen.edit(call.caller, path, () => workspace.editFile(path, find, replace))),
    );
    project.noteText(replace);
    await written(build, did);
    return toolOk(`${did}.`);
  },

  async delete_file({ path: given }, call) {
    const { build, project, workspace, seen } = await underWay(call);
    const path = await inProject(call.game, given);
    const did = `Deleted ${path}`;
    await project.exclusive(() => seen.remove(call.caller, path, () => workspace.deleteFile(path)));
    await written(build, did);
    return toolOk(`${did}.`);
  },

  async configure_project(settings, call) {
    const { build, project, workspace } = await underWay(call);
    const { mainScene, input = [] } = settings;
    await project.exclusive(() => workspace.configure(settings));
    const scene = mainScene ? `: main scene ${mainScene}` : "";
    await written(build, `Project settings${scene}${input.length > 0 ? `, ${input.length} input actions` : ""}`);
    return toolOk("Project settings saved.");
  },

  async check_game(_, call) {
    const { build, workspace } = await underWay(call);
    const { errors } = await workspace.check();
    const found = errors.length === 0 ? "no errors" : counted(errors.length, "error");
    const detail = errors.slice(0, LOGGED_ERRORS);
    build.logExternal({ kind: "action", text: `Checked: ${found}`, ok: errors.length === 0, detail });
    return toolOk(errors.length === 0 ? "No errors." : [`${found}:`, ...errors].join("\n"));
  },

  async run_game(request, { deps, game, caller, signal }) {
    const run = await deps.builds.of(game).build.runExternal(request, caller, signal);
    const { report, seed, finished, errors, output, events, eventCounts, runs, findings, screenshots, shapes } = run;
    const scenario = run.scenario && { scenario: summaryOf(run.scenario) };
    const last = events.slice(-TOLD_EVENTS);
    const told = { seed, finished, errors, output, events: last, eventCounts, runs, ...scenario };
    const images = screenshots.map(({ t, path }) => {
      return { path, label: `screenshot at ${t}s`, pixel: false, max: SHOT_PIXELS };
    });
    if (shapes) {
      const label = `the end of the run in windows of ${listed(shapes.names)}`;
      images.push({ path: shapes.path, label, pixel: false, max: 2 * SHOT_PIXELS });
    }
    const labels = images.length > 0 ? `Images in order: ${images.map(({ label }) => label).join(", ")}` : "";
    const text = [report, JSON.stringify(told), labels].filter(Boolean).join("\n");
    return { ...toolOk(text, { seed, findings, events, runs, ...scenario }), images };
  },
};

/**
 * The caller's build, which its first call begins, and the game's project with all that the design has by now. An AI may
 * change one file by several calls at once, so each change has its turn in the project.
 */
async function underWay({ deps, game, caller, signal }: ToolContext): Promise<{
  build: OutsideBuild;
  project: OpenProject;
  workspace: GameWorkspace;
  seen: SeenFiles;
}> {
  const { build, project, seen } = deps.builds.of(game);
  await build.ensureExternalWorkspace(caller);
  return { build, project, workspace: await project.ready(signal), seen };
}

/**
 * A file of the game by its full path on this computer, too. AIs also begin paths in the project with a slash: those stay what
 * they are, unless their folder is one of the computer's that the project doesn't have.
 */
async function inProject({ dir }: ProjectSession, given: string): Promise<string> {
  if (!isAbsolute(given)) return given;
  for (const folder of [dir, await realpath(dir)]) {
    const path = relative(folder, given);
    if (!path.startsWith("..") && !isAbsolute(path)) return path.split(sep).join("/");
  }
  const folder = dirname(given);
  if ((await exists(folder)) && !(await exists(join(dir, folder)))) throw new Error(`${given}: outside the project`);
  return given;
}

async function orLogged(build: OutsideBuild, did: string, work: Promise<void>): Promise<void> {
  try {
    await work;
  } catch (error) {
    build.logExternal({ kind: "action", text: `${did} (failed: ${inPlainWords(error)})`, ok: false });
    throw error;
  }
}

async function written(build: OutsideBuild, text: string): Promise<void> {
  await build.markCodeWritten();
  build.logExternal({ kind: "action", text, ok: true });
}

function summaryOf({ ok, finished, expects, timeouts, startProblem }: ScenarioResult) {
  return { ok, finished, expects, timeouts, ...(startProblem !== undefined && { startProblem }) };
}
