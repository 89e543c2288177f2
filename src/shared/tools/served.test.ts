/*
 * Holds what AI agents are told of the tools to the limits of the programs that pass it on. One
 * list, served as a studio chat gets it, is made at load and read by every test but the last,
 * which calls servedTools again for different clients. inCodex imitates what one program does to a
 * schema, so that its size can be measured. Other tests read the texts themselves for prices,
 * summaries and names of tools that aren't offered.
 */
import { expect, test } from "vitest";
import { TOOL_CATALOG } from "./catalog.ts";
import { type ServedTool, servedTools, summaryOf } from "./served.ts";

const tools = servedTools({ chat: true });
const names = new Set(tools.map(({ name }) => name));

/** Codex hands its models nothing else, and Gemini refuses whole chats over tuples and references. */
const KEPT = ["type", "description", "enum", "properties", "required", "items", "minItems"];
const TOLD_IN_WORDS = ["minimum", "maximum", "minLength", "maxLength", "maxItems", "pattern"];

/** A schema as Codex hands it on. */
function inCodex(schema: object): object {
  return Object.fromEntries(
    Object.entries(schema).flatMap(([key, value]) => {
      // The limits have to go before the check below, which fails on a keyword in neither list,
      // such as $ref.
      if (TOLD_IN_WORDS.includes(key)) return [];
      expect(KEPT).toContain(key);
      if (key === "items") return [[key, inCodex(value)]];
      // The names under properties are fields and not keywords, so only their schemas are walked.
      // Passing the whole map to inCodex would fail on checkpoint's field called title.
      if (key !== "properties") return [[key, value]];
      return [
        [key, Object.fromEntries(Object.entries(value).map(([name, field]) => [name, inCodex(field as object)]))],
      ];
    }),
  );
}

test("every agent's program hands on the whole of a schema", () => {
  for (const { name, inputSchema } of tools) {
    // Bytes are counted, not characters: a sign such as × takes two in UTF-8.
    const size = new TextEncoder().encode(JSON.stringify(inCodex(inputSchema))).length;
    expect(size, `${name}: Codex drops all field texts of a schema over 5000 bytes`).toBeLessThanOrEqual(5000);
  }
});

test("limits that only some of the AIs see in a schema are told in words", () => {
  const field = (tool: string, name: string) =>
    tools.find((one) => one.name === tool)?.inputSchema.properties?.[name] as ServedTool["inputSchema"];
  // This field has no text of its own, so the limit from limitOf makes up the whole description.
  expect(field("wait_for_art", "seconds").description).toBe("[5 to 55]");
  expect(field("find", "kinds").description).toMatch(/\[max 16\]$/);
  expect(field("play_do", "at")).toMatchObject({ items: { type: "number" }, minItems: 2, maxItems: 2 });
});

test("a description is read whole, and its first sentence says something by itself", () => {
  for (const { name, description } of tools) {
    expect(description.length, `${name}: Claude Code may cut what is longer`).toBeLessThan(2000);
    expect(description, name).not.toMatch(/⟨|undefined/);
    const summary = summaryOf(description);
    expect(summary, name).toMatch(/^[A-Z].{20,}\.$/);
    expect(summary, name).not.toMatch(/\b(e\.g|i\.e|etc|vs)\.$/);
    // Equal counts of opening and closing brackets show that the first full stop didn't fall
    // inside a bracket.
    expect(summary.split("(").length, name).toBe(summary.split(")").length);
  }
});

test("whoever spends the user's money is told the price, and to ask first", () => {
  const paid = tools.filter(({ annotations }) => annotations.openWorldHint);
  expect(paid.map(({ name }) => name)).toEqual([
    "generate_object_images",
    "draw_concept_sheet",
    "generate_animations",
    "generate_style_frame",
    "generate_sounds",
    "generate_terrain_art",
  ]);
  for (const { name, description } of paid) {
    expect(description, name).toMatch(/about (a|\d+) cents?/);
    expect(description, name).toMatch(/user asks|ask the user/);
  }
});

test("no text sends an AI to a tool that it isn't offered", () => {
  const hidden = TOOL_CATALOG.filter(({ name }) => !names.has(name)).map(({ name }) => name);
  const texts = JSON.stringify(tools);
  expect(hidden.filter((name) => texts.includes(name))).toEqual([]);
  // The check above knows only names in the catalog. This one picks out words that look like tool
  // names by their verb, and so also catches a misspelt or removed tool.
  const called = texts.match(
    /\b(?:add|apply|ask|break|find|generate|get|keep|list|play|read|remove|run|search|set|update|use|view|wait|write)_[a-z_]+/g,
  );
  const unknown = new Set(called?.filter((name) => !names.has(name)));
  expect([...unknown]).toEqual(["wait_until"]); // a step of run_game's scenarios
});

test("what runs the game's code isn't passed off as reading", () => {
  const readOnly = tools.filter(({ annotations }) => annotations.readOnlyHint).map(({ name }) => name);
  expect(readOnly).toContain("read_file");
  for (const name of ["play_start", "play_do", "check_game", "run_game"]) expect(readOnly).not.toContain(name);
});

test("only the studio's own chats can ask with a card, in Gemini CLI under a name that it doesn't hide", () => {
  // ask_user is appended after the other specs, so the last name shows whether a session got it.
  const last = (options: Parameters<typeof servedTools>[0]) => servedTools(options).at(-1)?.name;
  expect(last({ chat: false, client: "claude-code" })).toBe("run_game");
  expect(last({ chat: true, client: "codex-mcp-client" })).toBe("ask_user");
  expect(last({ chat: true, client: "gemini-cli-mcp-client" })).toBe("ask_user_card");
});
