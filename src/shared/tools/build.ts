/** The game's own code: its files and settings, checking it, and running it with scripted input. */
import { z } from "zod";
import { Hex } from "../design/records/primitives.ts";
import { isRecord } from "../record.ts";
import { activityQuote, activityText } from "./activity.ts";
import { SeedInput, StateInput } from "./play.ts";
import { defineTool } from "./tool.ts";

const Hold = z.number().min(0).max(10).optional();
const ClickPoint = z.array(z.number()).min(2).max(2).optional();

/** What each kind of step needs is checked when the run is prepared. */
const ScenarioStepInput = z.object({
  do: z
    .enum(["press", "key", "click", "wait", "wait_until", "expect", "shot"])
    .describe(
      "press: action (hold); key: key (hold); click: at; the next step follows these three at once. wait: seconds; wait_until: expr, timeout (label); expect: expr (label); shot: a screenshot (label), of which you see the first 5",
    ),
  action: z.string().optional().describe("press: an input action"),
  key: z.string().optional().describe('key: a key name, such as "Space"'),
  hold: Hold.describe("press, key: seconds held (default 0.1)"),
  at: ClickPoint.describe("click: [x, y] in viewport pixels"),
  seconds: z.number().min(0).max(60).optional().describe("wait: how long"),
  expr: z
    .string()
    .max(300)
    .optional()
    .describe(
      "wait_until, expect: a Godot expression over the game's probes: player.hp is read as player_hp; seen('event'), count('event') and value('probe.name') work too",
    ),
  timeout: z.number().min(0.1).max(60).optional().describe("wait_until: seconds after which it has failed"),
  label: z.string().max(80).optional().describe("What the check or screenshot is called in the report"),
});

export const RUN_GAME_INPUT = z.object({
  seconds: z
    .number()
    .min(1)
    .max(120)
    .describe("How long to run, at most 60 with screenshots; a scenario stops when its steps are done"),
  inputs: z
    .array(
      z.object({
        at: z.number().min(0).describe("Second of the run"),
        action: z.string().optional().describe("An input action, held for hold"),
        key: z.string().optional().describe("A raw key, held for hold"),
        click: ClickPoint.describe("A click at [x, y] in viewport pixels"),
        hold: Hold.describe("Seconds"),
      }),
    )
    .max(60)
    .optional()
    .describe("Scripted input"),
  screenshots: z.array(z.number().min(0)).max(4).optional().describe("Seconds of the run at which to take them"),
  seed: SeedInput.optional().describe(
    "The random seed (randi, randf); left out: 1 for a scenario, else a random one, which is reported",
  ),
  state: StateInput.optional().describe("Initial values, given to the game's PlumoraHarness on_state hook"),
  start: z
    .string()
    .max(120)
    .optional()
    .describe('Where to start: "<level key>" or "<level key>:<entry exit id>", given to PlumoraHarness on_start'),
  replay: z
    .boolean()
    .optional()
    .describe("Run it twice with the same seed and input: both must play out the same, and the report says where not"),
  scenario: z
    .object({
      id: z.string().optional().describe("Lower case, such as shop-opens"),
      title: z.string().max(120).optional(),
      start: z
        .object({
          scene: z.string().optional().describe("A res:// scene instead of the main one"),
          level: z.string().optional(),
          entry: z.string().optional(),
          state: StateInput.optional(),
        })
        .optional()
        .describe("Where it starts"),
      render: z.boolean().optional().describe("It needs a window (shot steps get one by themselves)"),
      steps: z.array(ScenarioStepInput).min(1).max(200),
    })
    .optional()
    .describe(
      "A scripted playtest: steps run in order, and each expect and wait_until is reported as passed or failed",
    ),
});

const RUN_GAME_DESCRIPTION = [
  "Plays the game for some seconds with scripted input, off the user's screen and silent, and takes up to 4 screenshots that you see.",
  "inputs take an input action {at, action, hold}, a raw key {at, key, hold} or a mouse click {at, click: [x, y] in viewport pixels}; at is in seconds.",
  "Optional: seed repeats a run exactly, state sets initial values, start picks a level and entry, and scenario runs steps with expect and wait_until checks over the probes (PlumoraHarness.probe) and events (PlumoraHarness.event) of the game.",
  "Returns a playtest report, the worst problems first, each with where to fix it. Sound: music dropouts, how long each track loops, sounds asked for but silent, clipping. Screen: black bars, anything off the screen or with its text cut off (with screenshots also at 16:9, 16:10 and 21:9), the player off the edge. Level as built: a start inside the ground, things floating or sunk, the camera showing beyond the level. Light: a picture too dark or flat, or far darker than the style frame, the player lost against the background. Art: seams between drawn things, a piece that stands out from the scene and why, the key colour left on an edge, a picture never cut out, a light map left off, the wrong blend, a prop drawn over the player.",
  "Then a line of what passed, the seed, the last 20 events and each kind's count, the run's log and each check of the scenario.",
  "Fix what the report and the screenshots show, and run it again.",
].join(" ");

const Path = z.string().describe("Its path in the project, such as res://scripts/player.gd");

function fileLabel(verb: string) {
  return ({ path }: { path?: unknown }) => `Game · ${verb} ${activityText(path) ?? "a file"}`;
}
const fileDetail = ({ path }: { path?: unknown }) => activityText(path);

export const BUILD_TOOLS = [
  defineTool({
    name: "list_files",
    title: "List game files",
    description: "Lists every file of the game project by its path in it (res://…).",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: () => "Game · listed the files" },
  }),
  defineTool({
    name: "read_file",
    title: "Read a game file",
    description: "Reads a text file of the game project.",
    input: z.object({ path: Path }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: fileLabel("read"), detail: fileDetail },
  }),
  defineTool({
    name: "write_file",
    title: "Write a game file",
    description:
      "Creates or overwrites a text file of the game project (.gd, .tscn, .tres, .gdshader, .json and the like). Read one that is there first: others may have written in it.",
    input: z.object({ path: Path, content: z.string().describe("The whole text of the file") }),
    surfaces: ["mcp"],
    effect: "build",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: fileLabel("wrote"), detail: fileDetail },
  }),
  defineTool({
    name: "edit_file",
    title: "Edit a game file",
    description: "Replaces one piece of text in a game file. It must match exactly and occur only once.",
    input: z.object({
      path: Path,
      find: z.string().describe("The exact text to replace"),
      replace: z.string().describe("The text to put in its place"),
    }),
    surfaces: ["mcp"],
    effect: "build",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: fileLabel("edited"), detail: fileDetail },
  }),
  defineTool({
    name: "delete_file",
    title: "Delete a game file",
    description: "Deletes a file of the game project.",
    input: z.object({ path: Path }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: fileLabel("deleted"), detail: fileDetail },
  }),
  defineTool({
    name: "configure_project",
    title: "Configure the game project",
    description:
      "Sets the project's main scene, background colour, input actions and autoloads. Fields left out keep their values, but input and autoloads are complete lists: what you leave out of them is gone (read_file of project.godot shows what is there). The screen follows from the design: set_scale, and set_style for pixel art.",
    input: z.object({
      mainScene: z.string().optional().describe("Its path in the project"),
      clearColor: Hex.optional().describe("The background colour, #rrggbb"),
      input: z
        .array(
          z.object({
            action: z.string().describe("Its name, such as jump"),
            keys: z.array(z.string()).optional().describe("Key names: W, Space, Up, Shift, Enter, Escape, F1"),
            mouseButtons: z.array(z.int()).optional().describe("1 left, 2 right, 3 middle"),
          }),
        )
        .optional()
        .describe("All input actions"),
      autoloads: z
        .array(
          z.object({
            name: z.string().describe("An identifier, such as Audio"),
            path: z.string().describe("Its script or scene in the project"),
          }),
        )
        .optional()
        .describe("All autoloads of the game's own"),
    }),
    surfaces: ["mcp"],
    effect: "build",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: () => "Game · project settings" },
  }),
  defineTool({
    name: "check_game",
    title: "Check the game",
    description: "Imports the assets and compiles every script and scene. Returns the errors with their file and line.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    mcpEffect: "build", // as with playing: scripts run as they load
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: () => "Game · checked the code" },
  }),
  defineTool({
    name: "run_game",
    title: "Run the game",
    description: RUN_GAME_DESCRIPTION,
    input: RUN_GAME_INPUT,
    surfaces: ["mcp"],
    effect: "read",
    mcpEffect: "build",
    impl: "desktop",
    activity: {
      tab: "game",
      icon: "gamepad",
      label({ scenario, seconds }) {
        if (isRecord(scenario)) return `Game · ran a playtest${activityQuote(scenario.title)}`;
        return `Game · played it${typeof seconds === "number" ? ` for ${seconds}s` : ""}`;
      },
      detail: ({ seconds }) => (typeof seconds === "number" ? `${seconds}s` : undefined),
    },
  }),
];
