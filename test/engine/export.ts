/*
 * Packs a project's files and writes them out as a web page with the engine beside it, as an app
 * folder, or as one program with the pack at its end. The preset's text decides: its platform
 * picks both the template and the way of writing. Preset, template and target folder are checked
 * in this order before anything is written, and a refusal prints its reason and gives 1.
 */
import { existsSync } from "node:fs";
import { copyFile, mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";
import { type ProjectFiles, packed, readProject } from "./project.ts";

type Export = {
  /** The project's folder. */
  folder: string;
  /**
   * The name as it stands in export_presets.cfg, matched to the letter. It may differ from the
   * platform.
   */
  preset: string;
  /** The file to make, from the project's folder on unless it is absolute. */
  target: string;
  isDebug: boolean;
  /** The folder with the templates of this version. */
  templates: string;
  /** The folder with the engine for the web. */
  engine: string;
};

/**
 * The keys have to be spelled like the platform in the preset. For macOS one archive serves both
 * kinds of build.
 */
const TEMPLATES: Record<string, (isDebug: boolean) => string> = {
  Web: (isDebug) => `web_nothreads_${isDebug ? "debug" : "release"}.zip`,
  "Windows Desktop": (isDebug) => `windows_${isDebug ? "debug" : "release"}_x86_64.exe`,
  macOS: () => "macos.zip",
};

/** Makes what the editor's export makes, as far as a studio or a player can tell, and gives its exit code. */
export async function exportProject({ folder, preset, target, isDebug, templates, engine }: Export): Promise<number> {
  const files = await readProject(folder);
  // Without a presets file the text is empty, so the export is refused as for an unknown name.
  const options = presetOptions(`${files.get("export_presets.cfg") ?? ""}`, preset);
  if (!options) return fail(`Invalid export preset name: ${preset}.`);
  // A platform without an entry gets the file name "none", which leads to the refusal for a
  // missing template.
  const template = join(templates, TEMPLATES[options.platform]?.(isDebug) ?? "none");
  // For the web and macOS the template just has to exist; its content isn't read. The Windows
  // program is built from it.
  if (!existsSync(template)) {
    fail(`Cannot export project with preset "${preset}" due to configuration errors:
No export template found at the expected path:
${template}
`);
    return fail(`Project export for preset "${preset}" failed.`);
  }
  const path = isAbsolute(target) ? target : join(folder, target);
  // The target's folder isn't made here: one that is missing is a reason to refuse.
  if (!(await stat(dirname(path)).catch(() => null))) {
    return fail(`The given export path doesn't exist: ${dirname(path)}`);
  }
  console.log("[   0% ] savepack | Started Packing (102 steps)\n[ DONE ] savepack\n");
  const pack = packed(withoutSources(files));
  // Windows is what remains for the last branch: the pack follows the program's own bytes in a
  // single file.
  if (options.platform === "Web") await writeWebBuild(path, pack, engine, options);
  else if (options.platform === "macOS") await writeApp(path, pack);
  else await writeFile(path, Buffer.concat([await readFile(template), pack]));
  return 0;
}

/**
 * Gives the exit code, so that a caller can print and return in one step.
 */
function fail(message: string): number {
  console.error(`ERROR: ${message}\n   at: _fs_changed (editor/editor_node.cpp:1260)`);
  return 1;
}

type Options = { platform: string; headInclude: string; resizePolicy: number; name: string };

function presetOptions(presets: string, name: string): Options | null {
  // Cuts in front of lines such as "[preset.0]" and keeps them. "[preset.0.options]" doesn't
  // match, since the bracket must close right after the number, so the options stay with their
  // preset.
  const sections = presets.split(/^(?=\[preset\.\d+\]$)/m);
  const section = sections.find((text) => text.includes(`\nname="${name}"\n`));
  // Reads a quoted value, which may run over several lines, and resolves its escapes: \" becomes a
  // quote and \n a line break. A missing key gives an empty text.
  const text = (key: string) =>
    new RegExp(`^${key}="((?:[^"\\\\]|\\\\[^])*)"`, "m")
      .exec(section ?? "")?.[1]
      ?.replace(/\\(.)/g, (_, letter) => ({ n: "\n", t: "\t" })[letter as string] ?? letter) ?? "";
  if (!section) return null;
  // The resize policy stands in the file without quotes, so it is read apart, as one digit, and is
  // 2 when absent.
  return {
    platform: text("platform"),
    headInclude: text("html/head_include"),
    resizePolicy: Number(/^html\/canvas_resize_policy=(\d)/m.exec(section)?.[1] ?? 2),
    name: text("application/product_name"),
  };
}

/** An export holds what was imported, not what it was made from. */
function withoutSources(files: ProjectFiles): ProjectFiles {
  // "hero.png" is left out if "hero.png.import" exists, while that file itself stays. Scripts and
  // others without such a file stay too.
  return new Map([...files].filter(([path]) => !files.has(`${path}.import`) && path !== "export_presets.cfg"));
}

const ENGINE_FILES = [".js", ".wasm", ".audio.worklet.js", ".audio.position.worklet.js", ".png", ".icon.png"];

async function writeWebBuild(page: string, pack: Buffer, engine: string, options: Options): Promise<void> {
  // For "tower.html" the files beside it become "tower.js", "tower.pck" and so on, and the page
  // refers to them by this name.
  const name = basename(page, ".html");
  const beside = (ending: string) => join(dirname(page), `${name}${ending}`);
  for (const ending of ENGINE_FILES) await copyFile(join(engine, `index${ending}`), beside(ending));
  await writeFile(beside(".pck"), pack);
  // The size of the wasm file is taken from the copy, so the copying has to be done by now.
  const config = {
    args: [],
    canvasResizePolicy: options.resizePolicy,
    executable: name,
    fileSizes: { [`${name}.pck`]: pack.length, [`${name}.wasm`]: (await stat(beside(".wasm"))).size },
    focusCanvas: true,
    gdextensionLibs: [],
  };
  // The preset's own head content goes in as it is, ahead of the engine's script, so its scripts
  // can run first.
  await writeFile(
    page,
    `<!DOCTYPE html>
<html lang="en">
	<head>
		<meta charset="utf-8">
		<meta name="viewport" content="width=device-width, user-scalable=no, initial-scale=1.0">
		<title>Game</title>
		<style>
html, body, #canvas { margin: 0; padding: 0; border: 0; }
body { color: white; background-color: black; overflow: hidden; touch-action: none; }
#canvas { display: block; }
#canvas:focus { outline: none; }
#status { position: absolute; inset: 0; }
		</style>
		<link id="-gd-engine-icon" rel="icon" type="image/png" href="${name}.icon.png" />
${options.headInclude}
	</head>
	<body>
		<canvas id="canvas">Your browser does not support the canvas tag.</canvas>
		<div id="status"><progress id="status-progress"></progress><div id="status-notice"></div></div>
		<script src="${name}.js"></script>
		<script>
const GODOT_CONFIG = ${JSON.stringify(config)};
const engine = new Engine(GODOT_CONFIG);
engine.startGame().then(() => document.getElementById('status').remove(), (error) => {
	document.getElementById('status-notice').textContent = error.message;
	throw error;
});
		</script>
	</body>
</html>
`,
  );
}

async function writeApp(app: string, pack: Buffer): Promise<void> {
  const name = basename(app, ".app");
  for (const folder of ["MacOS", "Resources"]) await mkdir(join(app, "Contents", folder), { recursive: true });
  await writeFile(
    join(app, "Contents", "Info.plist"),
    '<?xml version="1.0"?><plist version="1.0"><dict></dict></plist>',
  );
  // Executable, but without a command: starting it ends at once.
  await writeFile(join(app, "Contents", "MacOS", name), "#!/bin/sh\n", { mode: 0o755 });
  await writeFile(join(app, "Contents", "Resources", `${name}.pck`), pack);
}
