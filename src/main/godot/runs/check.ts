import { blocking, collapse, formatDiagnostic } from "../diagnostics.ts";
import { parseMarkers } from "../markers.ts";
import { type EngineProject, runHidden } from "./hidden-run.ts";
import { importProject } from "./import.ts";

const CHECK_LIMIT_MS = 90_000;
const CHECK_SCENE = "res://plumora/check.tscn";

/** Whether all assets can be imported and every script and scene loads. */
export async function checkProject(project: EngineProject): Promise<{ ok: boolean; errors: string[] }> {
  const imported = await importProject(project);
  const loaded = await runHidden(project, ["--headless", "--path", project.dir, CHECK_SCENE], {
    timeoutMs: CHECK_LIMIT_MS,
  });
  const errors = collapse([...blocking(imported), ...blocking(loaded)].map(formatDiagnostic));
  const [report] = parseMarkers(loaded.output, "PLUMORA_CHECK");
  if (!report) errors.push("the checker did not finish (a script may hang or crash at load)");
  if (typeof report?.problem === "string") errors.push(report.problem);
  for (const path of Array.isArray(report?.failed) ? report.failed : []) {
    if (!errors.some((error) => error.startsWith(`${path}:`))) errors.push(`${path}: failed to load`);
  }
  return { ok: errors.length === 0, errors };
}
