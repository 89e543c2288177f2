import { configFile, gd, type Section, serialize } from "./values.ts";

// People open their game in the engine's own editor as well: they add autoloads, actions and platforms there, name layers, tune
// the physics. The studio writes both settings files anew all the time. Key by key, what isn't as it wrote it last is the user's.

/** The script that talks with the studio. In a player's copy it does nothing. */
export const HARNESS_NAME = "PlumoraHarness";

/** By section, its keys with their values as they are written. */
type Settings = Map<string, Map<string, string>>;

/** What the design or the studio's own work needs as the studio has it. */
const NEEDED = [
  /^\/config_version$/,
  /^application\/config\/(name|features|project_settings_override)$/,
  /^display\/window\/(size\/(viewport|window)_|stretch\/)/,
  /^rendering\/(renderer\/|textures\/canvas_textures\/default_texture_filter|textures\/vram_compression\/import_etc2)/,
  // The editor's plugins would run at every import of the studio's, and a broken one would keep the game from being built.
  /^editor_plugins\//,
  // In a platform: where it goes, what the game's page tells the studio, and programs that others may have named.
  /^preset\/(name|platform|runnable|export_path)$/,
  /^preset\.options\/(custom_template|ssh_remote_deploy|variant|html\/head_include)/,
];

/** What the game's own settings say, too: when they change, they count. */
const CONFIGURED =
  /^(application\/(run\/main_scene|boot_splash\/bg_color)$|rendering\/environment\/defaults\/|autoload\/)/;

/** What a merge leaves that isn't finished. No engine could read it. */
const CONFLICT = /^(<{7}|>{7}) /;

function readSettings(text: string): Settings {
  const settings: Settings = new Map();
  const unfinished = new Set<string>();
  let section = "";
  let open: { key: string; value: string } | null = null;
  for (const line of text.replaceAll("\r\n", "\n").split("\n")) {
    if (CONFLICT.test(line)) {
      unfinished.add(section);
      open = null;
      continue;
    }
    const name = open ? undefined : /^\[([^\]]+)\]$/.exec(line)?.[1]; // a text's lines can look like one
    section = name ?? section;
    const [, key = "", value = ""] = /^("(?:\\.|[^"\\])*"|[^\s;="[][^=]*?)\s*=\s*(.*)$/.exec(line) ?? [];
    if (open) open.value += `\n${line}`;
    else if (key) open = { key: unquoted(key) ?? key, value };
    if (!open || !isWhole(open.value)) continue;
    const values = settings.get(section) ?? new Map<string, string>();
    settings.set(section, values.set(open.key, open.value.trim()));
    open = null;
  }
  for (const name of unfinished) settings.delete(name);
  return settings;
}

function unquoted(text: string | undefined): string | null {
  return text?.startsWith('"') ? text.slice(1, -1).replace(/\\(.)/gs, "$1") : null;
}

const TEXT = /"(?:\\.|[^"\\])*"/gs;

/** Whether no text and no bracket is still open at a value's end. */
function isWhole(value: string): boolean {
  const rest = value.replace(TEXT, "");
  const count = (marks: RegExp) => rest.match(marks)?.length ?? 0;
  return !rest.includes('"') && count(/[([{]/g) <= count(/[)\]}]/g);
}

/** The same for what the engine takes for the same: its editor has blanks and decimals of its own. */
function plain(value: string | undefined): string | undefined {
  const parts = value?.match(/"(?:\\.|[^"\\])*"|-?\d[\w.+-]*|[^\s"]/gs);
  return parts?.map((part) => (/^-?\d/.test(part) ? `${Math.round(Number(part) * 1000) / 1000}` : part)).join(" ");
}

/** An action's events as they are written, by what has to be pressed for each. */
function eventsOf(action: string | undefined): Map<string, string> {
  const events = action?.match(/Object\((?:"(?:\\.|[^"\\])*"|\([^()]*\)|[^()"])*\)/gs) ?? [];
  return new Map(
    events.map((event) => {
      const pressed = event.matchAll(/"((?:physical_)?keycode|button_index|axis|axis_value|\w+_pressed)":\s*([^,)]+)/g);
      const parts = [...pressed].filter(([, , value = ""]) => !/^(0|0\.0|false)$/.test(value.trim()));
      const told = parts.map(([, name, value = ""]) => `${name} ${plain(value)}`).sort();
      return [[/^Object\((\w+)/.exec(event)?.[1], ...told].join(" "), event];
    }),
  );
}

function deadzoneOf(action: string | undefined): string | undefined {
  return plain(/"deadzone":\s*([\d.]+)/.exec(action ?? "")?.[1]);
}

/** What the user has done to an action, as a text that tells it from anything else. */
function changesOf(there: string, last: string | undefined): string {
  const [now, before] = [eventsOf(there), eventsOf(last)];
  const added = [...now.keys()].filter((event) => !before.has(event)).map((event) => `+ ${event}`);
  const removed = [...before.keys()].filter((event) => !now.has(event)).map((event) => `- ${event}`);
  const deadzone = last !== undefined && deadzoneOf(there) === deadzoneOf(last) ? [] : [`${deadzoneOf(there)}`];
  return [...added, ...removed, ...deadzone].sort().join("\n");
}

/** What the studio would write for an action, with the user's buttons and without the keys that they took away. */
function joinedAction(text: string, there: string, last: string | undefined): string {
  if (changesOf(there, last) === "") return text;
  const [own, now, before] = [eventsOf(text), eventsOf(there), eventsOf(last)];
  const stays = [...own].filter(([event]) => now.has(event) || !before.has(event));
  const added = [...now].filter(([event]) => !before.has(event) && !own.has(event));
  const isSet = deadzoneOf(there) !== deadzoneOf(last);
  const deadzone = (isSet ? deadzoneOf(there) : deadzoneOf(text)) ?? "0.2";
  return `{\n"deadzone": ${deadzone},\n"events": [${[...stays, ...added].map(([, event]) => event).join(", ")}]\n}`;
}

/** What an export takes along: the texts that the game reads by now, with what the user has added and without what they took out. */
function joinedFilter(text: string, there: string, last: string | undefined): string {
  const [own = [], now = [], before = []] = [text, there, last].map((value) =>
    (unquoted(value) ?? "").split(",").flatMap((part) => part.trim() || []),
  );
  const stays = own.filter((part) => now.includes(part) || !before.includes(part));
  const added = now.filter((part) => !before.includes(part) && !own.includes(part));
  return serialize([...stays, ...added].join());
}

type Change = { section: string; key: string; value: string | undefined; path: string };

/** Where a settings file differs from what the studio last wrote there, apart from what is the studio's in any case. */
function usersChanges(there: Settings, last: Settings): Change[] {
  const changes: Change[] = [];
  for (const section of new Set([...there.keys(), ...last.keys()])) {
    const [now, before] = [there.get(section), last.get(section)];
    // The editor leaves out what is as the engine has it. An action or a script that the game's code counts on comes back.
    const isUsers = /^preset\./.test(section) && !before; // a platform of theirs
    const isChoice = now !== undefined && !["input", "autoload"].includes(section);
    for (const key of new Set([...(now?.keys() ?? []), ...(isChoice && before ? before.keys() : [])])) {
      const path = `${section.replace(/^preset\.\d+/, "preset")}/${key}`;
      const value = now?.get(key);
      const known = before?.get(key);
      const isSame =
        section === "input" && value
          ? changesOf(value, known) === "" && known !== undefined
          : plain(value) === plain(known);
      if (!isSame && (isUsers || !NEEDED.some((needed) => needed.test(path))))
        changes.push({ section, key, value, path });
    }
  }
  return changes;
}

/** A text in a `project.godot`, as its editor shows it; null when it isn't set. */
export function settingIn(text: string, section: string, key: string): string | null {
  return unquoted(readSettings(text).get(section)?.get(key));
}

/** What the user has set in a `project.godot`, each as a text that tells it from anything else. */
export function usersSettings(there: string, last: string): string[] {
  const known = readSettings(last);
  return usersChanges(readSettings(there), known).map(({ section, key, value, path }) => {
    const told = section === "input" && value ? changesOf(value, known.get(section)?.get(key)) : plain(value);
    return `${path}=${told ?? ""}\n`;
  });
}

/**
 * The settings that the studio writes, with the user's. `last`: as it last wrote them. `isThere` tells whether the file that a
 * value names is in the game: without a script that was set to start with it, no other compiles any more.
 */
function joined(settings: Settings, there: Settings, last: Settings, isThere: (value: string) => boolean): Settings {
  for (const { section, key, value, path } of usersChanges(there, last)) {
    const values = settings.get(section) ?? new Map<string, string>();
    const own = values.get(key);
    const known = last.get(section)?.get(key);
    if (section === "input" && value) {
      if (own === undefined && known !== undefined) continue; // the game's settings don't have it any more
      put(values, key, own === undefined ? value : joinedAction(own, value, known), there.get(section));
    } else {
      if (CONFIGURED.test(path) && plain(own) !== plain(known)) continue;
      if (/^(autoload|application\/run\/main_scene$)/.test(path) && !(value && isThere(value))) continue;
      if (value === undefined) values.delete(key);
      else if (path === "preset/include_filter" && own) values.set(key, joinedFilter(own, value, known));
      else put(values, key, value, there.get(section));
    }
    settings.set(section, values);
  }
  return settings;
}

/** Behind the key that it stood behind: scripts start in this order. */
function put(
  values: Map<string, string>,
  key: string,
  value: string,
  there: ReadonlyMap<string, string> = new Map(),
): void {
  if (values.has(key)) return void values.set(key, value);
  const order = [...there.keys()];
  const before = order.slice(0, order.indexOf(key)).findLast((name) => values.has(name));
  const entries = [...values];
  const at = before === undefined ? 0 : entries.findIndex(([name]) => name === before) + 1;
  values.clear();
  for (const [name, text] of [...entries.slice(0, at), [key, value] as const, ...entries.slice(at)])
    values.set(name, text);
}

function written(settings: Settings, header?: string): string {
  const sections = [...settings].map(([name, values]): Section => {
    const raw = [...values].map(([key, value]) => [key, gd.raw(value)] as const);
    return { ...(name && { name }), values: new Map(raw) };
  });
  return configFile(sections, header);
}

/** What the studio has values for counts as its own in a game of an earlier one, which noted nothing. */
function knownIn(own: Settings, there: Settings): Settings {
  return new Map(
    [...own].map(([section, values]) => {
      const found = [...values].flatMap(([key, value]) => {
        const now = there.get(section)?.get(key);
        const isSame = section === "input" || key === "config/icon"; // whatever the game's design was then
        return now === undefined ? [] : [[key, isSame ? value : now] as const];
      });
      return [section, new Map(found)];
    }),
  );
}

/**
 * The text of a `project.godot`, with what the user has set in the earlier one. `last`: as the studio alone wrote it last.
 * `isThere` tells whether the file that a value names is in the game.
 */
export function withUsersSettings(
  text: string,
  before: string,
  last: string | undefined,
  isThere: (value: string) => boolean,
): string {
  const [own, there] = [readSettings(text), readSettings(before)];
  const known = last === undefined ? knownIn(own, there) : readSettings(last);
  const settings = joined(own, there, known, isThere);
  const started = settings.get("autoload");
  const harness = started?.get(HARNESS_NAME);
  if (started && harness !== undefined) {
    started.delete(HARNESS_NAME); // it must find the others there
    started.set(HARNESS_NAME, harness);
  }
  return written(settings, /^(;.*\n)+/.exec(text)?.[0]);
}

/** The text of an `export_presets.cfg`, with the user's platforms, and what they have set in the studio's. */
export function withUsersPresets(text: string, before: string, last: string | undefined): string {
  const numbers = new Map<string, number>();
  const numbered = (settings: Settings): Settings => {
    const sections = [...settings].flatMap(([section, values]) => {
      const [, number, rest = ""] = /^preset\.(\d+)(.*)$/.exec(section) ?? [];
      const name = settings.get(`preset.${number}`)?.get("name");
      if (name === undefined) return [];
      if (!numbers.has(name)) numbers.set(name, numbers.size);
      return [[`preset.${numbers.get(name)}${rest}`, values] as const];
    });
    return new Map(sections);
  };
  const [own, there] = [text, before].map((one) => numbered(readSettings(one))) as [Settings, Settings];
  const known = last === undefined ? knownIn(own, there) : numbered(readSettings(last));
  return written(joined(own, there, known, () => true));
}
