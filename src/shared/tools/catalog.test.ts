import { describe, expect, test } from "vitest";
import { z } from "zod";
import { activityLabel, MCP_SPECS, specByName, TOOL_CATALOG } from "./catalog.ts";
import { byName } from "./tool.ts";

test("an AI app is offered every tool but those of rigs, snapshots and the chat's own questions", () => {
  const names = TOOL_CATALOG.map(({ name }) => name);
  expect(new Set(names).size).toBe(79);
  const served = new Set(MCP_SPECS.map(({ name }) => name));
  expect(names.filter((name) => !served.has(name))).toEqual([
    "ask_user",
    "make_snapshot",
    "redraw_snapshot",
    "use_snapshot",
    "set_rig",
    "set_rig_animation",
    "remove_rig_animation",
    "generate_rig",
    "fit_rig",
  ]);
});

test.each([
  [" KNIGHT ", 0],
  ["Levels", 1],
  ["hidden", undefined],
  [undefined, 2],
])("an AI names %j and means item %j", (name, index) => {
  const items = [{ name: "Knight" }, { title: "levels" }, { name: "", title: "hidden" }];
  expect(byName(items, name)).toBe(index === undefined ? undefined : items[index]);
});

type Schema = {
  type?: string;
  enum?: unknown[];
  properties?: Record<string, Schema>;
  required?: string[];
  items?: Schema;
  minItems?: number;
  minimum?: number;
  pattern?: string;
};

/** The smallest value that a schema takes: what is required, and with `records` the empty records and lists around it. */
function smallest(schema: Schema, records: boolean): unknown {
  if (schema.enum) return schema.enum[0];
  if (schema.type === "array")
    return Array(schema.minItems ?? (records ? 1 : 0)).fill(smallest(schema.items ?? {}, records));
  if (schema.type === "object") {
    const fields = Object.entries(schema.properties ?? {}).filter(
      ([name, { type }]) => schema.required?.includes(name) || (records && (type === "object" || type === "array")),
    );
    return Object.fromEntries(fields.map(([name, field]) => [name, smallest(field, records)]));
  }
  if (schema.type === "string") return schema.pattern?.startsWith("^#") ? "#123456" : "ab";
  return schema.type === "boolean" ? true : Math.max(1, schema.minimum ?? 1);
}

test.each([
  { specs: TOOL_CATALOG, records: false },
  { specs: MCP_SPECS, records: true },
])("an input comes out of its check as it was sent: no default joins it (records: $records)", ({ specs, records }) => {
  for (const { name, input } of specs) {
    const sent = smallest(z.toJSONSchema(input, { io: "input" }) as Schema, records);
    expect(input.parse(sent), name).toEqual(sent);
  }
});

describe("what the chat says of a call", () => {
  test.each([
    ["get_guide", { topic: "story" }, "Read the “story” guide"],
    ["get_guide", {}, "Read the guide"],
    ["ask_user", { questions: [{}] }, "Asked 1 question"],
    ["ask_user", {}, "Asked 0 questions"],
    ["read_wiki", { page: "a.md", section: "Roll" }, "Read “Roll” in the game wiki"],
    ["find", { query: "x".repeat(61) }, `Searched for “${"x".repeat(60)}”`],
    ["set_style", { preset: "painted", camera: "side", line: "" }, "Style · hand-painted, side view camera, art bible"],
    ["set_style", { fit: 1, camera: "constructor" }, "Style · updated"],
    [
      "set_scale",
      { view: "medium", player: {}, timeToApex: 1, abilities: [] },
      "Style · scale · medium view, player size, movement, 0 abilities",
    ],
    ["set_scale", {}, "Style · scale set"],
    ["set_art_models", { artist: "quorvel-2.0-high" }, "Style · art models · artist Quorvel 2.0 High"],
    ["add_objects", { objects: [{ name: "Knight" }, {}, { name: "Bat" }] }, "Objects · added Knight, Bat"],
    ["remove_objects", { ids: ["a"] }, "Objects · removed an object"],
    ["remove_objects", { ids: ["a", "b"] }, "Objects · removed 2 objects"],
    ["add_stage", { stage: "autotile" }, "Objects · added the Autotile stage"],
    ["keep_as_is", { stage: "mechanics" }, "Objects · kept a stage as it is"],
    [
      "attach_image",
      { imageId: "a", objectId: "b", asStyleReference: true },
      "Style · added your image as a reference",
    ],
    ["write_character", { key: "old_smith" }, "Story · wrote “old_smith”"],
    ["remove_content", { kind: "sound", key: "jump" }, "Story · removed sound “jump”"],
    ["generate_sounds", { keys: [] }, "Objects · made sounds"],
    [
      "generate_terrain_art",
      { tiles: ["grass", "d".repeat(30)] },
      `Objects · terrain art for grass, ${"d".repeat(24)}`,
    ],
    ["play_do", { do: "wait", seconds: 0.5, on: "Start" }, "Game · waited 0.5s"],
    ["play_do", { do: "hover", on: "Shop", key: "A" }, "Game · pointed at Shop"],
    ["play_start", { from: "last", start: "forest" }, "Game · went back to a playtest"],
    ["run_game", { seconds: 10, scenario: { title: "shop opens" } }, "Game · ran a playtest “shop opens”"],
    ["write_level", {}, "write level"],
  ])("%s %j", (name, input, label) => {
    expect(activityLabel(name, input)).toBe(label);
  });

  test.each([
    [{ ok: true, text: "Made 3 images.\nKnight failed: no" }, "made 3 images (1 failed)"],
    [{ ok: true, text: "Made 1 image." }, "made 1 image"],
    [{ ok: true, text: "Still being made: Knight" }, "images still being made"],
    [{ ok: false, error: "no" }, "made 0 images"],
    [{ ok: true, data: [{ ok: true }, {}] }, "made 1 image (1 failed)"],
  ])("of pictures, by the answer %j", (output, made) => {
    expect(activityLabel("generate_object_images", {}, output)).toBe(`Objects · ${made}`);
  });

  const odd = [31.337, true, null, [31.337], { name: 31.337, ok: 31.337 }, [{ name: 31.337, key: 31.337 }, null]];
  const texts = ["constructor", "__proto__", "😀".repeat(3000)];
  test.each([...odd, ...texts])("nothing odd gets into it (case %#)", (value) => {
    for (const { name, input, activity } of TOOL_CATALOG) {
      const wrong = Object.entries(input.shape).filter(([, field]) => !field.safeParse(value).success);
      const sent = Object.fromEntries([...wrong.map(([field]) => field), "name"].map((field) => [field, value]));
      for (const said of [activity.label(sent), activity.label({}, value), activity.detail?.(sent) ?? ""]) {
        expect(said, name).not.toMatch(/31\.337|true|null|undefined|NaN|\[object|function|native/);
        expect(said.length, name).toBeLessThan(150);
        expect(() => encodeURIComponent(said), `${name}: half an emoji`).not.toThrow();
      }
    }
  });

  test("a call that a tool can't tell of is shown by the tool's title", () => {
    const trap = {
      get topic() {
        throw new Error("odd");
      },
    };
    expect(activityLabel("get_guide", trap)).toBe(specByName("get_guide")?.title);
  });
});
