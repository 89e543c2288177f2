import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { z } from "zod";
import { appFolder } from "../../app/paths.ts";
import { readText } from "../../games/files.ts";
import { isRunning } from "../../is-running.ts";
import {
  BUILD_STAMP,
  editorArchive,
  GODOT_VERSION,
  type GodotInstall,
  type GodotPaths,
  godotPaths,
  hasEditor,
  installedBuild,
  isInstalled,
  OFFICIAL_BUILD,
  WEB_TEMPLATES,
} from "./godot-install.ts";
import { type HttpSource, openHttpSource } from "./http-source.ts";
import { extractEntry, listEntries, type ZipEntry } from "./zip.ts";

const RELEASES = "https://github.com/godotengine/godot/releases/download";

/**
 * The engine as the studio builds it for itself, from the page where its archives lie. On systems that aren't listed the
 * official release is used.
 */
const ENGINE_BUILD = {
  id: `${GODOT_VERSION}-plumora.6`,
  releases: "https://plumora.com/engine",
  platforms: [] as string[],
};

/**
 * The SHA-256 of the engine's programs by file name, noted when this studio was released: `scripts/release.mjs` puts them
 * in. A studio that runs from its source has none, and takes what the release page gives it.
 */
async function releasedPrograms(): Promise<Record<string, string>> {
  const text = await readText(join(appFolder, "resources", "engine-sums.json"));
  return z.record(z.string(), z.string()).parse(JSON.parse(text ?? "{}"));
}

export type InstallProgress = { file: string; written: number; total: number };

export type InstallOptions = {
  baseDir: string;
  version?: string;
  templates?: readonly string[];
  onProgress?(progress: InstallProgress): void;
  /** Where the engine's releases lie. */
  releases?: string;
  programs?: Readonly<Record<string, string>>;
};

/** The archive of the editor for a system, and the build that it holds. */
export function editorDownload(
  version: string,
  {
    build = ENGINE_BUILD,
    releases = RELEASES,
    platform = process.platform as string,
    arch = process.arch as string,
  } = {},
): { url: string; build: string } {
  const { file } = editorArchive(version, platform, arch);
  const flavour = {
    darwin: "macos.universal",
    win32: "win64",
    linux: `linux.${arch === "arm64" ? "arm64" : "x86_64"}`,
  }[platform];
  return build.platforms.includes(platform) && flavour
    ? { url: `${build.releases}/engine-${build.id}-${flavour}.zip`, build: build.id }
    : { url: `${releases}/${version}-stable/${file}`, build: OFFICIAL_BUILD };
}

/** Downloads what is missing of the engine and its export templates. An earlier build of the engine is replaced. */
export async function installGodot({
  baseDir,
  version = GODOT_VERSION,
  templates = WEB_TEMPLATES,
  onProgress,
  releases = RELEASES,
  programs,
}: InstallOptions): Promise<GodotInstall> {
  const sums = programs ?? (await releasedPrograms());
  const paths = godotPaths(baseDir, version);
  const download = editorDownload(version, { releases });
  await mkdir(paths.dir, { recursive: true });
  await removeParts(paths.dir);

  const extract = (source: HttpSource, entry: ZipEntry, target: string) => {
    const file = basename(target);
    const sha256 = sums[file];
    return extractEntry(source, entry, target, {
      onProgress: (written, total) => onProgress?.({ file, written, total }),
      ...(sha256 && { sha256 }),
      ...(target === paths.exe && { mode: 0o755 }), // once it is in place it counts as installed
    });
  };

  if (!hasEditor(paths) || (await installedBuild(paths)) !== download.build) {
    // Otherwise another studio may be unpacking it there. What a broken install left is written over.
    if (hasEditor(paths)) await removeEditor(paths);
    const { source, entries } = await openArchive(download.url);
    for (const [entry, target] of editorFiles(entries, paths, basename(download.url))) {
      await extract(source, entry, target);
    }
    await writeFile(join(paths.dir, BUILD_STAMP), `${download.build}\n`);
  }
  await writeFile(join(paths.dir, "_sc_"), ""); // the editor then keeps its templates and settings here, too

  const missing = templates.filter((template) => !isInstalled(join(paths.templatesDir, template)));
  if (missing.length > 0) {
    const bundle = `${releases}/${version}-stable/Godot_v${version}-stable_export_templates.tpz`;
    const { source, entries } = await openArchive(bundle);
    const find = (name: string) => {
      const entry = entries.find((entry) => entry.name === `templates/${name}`);
      if (!entry) throw new Error(`export template bundle has no ${name === "version.txt" ? "templates/" : ""}${name}`);
      return entry;
    };
    const declaration = join(paths.templatesDir, "version.txt");
    await extractEntry(source, find("version.txt"), declaration);
    const declared = (await readFile(declaration, "utf8")).trim();
    if (declared !== `${version}.stable`) {
      throw new Error(`export templates are for ${declared}, expected ${version}.stable`);
    }
    for (const template of missing) await extract(source, find(template), join(paths.templatesDir, template));
  }
  return { ...paths, build: download.build };
}

async function openArchive(url: string): Promise<{ source: HttpSource; entries: ZipEntry[] }> {
  const source = await openHttpSource(url);
  return { source, entries: await listEntries(source) };
}

/** Each file of the editor with its place. The program comes last: while it isn't there, nothing is installed. */
function editorFiles(entries: ZipEntry[], { dir, exe }: GodotPaths, archive: string): [ZipEntry, string][] {
  const files = entries.filter(({ name }) => !name.endsWith("/"));
  if (files.some(({ name }) => name.split("/").includes(".."))) {
    throw new Error(`${archive} has a path outside its folder`);
  }
  const isBundle = process.platform === "darwin";
  const placed = files.map((entry): [ZipEntry, string] => [
    entry,
    join(dir, isBundle ? entry.name : basename(entry.name)),
  ]);
  return [...placed.filter(([, target]) => target !== exe), ...placed.filter(([, target]) => target === exe)];
}

/** What killed installs left half-written. */
async function removeParts(folder: string): Promise<void> {
  for (const path of await readdir(folder, { recursive: true })) {
    const pid = /\.(\d+)\.part$/.exec(path)?.[1];
    if (path.endsWith(".part") && !(pid && isRunning(Number(pid)))) await rm(join(folder, path), { force: true });
  }
}

/** Templates and settings stay. */
async function removeEditor({ dir }: GodotPaths): Promise<void> {
  await rm(join(dir, BUILD_STAMP), { force: true });
  const names = await readdir(dir).catch(() => []);
  const isEditor = (name: string) =>
    process.platform === "darwin" ? name === "Godot.app" : /^Godot_v.*-stable_.*(?<!\.part)$/.test(name);
  for (const name of names.filter(isEditor)) await rm(join(dir, name), { recursive: true, force: true });
}
