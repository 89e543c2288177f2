/*
 * Gives a project as a map of files by path, adds what the editor's import would have made, and
 * packs the result into one buffer. A project goes through `readProject` first; `importFiles` then
 * looks at that map and returns only additions, which have to be merged into it before `packed` if
 * the game is to find them. `startingIn` changes the main scene on a copy of the map. Nothing here
 * writes to disk or starts the engine, and the maps that are passed in stay as they were.
 */
import { createHash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { basename, extname, join, relative, sep } from "node:path";

/** A Godot project: its folder, or its files by their paths in it. A project of files may go without a `project.godot`. */
export type Project = string | Record<string, string | Uint8Array>;

export type ProjectFiles = Map<string, Buffer>;

/**
 * The slash at the end limits this to folders at the top: `build/game.zip` is left out,
 * `builder/a.gd` and `levels/build/a.gd` are kept.
 */
const NOT_THE_GAME = /^(\.git|\.plumora|build)\//;

/**
 * Only a project given as files gets a `project.godot` when it has none; a folder is taken as it
 * is.
 */
export async function readProject(project: Project): Promise<ProjectFiles> {
  const files: ProjectFiles = new Map();
  if (typeof project !== "string") {
    for (const [path, content] of Object.entries(project)) files.set(path, Buffer.from(content as Uint8Array));
    if (!files.has("project.godot")) files.set("project.godot", Buffer.from("config_version=5\n"));
    return files;
  }
  for (const entry of await readdir(project, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name);
    const path = relative(project, file).split(sep).join("/");
    if (entry.isFile() && !NOT_THE_GAME.test(path)) files.set(path, await readFile(file));
  }
  return files;
}

/** A scene with a script on its one node. */
export function scene(script: string, type = "Node2D"): string {
  return `[gd_scene load_steps=2 format=3]

[ext_resource type="Script" path="res://${script}" id="1"]

[node name="Main" type="${type}"]
script = ExtResource("1")
`;
}

/** The same project with another scene to start in: the engine for the web can't be told one. */
export function startingIn(scene: string, files: ProjectFiles): ProjectFiles {
  // The old setting goes first, so that the new line isn't followed by one that contradicts it.
  const settings = `${files.get("project.godot") ?? ""}`.replace(/^run\/main_scene=.*$/m, "");
  const line = `[application]\n\nrun/main_scene="${scene}"\n`;
  // The replacement is a function because a `$` in the scene's path would otherwise be read as a
  // pattern. Without an `[application]` section, one is added at the end.
  const changed = /^\[application\]$/m.test(settings)
    ? settings.replace(/^\[application\]$/m, () => line)
    : `${settings}\n${line}`;
  return new Map(files).set("project.godot", Buffer.from(changed));
}

export type Imported = {
  /** What an import adds to a project: the engine's own form of its pictures, sounds and fonts, and its class names. */
  files: ProjectFiles;
  /** The paths that are not what their names say. */
  broken: string[];
};

/** What the editor's import would make of the files that have changed since the last one. */
export function importFiles(project: ProjectFiles): Imported {
  // Holds only what is new. A file whose import is still good appears neither here nor in
  // `broken`.
  const files: ProjectFiles = new Map();
  const broken: string[] = [];
  for (const [path, content] of project) {
    // Paths that start with a dot are skipped, which keeps the results in `.godot/` from being
    // imported themselves. `Icon.PNG` is looked up as `png`.
    const importer = path.startsWith(".") ? undefined : IMPORTERS[extname(path).slice(1).toLowerCase()];
    if (!importer) continue;
    // The hash of the whole path keeps `a/icon.png` and `b/icon.png` apart, which share a base
    // name.
    const place = `.godot/imported/${basename(path)}-${md5(`res://${path}`)}`;
    const target = `${place}.${importer.extension}`;
    const noted = Buffer.from(`source_md5="${md5(content)}"\n`);
    // All three must hold: the content is the one noted last time, the result is there, and so is
    // the `.import` file that points to it. A broken file leaves no note, so it is tried again
    // each time.
    if (project.get(`${place}.md5`)?.equals(noted) && project.has(target) && project.has(`${path}.import`)) continue;
    const made = importer.make(content);
    if (!made) {
      broken.push(path);
      continue;
    }
    files.set(target, made).set(`${place}.md5`, noted);
    // Everything from `[params]` on is carried over from the earlier `.import` file, so settings
    // chosen there outlive a new import; the sections before it are written anew.
    const settings = `${project.get(`${path}.import`) ?? ""}`.match(/^\[params\][\s\S]*/m)?.[0] ?? "[params]\n";
    files.set(
      `${path}.import`,
      Buffer.from(
        `[remap]\n\nimporter="${importer.name}"\ntype="${importer.type}"\npath="res://${target}"\n\n` +
          `[deps]\n\nsource_file="res://${path}"\ndest_files=["res://${target}"]\n\n${settings}`,
      ),
    );
  }
  // The class list is built from all scripts each time, changed or not, since it is one file that
  // replaces the last.
  const scripts = [...project].filter(([path]) => path.endsWith(".gd") && !path.startsWith("."));
  const classes = scripts.flatMap(([path, content]) => classEntry(path, `${content}`));
  files.set(".godot/global_script_class_cache.cfg", Buffer.from(`list=[${classes.join(", ")}]\n`));
  return { files, broken };
}

function md5(content: string | Buffer): string {
  return createHash("md5").update(content).digest("hex");
}

type Importer = { name: string; type: string; extension: string; make(file: Buffer): Buffer | null };

const FONT: Importer = {
  name: "font_data_dynamic",
  type: "FontFile",
  extension: "tres",
  make: (file) => resource("FontFile", file),
};

const IMPORTERS: Record<string, Importer | undefined> = {
  png: { name: "texture", type: "CompressedTexture2D", extension: "ctex", make: texture },
  wav: { name: "wav", type: "AudioStreamWAV", extension: "tres", make: sound },
  mp3: {
    name: "mp3",
    type: "AudioStreamMP3",
    extension: "tres",
    make: (file) => resource("AudioStreamMP3", file),
  },
  ttf: FONT,
  otf: FONT,
  woff: FONT,
  woff2: FONT,
};

/** An imported file as a text resource: slower to load than the editor's own form, and the same once it is loaded. */
function resource(type: string, data: Uint8Array, settings = ""): Buffer {
  // `settings` must end with a line break when it isn't empty, because `data` follows it directly.
  const bytes = Buffer.from(data).toString("base64");
  return Buffer.from(
    `[gd_resource type="${type}" format=4]\n\n[resource]\n${settings}data = PackedByteArray("${bytes}")\n`,
  );
}

const PNG_START = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");

/** By the PNG's colour type: grey is the engine's L8, colour RGB8, the others RGBA8. */
const PIXEL_FORMATS: Record<number, number> = { 0: 0, 2: 4, 3: 5, 4: 5, 6: 5 };

/** The engine's texture file around an untouched PNG. */
function texture(png: Buffer): Buffer | null {
  // The signature takes 8 bytes and the header chunk 25, so 33 is the least that makes the reads
  // at 16, 20 and 25 safe.
  if (!png.subarray(0, 8).equals(PNG_START) || png.length < 33) return null;
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  const head = Buffer.alloc(56);
  head.write("GST2");
  const isPng = 1;
  // Nine numbers fill the bytes 4 to 39, and the size as two short numbers follows at 40.
  for (const [n, value] of [1, width, height, 0, 0, 0, 0, 0, isPng].entries()) head.writeUInt32LE(value, 4 + 4 * n);
  head.writeUInt16LE(width, 40);
  head.writeUInt16LE(height, 42);
  head.writeUInt32LE(PIXEL_FORMATS[png.readUInt8(25)] ?? 5, 48);
  // The four bytes of the `PNG ` tag count towards the length.
  head.writeUInt32LE(png.length + 4, 52);
  return Buffer.concat([head, Buffer.from("PNG "), png]);
}

function sound(wav: Buffer): Buffer | null {
  const chunks = new Map<string, Buffer>();
  // Chunks start after the 12 bytes of the RIFF header. Each has 8 bytes of id and size, and an
  // odd size is followed by a padding byte: one of 5 bytes at 12 puts the next at 26. The first
  // chunk of an id wins.
  for (let at = 12; at + 8 <= wav.length; ) {
    const size = wav.readUInt32LE(at + 4);
    const id = wav.toString("latin1", at, at + 4);
    if (!chunks.has(id)) chunks.set(id, wav.subarray(at + 8, at + 8 + size));
    at += 8 + size + (size % 2);
  }
  const [format, data, loop] = [chunks.get("fmt "), chunks.get("data"), chunks.get("smpl")];
  // Only samples of 16 bits are taken; other files are reported as broken.
  if (wav.toString("latin1", 0, 4) !== "RIFF" || !format || !data || format.readUInt16LE(14) !== 16) return null;
  // In a `smpl` chunk the first loop begins at byte 36, with its start at 44 and its end at 48,
  // hence the 52 bytes. Further loops are ignored.
  const loops =
    loop && loop.length >= 52 && loop.readUInt32LE(28) > 0
      ? `loop_mode = 1\nloop_begin = ${loop.readUInt32LE(44)}\nloop_end = ${loop.readUInt32LE(48)}\n`
      : "";
  const stereo = format.readUInt16LE(2) === 2;
  return resource(
    "AudioStreamWAV",
    data,
    `format = 1\n${loops}mix_rate = ${format.readUInt32LE(4)}\nstereo = ${stereo}\n`,
  );
}

/**
 * A script without `class_name` gives an empty list, which `flatMap` drops. `class_name Enemy
 * extends Node2D` on one line gives both names; without `extends` the base is GDScript's default.
 */
function classEntry(path: string, script: string): string[] {
  const name = /^\s*class_name\s+(\w+)/m.exec(script)?.[1];
  if (!name) return [];
  const base = /(?:^|\s)extends\s+(\w+)/m.exec(script)?.[1] ?? "RefCounted";
  return [
    `{\n"base": &"${base}",\n"class": &"${name}",\n"icon": "",\n"is_abstract": ${/^@abstract\b/m.test(script)},\n` +
      `"is_tool": ${/^@tool\b/m.test(script)},\n"language": &"GDScript",\n"path": "res://${path}"\n}`,
  ];
}

const PACK_HEAD = 112;

/** All files in one, as the engine's program for the web takes a game. */
export function packed(files: ProjectFiles): Buffer {
  const contents: Buffer[] = [];
  const index: Buffer[] = [];
  let at = 0;
  for (const [path, content] of files) {
    const name = Buffer.from(path);
    // An entry is the path's length, the path filled up to a multiple of 4, and 36 bytes.
    // `main.gd` has 7 bytes, so 8 are kept and written as its length, and the numbers start at 12
    // of 48.
    const entry = Buffer.alloc(4 + Math.ceil(name.length / 4) * 4 + 36);
    const numbers = entry.length - 36;
    entry.writeUInt32LE(numbers - 4);
    name.copy(entry, 4);
    // The offset counts from the first content, not from the start of the pack; the head says
    // where that is.
    entry.writeBigUInt64LE(BigInt(at), numbers);
    entry.writeBigUInt64LE(BigInt(content.length), numbers + 8);
    createHash("md5")
      .update(content)
      .digest()
      .copy(entry, numbers + 16);
    index.push(entry);
    // Fills up to a multiple of 16: 20 bytes get 12 more, 32 or none get nothing.
    const padding = Buffer.alloc(-content.length & 15);
    contents.push(content, padding);
    at += content.length + padding.length;
  }
  const head = Buffer.alloc(PACK_HEAD);
  head.write("GDPC");
  const [format, fromStartOfPack] = [3, 2];
  for (const [n, value] of [format, 4, 6, 0, fromStartOfPack].entries()) head.writeUInt32LE(value, 4 + 4 * n);
  head.writeBigUInt64LE(BigInt(PACK_HEAD), 24);
  // The index starts with its count right behind the contents, so this needs the final `at`.
  head.writeBigUInt64LE(BigInt(PACK_HEAD + at), 32);
  const count = Buffer.alloc(4);
  count.writeUInt32LE(files.size);
  return Buffer.concat([head, ...contents, count, ...index]);
}
