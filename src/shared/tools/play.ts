/** Playing the built game live, one move at a time. */
import { z } from "zod";
import type { Fields } from "../record.ts";
import { activityChoice, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

export const StateInput = z
  .array(
    z.object({
      key: z.string().describe('A key of the game\'s State: "gold", "smith.met"'),
      value: z.string().describe('Its value as JSON: 5, true, "a text"'),
    }),
  )
  .max(40);

/** A random seed: what fits into 31 bits. */
export const SeedInput = z
  .int()
  .min(0)
  .max(2 ** 31 - 1);

const PLAY_START_INPUT = z.object({
  start: z
    .string()
    .max(120)
    .optional()
    .describe(
      'Where to start: "<level key>" or "<level key>:<entry exit id>"; left out: at the title screen, as a player',
    ),
  seed: SeedInput.optional().describe("The random seed; left out: a random one, kept with the session"),
  state: StateInput.optional().describe("Initial values, given to the game's PlumoraHarness on_state hook"),
  from: z
    .string()
    .max(60)
    .optional()
    .describe(
      'Come back to where an earlier session got to: "last", or the id that play_stop gave. Its start, seed and moves are played again first, at full speed, and the other fields are ignored',
    ),
  moves: z.int().min(0).optional().describe("With from: how many of its moves to play again (default all)"),
});

const PlayPoint = z.array(z.number()).min(2).max(2);

/** What each kind of move needs is checked when it is made. */
const PLAY_DO_INPUT = z.object({
  do: z
    .enum(["click", "drag", "key", "press", "hover", "wait"])
    .describe(
      "click: on or at (hold); drag: on or at, and to or to_at (seconds); key: key (hold); press: action, an input action (hold); hover: on or at; wait: seconds or until",
    ),
  on: z
    .string()
    .max(160)
    .optional()
    .describe('click, drag, hover: a thing\'s name as the screen list gives it; "Close#2" is the second Close'),
  at: PlayPoint.optional().describe("click, drag, hover: instead of a name, a point [x, y] in the picture"),
  to: z.string().max(160).optional().describe("drag: the name of the thing to drop it on"),
  to_at: PlayPoint.optional().describe("drag: instead, the point [x, y] to drop it at"),
  key: z.string().max(40).optional().describe("key: Space, Enter, Escape, A, Left…; in a text field also a, ö or !"),
  action: z
    .string()
    .max(60)
    .optional()
    .describe(
      'press: an input action that play_start lists, or several held together, pressed in this order: "move_right+jump" is a running jump',
    ),
  hold: z.number().min(0).max(10).optional().describe("click, key, press: seconds held (default 0.1)"),
  seconds: z
    .number()
    .min(0)
    .max(60)
    .optional()
    .describe("wait: how long; drag: how long it takes (default 0.3); with until: the longest to wait (default 20)"),
  until: z
    .string()
    .max(300)
    .optional()
    .describe(
      "Then run on until this Godot expression over the game's probes holds: player.hp is player_hp there; seen('event'), count('event') and value('probe.name') work",
    ),
  picture: z
    .boolean()
    .optional()
    .describe("Whether the picture comes along (default yes); the screen list always does"),
});

const verbs = {
  click: "clicked",
  drag: "dragged",
  key: "pressed",
  press: "pressed",
  hover: "pointed at",
  wait: "waited",
} as const;
const kinds = Object.keys(verbs) as (keyof typeof verbs)[];

export const PLAY_TOOLS = [
  defineTool({
    name: "play_start",
    title: "Start playing the game",
    description: [
      "Starts the game for you to play it live, in a player's place; it runs hidden from the user and muted, and stands still between your moves, so take your time.",
      "Returns the screen (a picture, and a list by name of what is on it: what can be clicked and where, the text, the things of the world), what happened (sounds, events, the game flow, errors), the game's input actions with their keys, and its probes: state that the player doesn't see.",
      "Then move with play_do, one move at a time, and check on the way that the game matches the design, that a player can tell what to do, and that nothing looks or behaves wrong.",
      "play_stop ends the session.",
      "from comes back to where an earlier session got to: after a fix, for example, to see it where it mattered.",
    ].join(" "),
    input: PLAY_START_INPUT,
    surfaces: ["mcp"],
    effect: "read",
    mcpEffect: "build", // the game's code runs with the user's own rights, so AI apps must ask before they let it
    impl: "desktop",
    activity: {
      tab: "game",
      icon: "gamepad",
      label({ from, start }) {
        if (activityText(from)) return "Game · went back to a playtest";
        const place = activityText(start);
        return `Game · started playing${place ? ` at ${place}` : ""}`;
      },
      running: "Starting the game…",
    },
  }),
  defineTool({
    name: "play_look",
    title: "Look at the game",
    description:
      "Shows the screen of the game that play_start started, as it is now: the picture and what is on it. No time passes.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: () => "Game · looked at the screen" },
  }),
  defineTool({
    name: "play_do",
    title: "Make a move in the game",
    description: [
      "Makes one move in the game that play_start started: click, drag or point at a thing, press a key or input actions, or wait.",
      "After a click, a key or a drag the game runs on until things stop moving, 4 seconds at most, or until a condition holds. Then you see the screen again, with what happened since.",
      'Where something always moves, as in most action games, until: "true" gives you the turn back as soon as the key is let go.',
      "A name that isn't on the screen does nothing, and the reply says what can be clicked.",
    ].join(" "),
    input: PLAY_DO_INPUT,
    surfaces: ["mcp"],
    effect: "read",
    mcpEffect: "build",
    impl: "desktop",
    activity: {
      tab: "game",
      icon: "gamepad",
      label(input) {
        const move = activityChoice(input.do, kinds);
        const { seconds } = input;
        if (move === "wait") return `Game · waited${typeof seconds === "number" ? ` ${seconds}s` : ""}`;
        const thing = movedThing(input);
        return `Game · ${move ? verbs[move] : "played"}${thing ? ` ${thing}` : ""}`;
      },
      detail: movedThing,
    },
  }),
  defineTool({
    name: "play_stop",
    title: "Stop playing",
    description:
      "Ends the session that play_start started. Returns what was played (the moves and the game time), the errors at the end, and the session's id, with which play_start comes back to the same spot. Then tell the user what you played and what failed.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "game", icon: "gamepad", label: () => "Game · stopped playing" },
  }),
];

function movedThing({ on, key, action }: Fields): string | undefined {
  return activityText(on) ?? activityText(key) ?? activityText(action);
}
