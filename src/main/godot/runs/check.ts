import { stat } from "node:fs/promises";
import { join } from "node:path";
import { readText } from "../../games/files.ts";
import { blocking, collapse, formatDiagnostic, misspeltFiles } from "../diagnostics.ts";
import { parseMarkers } from "../markers.ts";
import { settingIn } from "../project/others-settings.ts";
import { type EngineProject, runHidden } from "./hidden-run.ts";
import { importIssues, importProject } from "./import.ts";

const CHECK_LIMIT_MS = 90_000;
const CHECK_SCENE = "res://plumora/check.tscn";

/** Whether all assets can be imported, every script and scene loads, and there is one to begin with. */
export async function checkProject(project: EngineProject): Promise<{ ok: boolean; errors: string[] }> {
  const imported = await importProject(project);
  const loaded = await runHidden(project, ["--headless", "--path", project.dir, CHECK_SCENE], {
    timeoutMs: CHECK_LIMIT_MS,
  });
  project.signal?.throwIfAborted(); // what was cut short says nothing of the game's code
  const errors = collapse([
    ...importIssues(imported),
    ...[...blocking(imported), ...blocking(loaded)].map(formatDiagnostic),
    ...misspeltFiles([...imported.diagnostics, ...loaded.diagnostics], project.dir),
  ]);
  const settings = (await readText(join(project.dir, "project.godot"))) ?? "";
  const mainScene = settingIn(settings, "application", "run/main_scene") ?? "";
  const scene = await stat(join(project.dir, mainScene.replace("res://", ""))).catch(() => null);
  if (!scene?.isFile() && !mainScene.startsWith("uid://")) {
    errors.push(`${mainScene}: the main scene isn't there (configure_project names it)`);
  }
  const [report] = parseMarkers(loaded.output, "PLUMORA_CHECK");
  if (!report) {
    errors.push("the checker did not finish (a script may hang or crash at load)");
    const last = parseMarkers(loaded.output, "PLUMORA_LOADING").at(-1);
    if (last) errors.push(`${last.path}: it was being loaded then`);
  }
  if (typeof report?.problem === "string") errors.push(report.problem);
  for (const path of Array.isArray(report?.failed) ? report.failed : []) {
    if (!errors.some((error) => error.startsWith(`${path}:`))) errors.push(`${path}: failed to load`);
  }
  return { ok: errors.length === 0, errors };
}
