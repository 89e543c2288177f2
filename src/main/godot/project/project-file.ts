import { type Fields, recordOf } from "../../../shared/record.ts";
import { GODOT_VERSION } from "../engine/godot-install.ts";
import { defaultConfig, GameConfig, keycode } from "./config.ts";
import { HARNESS_NAME, settingIn } from "./others-settings.ts";
import { configFile, type GodotValue, gd, type Section } from "./values.ts";

const HEADER = `; Engine configuration file.
; Written by Plumora Engine from .plumora/game.json; edit that (or use configure_project) instead.`;

/** What a run of the studio's may put below user:// to change settings for that run alone; a player has no such file. */
export const RUN_SETTINGS = "run.cfg";

const HARNESS = { name: HARNESS_NAME, path: "res://plumora/harness.gd" };

/** What the design and an older game's kit add to the settings. */
export type ProjectExtras = {
  kitAutoloads?: { name: string; path: string }[];
  /** Lines of the form section/key=value, the value as Godot writes it. */
  settings?: string[];
};

/** The text of `project.godot`. Throws, in words for whoever configures the game, when something can't be in it. */
export function projectGodot(config: GameConfig, { kitAutoloads = [], settings = [] }: ProjectExtras = {}): string {
  const { name, viewport, window } = config;
  const color = gd.color(config.clearColor);
  const sections: Section[] = [
    { values: new Map([["config_version", 5]]) },
    section("application", {
      "config/name": name,
      "run/main_scene": resourcePath(config.mainScene),
      "config/features": gd.strings([GODOT_VERSION.split(".", 2).join("."), "GL Compatibility"]),
      "config/icon": "res://icon.png",
      "config/project_settings_override": `user://${RUN_SETTINGS}`,
      ...savesIn(config),
      "boot_splash/show_image": false,
      "boot_splash/bg_color": color,
    }),
    { name: "autoload", values: autoloads([...kitAutoloads, ...config.autoloads]) },
    section("display", {
      "window/size/viewport_width": viewport.width,
      "window/size/viewport_height": viewport.height,
      ...(window && {
        "window/size/window_width_override": window.width,
        "window/size/window_height_override": window.height,
      }),
      "window/stretch/mode": config.stretch,
      "window/stretch/aspect": "expand",
    }),
    // Uncompressed: the engine's lossy default is heard in music.
    section("importer_defaults", { wav: { "compress/mode": 0 } }),
    { name: "input", values: inputs(config.input) },
    section("rendering", {
      "renderer/rendering_method": "gl_compatibility",
      "renderer/rendering_method.mobile": "gl_compatibility",
      "textures/canvas_textures/default_texture_filter": config.pixelArt ? 0 : 1,
      // The macOS export is refused without it. No picture is imported in that form.
      "textures/vram_compression/import_etc2_astc": true,
      "environment/defaults/default_clear_color": color,
    }),
  ];
  for (const line of settings) {
    const { section: name, key, value } = parseSettingLine(line);
    const there = sections.find((section) => section.name === name);
    if (there) there.values.set(key, gd.raw(value));
    else sections.push({ name, values: new Map([[key, gd.raw(value)]]) });
  }
  return configFile(sections, HEADER);
}

/** The engine's own folder for games, as Linux and the web spell it. Other systems take both spellings for the same. */
const GAMES = "godot/app_userdata";

/** As the engine makes a title the name of a folder. */
function folderName(title: string): string {
  return title
    .trim()
    .replace(/[\\/:*?"<>|]/g, "-")
    .replace(/\.+$/, "");
}

function savesIn({ name, saves }: GameConfig): Record<string, GodotValue> {
  const folder = folderName(saves?.folder ?? "");
  if (folder === "" || folder === folderName(name) || folder.includes("..")) return {}; // which it writes otherwise in a path
  return { "config/use_custom_user_dir": true, "config/custom_user_dir_name": `${GAMES}/${folder}` };
}

/** Where the engine keeps what a game saves, below the folder that a system has for such data. */
export function savesFolder(projectText: string): string {
  const text = (key: string) => settingIn(projectText, "application", key) ?? "";
  const isCustom = /^config\/use_custom_user_dir=true$/m.test(projectText);
  const custom = isCustom
    ? text("config/custom_user_dir_name")
        .trim()
        .replace(/[:*?"<>|]|\.\./g, "-")
    : "";
  return custom || `${GAMES}/${folderName(text("config/name")) || "[unnamed project]"}`;
}

/**
 * A game's stored settings, over the default ones. People edit them by hand, and every preparation writes them anew: of a list
 * only the entries that can't be used are left out.
 */
export function readConfig(stored: unknown, name: string): GameConfig {
  const defaults = defaultConfig(name);
  const isUsable = (field: string, value: unknown) => {
    try {
      projectGodot(GameConfig.parse({ ...defaults, [field]: value }));
      return true;
    } catch {
      return false;
    }
  };
  const config: Fields = { ...recordOf(stored) };
  for (const field of Object.keys(GameConfig.shape)) {
    const value = config[field];
    if (Array.isArray(value)) config[field] = value.filter((entry) => isUsable(field, [entry]));
    if (!isUsable(field, config[field])) delete config[field];
  }
  return { ...defaults, ...config };
}

function section(name: string, values: Record<string, GodotValue>): Section {
  return { name, values: new Map(Object.entries(values)) };
}

/** By name, the harness last: it must find the others there. */
function autoloads(listed: readonly { name: string; path: string }[]): Map<string, GodotValue> {
  const values = new Map<string, GodotValue>();
  for (const { name, path } of [...listed.filter(({ name }) => name !== HARNESS.name), HARNESS]) {
    if (!/^[A-Za-z_]\w*$/.test(name)) throw new Error(`an autoload's name is an identifier, and "${name}" isn't one`);
    values.set(name, `*${resourcePath(path)}`); // the star makes it a name that every script knows
  }
  return values;
}

function resourcePath(path: string): string {
  return /^(res|uid):\/\//.test(path) ? path : `res://${path}`;
}

/** Keyboard and mouse may be listed apart: an action has all that any entry gives it. */
function inputs(listed: GameConfig["input"]): Map<string, GodotValue> {
  const actions = new Map<string, GameConfig["input"][number]>();
  for (const { action, keys = [], mouseButtons = [] } of listed) {
    if (action.trim() === "") throw new Error("an input action needs a name");
    const known = actions.get(action);
    actions.set(action, {
      action,
      keys: [...new Set([...(known?.keys ?? []), ...keys])],
      mouseButtons: [...new Set([...(known?.mouseButtons ?? []), ...mouseButtons])],
    });
  }
  return new Map([...actions].map(([action, binding]) => [action, inputEvents(binding)]));
}

function inputEvents({ action, keys = [], mouseButtons = [] }: GameConfig["input"][number]): GodotValue {
  const pressed = keys.map((key) => {
    const code = keycode(key);
    if (code === null) throw new Error(`unknown key "${key}" for action ${action}`);
    return gd.object("InputEventKey", { physical_keycode: code });
  });
  const clicked = mouseButtons.map((button) => gd.object("InputEventMouseButton", { button_index: button }));
  return { deadzone: 0.2, events: [...pressed, ...clicked] };
}

export function parseSettingLine(line: string): { section: string; key: string; value: string } {
  const [path = "", ...value] = line.split("=");
  const [section = "", ...key] = path.trim().split("/");
  if (value.length === 0 || section === "" || key.length === 0 || key.at(-1) === "") {
    throw new Error(`project setting "${line}" isn't <section>/<key>=<value>`);
  }
  return { section, key: key.join("/"), value: value.join("=").trim() };
}
