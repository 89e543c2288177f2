import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { refuseLinksOut } from "../../games/game-folder.ts";
import { type DeclaredClass, declaredClasses, filesUnder, isLeftOut, refuseWayOut } from "../project/files.ts";
import type { EngineProject } from "./hidden-run.ts";
import { type EngineResult, runGodot } from "./process.ts";

const IMPORT_LIMIT_MS = 180_000;
const IMPORTED = /\.(png|jpe?g|webp|svg|wav|ogg|mp3|woff2?|ttf|otf)$/i;
const CLASS_CACHE = ".godot/global_script_class_cache.cfg";
/** Which classes there were at the last import. Its time says when that was: equal files aren't written again. */
const LAST_IMPORT = ".godot/imported/plumora.txt";

type ImportedProject = Pick<EngineProject, "dir" | "godot" | "signal">;

/** Per game folder, the tail of its imports: two at once would write the same files. */
const imports = new Map<string, Promise<unknown>>();

function inTurn<T>(dir: string, job: () => Promise<T>): Promise<T> {
  const done = (imports.get(dir) ?? Promise.resolve()).then(job);
  const tail = done.catch(() => {}); // whoever asked is told; the next one still has its turn
  imports.set(dir, tail);
  void tail.then(() => {
    if (imports.get(dir) === tail) imports.delete(dir);
  });
  return done;
}

/** Turns the project's pictures, sounds, fonts and class names into what the engine loads. */
export function importProject(project: ImportedProject): Promise<EngineResult> {
  return inTurn(project.dir, () => runImport(project));
}

export function importIfStale(project: ImportedProject): Promise<void> {
  return inTurn(project.dir, async () => {
    if (await importStale(project.dir)) await runImport(project);
  });
}

/** Where the engine writes by itself when it imports or exports a game. It follows every link. */
const WRITTEN = [".godot", "assets", "data", "plumora"];

export async function refuseEngineLinks(dir: string): Promise<void> {
  refuseWayOut(dir, "project.godot");
  for (const folder of WRITTEN) await refuseLinksOut(dir, folder, true);
}

async function runImport({ dir, godot, signal }: ImportedProject): Promise<EngineResult> {
  await refuseEngineLinks(dir);
  const classes = listOf(await declaredClasses(dir));
  const result = await runGodot(godot.exe, ["--headless", "--path", dir, "--import"], {
    timeoutMs: IMPORT_LIMIT_MS,
    signal,
  });
  if (result.exitCode !== null) {
    const noted = join(dir, LAST_IMPORT);
    await mkdir(dirname(noted), { recursive: true });
    await writeFile(noted, classes);
  }
  return result;
}

/** A class is known to the engine by its name and by where its script is. */
function listOf(classes: readonly DeclaredClass[]): string {
  return classes
    .map(({ name, path }) => `${name} ${path}`)
    .sort()
    .join("\n");
}

export async function importStale(dir: string): Promise<boolean> {
  const files = await filesUnder(dir, (folder) => isLeftOut(folder) || /(^|\/)\./.test(folder)); // the user may have art, too
  const there = new Set(files);
  const unseen = files.filter((file) => /\/(\.gdignore|project\.godot)$/.test(file)).map((file) => dirname(file));
  const sources = files.filter(
    (file) => IMPORTED.test(file) && !unseen.some((folder) => file.startsWith(`${folder}/`)),
  );
  if (sources.some((file) => !there.has(`${file}.import`))) return true;
  const imported = (await filesUnder(join(dir, ".godot/imported"))).map((file) => `.godot/imported/${file}`);
  if ((await newest(dir, sources)) > (await newest(dir, imported))) return true;

  const declared = listOf(await declaredClasses(dir));
  const noted = await readFile(join(dir, LAST_IMPORT), "utf8").catch(() => null);
  if (declared === noted) return false;
  const cache = await readFile(join(dir, CLASS_CACHE), "utf8").catch(() => null);
  const known = (cache ?? "").matchAll(/"class": &"(\w+)"[^}]*"path": "res:\/\/([^"]+)"/g);
  return cache === null || declared !== listOf([...known].map(([, name = "", path = ""]) => ({ name, path })));
}

async function newest(dir: string, files: readonly string[]): Promise<number> {
  const times = await Promise.all(
    files.map((file) =>
      stat(join(dir, file)).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      ),
    ),
  );
  return times.reduce((latest, time) => Math.max(latest, time), 0);
}
