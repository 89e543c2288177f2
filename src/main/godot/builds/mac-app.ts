import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { recordOf } from "../../../shared/record.ts";
import { appFolder } from "../../app/paths.ts";
import { exists, readJson, writeJson } from "../../games/files.ts";
import type { GodotInstall } from "../engine/godot-install.ts";
import { OFFICIAL_BUILD } from "../engine/godot-install.ts";
import { isInUse, sign, signing } from "../engine/mac.ts";
import { MAKER_DOMAIN } from "../project/export-presets.ts";

// On a Mac, an engine that plays a game is "Godot" in the Dock and the menu bar. So each game gets a copy of the engine's
// application under its own name and icon.

const run = promisify(execFile);

/** Raised when the app is made in another way: those made before are made anew. */
const RECIPE = 2;
const REGISTER =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";

export type PlayedGame = { id: string; title: string; dir: string };

/** The folder of a game's own app. */
export function gameAppHome(playFolder: string, id: string): string {
  return join(playFolder, id.replace(/[^A-Za-z0-9_-]/g, "_"));
}

function appFileName(title: string): string {
  const name = title.replace(/[/:\\\0]/g, "-").replace(/^[.\s]+/, "");
  return name.slice(0, 60).trim() || "Game";
}

/** What is changed in the settings of the engine's application; null removes a key. */
function plistChanges(name: string, identifier: string): [key: string, value: string | null][] {
  return [
    ["CFBundleName", name],
    ["CFBundleDisplayName", name],
    ["CFBundleIdentifier", identifier],
    ["CFBundleExecutable", name],
    ["CFBundleIconFile", "game.icns"],
    ["CFBundleShortVersionString", "1.0"],
    ["CFBundleVersion", "1.0"],
    ["CFBundleSignature", "????"],
    ["CFBundleIconName", null],
    ["NSHumanReadableCopyright", null],
    ["LSUIElement", null],
    ["CFBundleDocumentTypes", null],
    ["UTExportedTypeDeclarations", null],
    ["UTImportedTypeDeclarations", null],
  ];
}

/** The program that plays a game as an app of its own, or null where there can't be one. */
export async function gameApp(
  { version, dir, build }: GodotInstall,
  game: PlayedGame,
  playFolder: string,
): Promise<string | null> {
  const engine = join(dir, "Godot.app");
  if (process.platform !== "darwin" || !(await exists(engine))) return null;
  const name = appFileName(game.title);
  const home = gameAppHome(playFolder, game.id);
  const app = join(home, `${name}.app`);
  const exe = join(app, "Contents", "MacOS", name);
  const icon = await readFile(join(game.dir, "icon.png"))
    .catch(() => readFile(join(appFolder, "resources", "icon.png")))
    .catch(() => null);
  const iconStamp = icon ? createHash("sha1").update(icon).digest("hex") : "-";
  const stamp = [RECIPE, version, ...(build === OFFICIAL_BUILD ? [] : [build]), name, iconStamp].join("|");

  const note = join(home, ".made");
  const made = recordOf(await readJson(note));
  const earlier = typeof made.exe === "string" && (await exists(made.exe)) ? made.exe : null;
  if (made.stamp === stamp && earlier) return earlier;
  if (!signing.works) return earlier;
  if (await isInUse(`${home}/`)) return earlier;

  await rm(home, { recursive: true, force: true });
  await mkdir(home, { recursive: true });
  await run("cp", ["-cR", engine, app]).catch(() => run("cp", ["-R", engine, app])); // a clone takes no space
  const settings = join(app, "Contents", "Info.plist");
  const identifier = `${MAKER_DOMAIN}.play.${game.id.replace(/[^A-Za-z0-9-]/g, "-")}`;
  for (const [key, value] of plistChanges(name, identifier)) {
    const change = value === null ? ["-remove", key] : ["-replace", key, "-string", value];
    await run("plutil", [...change, settings]).catch(() => {}); // there may be nothing to remove
  }
  await rename(join(app, "Contents", "MacOS", "Godot"), exe);
  if (icon) await writeFile(join(app, "Contents", "Resources", "game.icns"), await icnsFrom(icon)).catch(() => {});
  await writeFile(join(home, "_sc_"), ""); // the engine then looks for its data beside the app
  await symlink(join(dir, "editor_data"), join(home, "editor_data")).catch(() => {});
  await sign(app);
  await run(REGISTER, ["-f", app]).catch(() => {}); // its name is shown late then
  await writeJson(note, { stamp, exe });
  return exe;
}

/** The sizes of a Mac's icons, by the names that the file format has for them. */
const ICON_SIZES = { ic11: 32, ic12: 64, ic07: 128, ic13: 256, ic08: 256, ic14: 512, ic09: 512, ic10: 1024 };

/** A picture as an icon for a Mac: a list of PNGs, each behind its name and length. */
async function icnsFrom(png: Uint8Array): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const clear = { r: 0, g: 0, b: 0, alpha: 0 };
  const entries = await Promise.all(
    Object.entries(ICON_SIZES).map(async ([name, size]) => {
      const picture = await sharp(png).resize(size, size, { fit: "contain", background: clear }).png().toBuffer();
      return part(name, picture);
    }),
  );
  return part("icns", Buffer.concat(entries));
}

function part(name: string, content: Buffer): Buffer {
  const head = Buffer.alloc(8);
  head.write(name);
  head.writeUInt32BE(content.length + 8, 4);
  return Buffer.concat([head, content]);
}
