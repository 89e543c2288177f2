// People open their game in the engine's own editor as well: they name layers, tune the physics, add translations and
// platforms there. The studio writes both settings files anew all the time, so it takes over what it has no values for itself.

/**
 * Sections of `project.godot` that are the studio's, also while it has nothing to write in them. The editor's plugins are
 * among them: they would run at every import of the studio's, and a broken one would keep the game from being built.
 */
const OWN = new Set([
  "application",
  "autoload",
  "display",
  "editor_plugins",
  "importer_defaults",
  "input",
  "rendering",
]);

/** What a merge leaves that isn't finished. No engine could read it. */
const CONFLICT = /^(<{7}|={7}|>{7})/m;

/** The sections of a `project.godot` that aren't the studio's. */
export function othersSections(text: string): string[] {
  return piecesOf(text, /^(?=\[\w+\]$)/m).filter((section) => {
    const name = /^\[(\w+)\]\n/.exec(section)?.[1];
    return name !== undefined && !OWN.has(name);
  });
}

/** The text of a `project.godot`, with the sections of the earlier one that are the user's. */
export function withOthersSections(text: string, before: string): string {
  const kept = othersSections(before).filter(
    (section) => !text.includes(`\n${section.slice(0, section.indexOf("\n"))}\n`),
  );
  return [text, ...kept].join("\n");
}

/** The text of an `export_presets.cfg`, with the platforms of the earlier one that are the user's. */
export function withOthersPresets(text: string, before: string): string {
  const each = /^(?=\[preset\.\d+\]$)/m;
  const nameOf = (preset: string) => /^\[preset\.\d+\]\n\s*name="(.*)"\n/.exec(preset)?.[1];
  const own = piecesOf(text, each);
  const names = new Set(own.map(nameOf));
  const kept = piecesOf(before, each).filter((preset) => nameOf(preset) !== undefined && !names.has(nameOf(preset)));
  const numbered = kept.map((preset, n) => preset.replace(/^\[preset\.\d+/gm, `[preset.${own.length + n}`));
  return [text, ...numbered].join("\n");
}

function piecesOf(text: string, each: RegExp): string[] {
  const pieces = text.replaceAll("\r\n", "\n").split(each);
  return pieces.filter((piece) => !CONFLICT.test(piece)).map((piece) => `${piece.trim()}\n`);
}
