/*
 * Checks the texts that a game's project is made of by comparing strings, without a game folder.
 * Single values and key names come first, then the whole of `project.godot` as `projectGodot` puts
 * it together, then file names, export presets and the page of a web build. The tests of
 * `projectGodot` share one default config and spread their changes over it, so none depends on
 * what another did.
 */
import { expect, test } from "vitest";
import { defaultConfig, keycode } from "./config.ts";
import { exportPresets, withPreviewControls } from "./export-presets.ts";
import { parseSettingLine, projectGodot } from "./project-file.ts";
import { type GodotValue, gd, macAppName, serialize, windowsExeName } from "./values.ts";

// Numbers are cut to six decimals: 0.1 + 0.2 becomes 0.3, and -0.0000001 would be "-0" without the
// fallback to 0. In the colour, 0x80 is 128 / 255 = 0.501961, and the alpha that isn't given
// counts as ff, so 1.
test.each<[GodotValue, string]>([
  [{}, "{}"],
  [{ a: [] }, '{\n"a": []\n}'],
  ['say "hi"\n\tC:\\', '"say \\"hi\\"\\n\\tC:\\\\"'],
  [0.1 + 0.2, "0.3"],
  [-0.0000001, "0"],
  [gd.color("#ff8000"), "Color(1, 0.501961, 0, 1)"],
  [gd.object("InputEventKey", { physical_keycode: 32 }), 'Object(InputEventKey,"physical_keycode":32)'],
])("%j is written as Godot reads it", (value, text) => {
  expect(serialize(value)).toBe(text);
});

// Case and blanks around a name don't matter. "constructor" is here because every plain object
// inherits a property of that name: a careless lookup would find it.
test.each<[string, number | null]>([
  [" ESC ", 4194305],
  ["a", 65],
  ["7", 55],
  ["f12", 4194343],
  ["f13", null],
  ["constructor", null],
])("the key %j has the code %j", (name, code) => {
  expect(keycode(name)).toBe(code);
});

const config = defaultConfig("3 Little Pigs");

test("a project's settings are the game's, then the kit's and the design's", () => {
  // It bears the harness's own name, so `projectGodot` drops it and puts the studio's path last in
  // the list.
  const harness = { name: "PlumoraHarness", path: "res://own.gd" };
  const text = projectGodot(
    { ...config, autoloads: [harness, { name: "Save", path: "game/save.gd" }] },
    {
      kitAutoloads: [{ name: "Db", path: "res://kit/autoload/db.gd" }],
      settings: ['display/window/stretch/mode="viewport"', 'layer_names/2d_physics/layer_1="ground=0"'],
    },
  );
  expect(text).toContain(
    '[autoload]\n\nDb="*res://kit/autoload/db.gd"\nSave="*res://game/save.gd"\nPlumoraHarness="*res://plumora/harness.gd"\n',
  );
  // A setting line replaces the config's value under the same key; a second match would mean that
  // both were written.
  expect(text.match(/window\/stretch\/mode=.*/g)).toEqual(['window/stretch/mode="viewport"']);
  // No section has this name yet, so it is added after all others, at the very end of the text.
  expect(text).toMatch(/\n\[layer_names\]\n\n2d_physics\/layer_1="ground=0"\n$/);
});

test("an action has all that its entries give it", () => {
  const go = { action: "go", keys: ["A"] };
  // "A" is listed twice but gives one event, and keys come before mouse buttons.
  const text = projectGodot({ ...config, input: [go, { action: "go", keys: ["A", "B"], mouseButtons: [1] }] });
  expect(text.match(/^go=/gm)).toHaveLength(1);
  expect(text.match(/"physical_keycode":\d+|"button_index":\d+/g)).toEqual([
    '"physical_keycode":65',
    '"physical_keycode":66',
    '"button_index":1',
  ]);
});

test.each<[Partial<typeof config>, string]>([
  [{ input: [{ action: " " }] }, "an input action needs a name"],
  [{ input: [{ action: "jump", keys: ["numpad 1"] }] }, 'unknown key "numpad 1" for action jump'],
  [{ clearColor: "red" }, "invalid colour red"],
  [{ autoloads: [{ name: "My Save", path: "res://save.gd" }] }, '"My Save" isn\'t one'],
])("what can't be in a project is refused: %j", (wrong, why) => {
  expect(() => projectGodot({ ...config, ...wrong })).toThrow(why);
});

test.each(["", "a=1", "/a=1", "a/=1", "a/b"])("%j is no setting", (line) => {
  expect(() => parseSettingLine(line)).toThrow("isn't <section>/<key>=<value>");
});

test("what a game becomes is named after it, as far as a system allows", () => {
  expect([windowsExeName("A/B: C?"), windowsExeName("???"), macAppName("A/B: C?")]).toEqual([
    "AB C.exe",
    "game.exe",
    "AB C?.app",
  ]);
  // Each of these letters takes 3 bytes: of the 200 that a name may have, 66 letters fill 198, and
  // the broken one after them is dropped.
  expect(macAppName("龍".repeat(100))).toBe(`${"龍".repeat(66)}.app`); // no disk takes 300 bytes
  expect(exportPresets("3 Little Pigs")).toContain('bundle_identifier="com.plumora.game-3-little-pigs"');
  expect(exportPresets("…")).toContain('bundle_identifier="com.plumora.game"');
});

test("a web build's page gets the studio's script once, in place of an older one", () => {
  const page = (script: string) => `<head><script src="x.js"></script>${script}</head><body></body>`;
  const made = withPreviewControls(page(""));
  expect(made).toMatch(/^<head><script src="x.js"><\/script><script>.*plumora:started.*<\/script>\n<\/head>/s);
  expect(withPreviewControls(made)).toBe(made);
  // The page's own "$&" must survive: in a replacement text, `String.replace` would take it for
  // the matched part.
  const older = withPreviewControls(page('<script>let a = "$&";</script><script>post("plumora:started")</script>'));
  expect(older.match(/plumora:started/g)).toHaveLength(1);
  expect(older).toContain('let a = "$&"');
  expect(withPreviewControls("<p>no head</p>")).toBe("<p>no head</p>");
});
