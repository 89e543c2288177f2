import { statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";

export const GODOT_VERSION = "4.7.2";

export const WEB_TEMPLATES = ["web_nothreads_debug.zip", "web_nothreads_release.zip"];
export const WINDOWS_TEMPLATES = ["windows_release_x86_64.exe"];
export const MACOS_TEMPLATES = ["macos.zip"];

/** The build id of an engine as the Godot project releases it. */
export const OFFICIAL_BUILD = "official";
/** The file that names the installed build. */
export const BUILD_STAMP = "engine-build.txt";

/** An installed engine: what every run is given. */
export type GodotInstall = {
  version: string;
  dir: string;
  /** The editor's program, which also runs and exports games. */
  exe: string;
  templatesDir: string;
  build: string;
  /** A library that keeps the engine's windows in the background of a Mac. */
  background?: string;
};

export type GodotPaths = Pick<GodotInstall, "version" | "dir" | "exe" | "templatesDir">;

/** The release's archive for a system, and where its program is once it is unpacked. */
export function editorArchive(
  version = GODOT_VERSION,
  platform: string = process.platform,
  arch: string = process.arch,
): { file: string; exe: string } {
  const name = `Godot_v${version}-stable`;
  switch (platform) {
    case "win32":
      return { file: `${name}_win64.exe.zip`, exe: `${name}_win64_console.exe` };
    case "darwin":
      return { file: `${name}_macos.universal.zip`, exe: "Godot.app/Contents/MacOS/Godot" };
    case "linux": {
      const program = `${name}_linux.${arch === "arm64" ? "arm64" : "x86_64"}`;
      return { file: `${program}.zip`, exe: program };
    }
    default:
      throw new Error(`The game engine isn't supported on ${platform} yet.`);
  }
}

/** Where an engine lies below a folder, or below the one that PLUMORA_GODOT_BASE names. */
export function godotPaths(baseDir: string, version = GODOT_VERSION): GodotPaths {
  const dir = resolve(process.env.PLUMORA_GODOT_BASE?.trim() || baseDir, version);
  return {
    version,
    dir,
    exe: join(dir, editorArchive(version).exe),
    templatesDir: join(dir, "editor_data", "export_templates", `${version}.stable`),
  };
}

export async function installedBuild({ dir }: Pick<GodotInstall, "dir">): Promise<string> {
  const build = await readFile(join(dir, BUILD_STAMP), "utf8").catch(() => "");
  return build.trim() || OFFICIAL_BUILD;
}

/** Whether a file of the engine's is there. A power cut soon after an install can leave an empty one. */
export function isInstalled(file: string): boolean {
  return (statSync(file, { throwIfNoEntry: false })?.size ?? 0) > 0;
}

/** Whether the editor is there. On Windows its program for consoles only starts the other one, which lies beside it. */
export function hasEditor({ exe }: Pick<GodotInstall, "exe">): boolean {
  return isInstalled(exe) && isInstalled(exe.replace(/_console\.exe$/i, ".exe"));
}

/** The engine that is there, or null: with these templates, and of this build where one is asked for. */
export async function findGodot(
  baseDir: string,
  { version = GODOT_VERSION, templates = WEB_TEMPLATES, build }: FindOptions = {},
): Promise<GodotInstall | null> {
  const paths = godotPaths(baseDir, version);
  if (!hasEditor(paths)) return null;
  const installed = await installedBuild(paths);
  if (build !== undefined && installed !== build) return null;
  if (!templates.every((template) => isInstalled(join(paths.templatesDir, template)))) return null;
  return { ...paths, build: installed };
}

type FindOptions = { version?: string; templates?: readonly string[]; build?: string };

/** What builds of the studio's own can do, from which of them on. An official one has none of it. */
const ENGINE_FEATURES = {
  /** Draws without a window. */
  offscreen: 1,
  /** Sound advances with the game's frames, not with the clock. */
  lockstepAudio: 2,
  /** Loads a project and waits to be told what to play. */
  warmStart: 4,
  /** Writes what is heard into a file. */
  recordAudio: 5,
};

export function engineHas({ build }: Partial<GodotInstall>, feature: keyof typeof ENGINE_FEATURES): boolean {
  const number = /-plumora\.(\d+)$/.exec(build ?? "")?.[1];
  return number !== undefined && Number(number) >= ENGINE_FEATURES[feature];
}

export function harnessFlags(install: GodotInstall): string[] {
  return engineHas(install, "lockstepAudio") ? ["--lockstep-audio"] : [];
}

/** How a run that must draw stays out of the user's sight. */
export function renderingRun(
  install: GodotInstall,
  platform: string = process.platform,
): { args: string[]; env: Record<string, string> } {
  if (platform === "darwin" && engineHas(install, "offscreen")) return { args: ["--embedded"], env: {} };
  return { args: ["--windowed", "--position", "-4000,-4000"], env: backgroundEnv(install) };
}

function backgroundEnv({ background }: Partial<GodotInstall>): Record<string, string> {
  return background === undefined ? {} : { DYLD_INSERT_LIBRARIES: background };
}
