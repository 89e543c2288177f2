import { chmod, cp, mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { engineForWeb } from "./host.ts";

const VERSION = "4.7.2";

const PROGRAMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Godot.app/Contents/MacOS/Godot",
  linux: `Godot_v${VERSION}-stable_linux.${process.arch === "arm64" ? "arm64" : "x86_64"}`,
};

export const TEMPLATES = [
  "web_nothreads_debug.zip",
  "web_nothreads_release.zip",
  "windows_release_x86_64.exe",
  "macos.zip",
];

/**
 * An engine as the studio finds it once it is installed, with the stand-in of `godot.ts` as its program: set
 * PLUMORA_GODOT_BASE to `base`, or start the program that this gives.
 */
export async function installGodot(base: string, templates = TEMPLATES, built = builtProgram()): Promise<string> {
  const folder = join(base, VERSION);
  const name = PROGRAMS[process.platform];
  if (!name) throw new Error(`there is no stand-in for the engine on ${process.platform}`);
  const program = join(folder, name);
  const parts = join(folder, "stand-in");
  const templateFolder = join(folder, "editor_data", "export_templates", `${VERSION}.stable`);
  for (const made of [dirname(program), parts, templateFolder]) await mkdir(made, { recursive: true });

  await cp(await built, parts, { recursive: true });
  await writeFile(join(parts, "package.json"), '{ "type": "module" }');
  const words = [
    `GODOT_FOR_WEB=${engineForWeb()}`,
    `GODOT_TEMPLATES=${templateFolder}`,
    process.execPath,
    join(parts, "godot.js"),
  ];
  await writeFile(program, `#!/bin/sh\nexec env ${words.map(quoted).join(" ")} "$@"\n`);
  await chmod(program, 0o755);

  await writeFile(join(folder, "engine-build.txt"), "official\n");
  await writeFile(join(folder, "_sc_"), "");
  await writeFile(join(templateFolder, "version.txt"), `${VERSION}.stable`);
  for (const template of templates) await writeFile(join(templateFolder, template), "template");
  return program;
}

function quoted(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}

let program: Promise<string> | undefined;

/** The folder of the built `godot.ts`: what the run of the tests has, or else what this process builds for itself. */
function builtProgram(): Promise<string> {
  program ??= process.env.GODOT_STAND_IN ? Promise.resolve(process.env.GODOT_STAND_IN) : buildProgram();
  return program;
}

/** Vitest calls this before the tests. */
export async function setup(): Promise<void> {
  process.env.GODOT_STAND_IN = await buildProgram();
}

async function buildProgram(): Promise<string> {
  const scripts = pathToFileURL(join(process.cwd(), "scripts", "setup.mjs")).href;
  const setup = await import(/* @vite-ignore */ scripts);
  return setup.buildProgram(["test/engine/godot.ts"]);
}
