/*
 * Handles the engine's status and installation, updates a game's content, plays a game in its own
 * window and exports it as a program. Both exports share exportProgram and differ in their
 * templates and the function that makes the program. Updating answers failures in plain words,
 * whereas playing lets them reach the caller as errors.
 */
import { join } from "node:path";
import type { ExportAnswer } from "../../shared/bridge.ts";
import type { Deps } from "../app/deps.ts";
import { showInFolder } from "../desktop/system.ts";
import { inPlainWords } from "../games/files.ts";
import { playNative } from "../godot/builds/native-play.ts";
import { MACOS_TEMPLATES, WEB_TEMPLATES, WINDOWS_TEMPLATES } from "../godot/engine/godot-install.ts";
import { exportMac, exportWindows } from "../godot/runs/export.ts";
import { gameId } from "./arguments.ts";

/** The game engine, and games as programs: played in a window of their own, exported, brought up to date. */
export function registerGamesInGodot(deps: Deps): void {
  const { bridge, sessions, builds, godot, settings, paths } = deps;

  bridge.handle("godot:status", [], () => godot.status());
  bridge.handle("godot:install", [], async () => {
    await godot.ensure().catch(() => {}); // the status says why
    return godot.status();
  });

  bridge.handle("content:update", [gameId], async (id) => {
    try {
      await builds.of(await sessions.session(id)).content.update();
      return { ok: true };
    } catch (error) {
      return { ok: false, error: inPlainWords(error) };
    }
  });

  bridge.handle("project:playNative", [gameId], async (id) => {
    const { project } = builds.of(await sessions.session(id));
    await playNative(project, settings, join(paths.userData, "play"));
    return { ok: true };
  });

  bridge.handle("project:exportExe", [gameId], (id) => exportProgram(deps, id, WINDOWS_TEMPLATES, exportWindows));
  // The platform is checked first, so elsewhere the answer comes without opening the session or
  // fetching templates.
  bridge.handle("project:exportMac", [gameId], (id) =>
    process.platform === "darwin"
      ? exportProgram(deps, id, MACOS_TEMPLATES, exportMac)
      : { ok: false, issues: ["A Mac app can only be exported on a Mac."] },
  );
}

/**
 * Goes from session to engine to workspace to program. The web templates are ensured along with
 * the platform's own, and the workspace must be ready before make gets it.
 */
export async function exportProgram(
  { sessions, builds, godot }: Deps,
  id: string,
  templates: readonly string[],
  make: typeof exportWindows,
): Promise<ExportAnswer> {
  const session = await sessions.session(id);
  const { project } = builds.of(session);
  const halfWritten = {
    ok: false,
    issues: ["Its code is half written. Ask in the chat to have it finished, then export it."],
  };
  // Asked before the engine is ensured, so that nobody waits for a download only to be refused.
  if (session.file.codeChanged) return halfWritten;
  await godot.ensure([...WEB_TEMPLATES, ...templates]);
  const workspace = await project.ready();
  if (session.file.codeChanged) return halfWritten; // a download can take minutes
  // The program is made inside the project's exclusive section, and named after the design's title
  // as it stands at that moment.
  const { ok, path, issues } = await project.exclusive(() => make(workspace, project.session.design.title));
  if (ok) await showInFolder(path).catch(() => {}); // the answer names the place
  return { ok, path, issues };
}
