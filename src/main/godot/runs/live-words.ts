import { cut } from "../../../shared/cut-text.ts";
import type { LiveAnswer, LiveInput, LiveLook, LiveStep, LiveThing, Target } from "./live-game.ts";

// What the partner reads of a game that it plays.

const WORLD = new Set(["player", "character", "enemy", "object"]);
const PICTURES = new Set(["picture", "area", "field"]);
/** A hold that is longer than a press. */
const LONG_HOLD = 0.2;

export function describeStep({ answer, events, flow, errors, output }: LiveStep): string {
  const { problem, input, frames = 0, held, note, look, sounds = [] } = answer;
  const seconds = `${(frames / 60).toFixed(2)} s`;
  const lines: string[] = [];
  if (problem !== undefined) lines.push(`Not done: ${problem}`);
  else if (input) lines.push(`Did: ${describeSent(input)}${frames > 0 ? `, then ${seconds} passed` : ""}.`);
  else if (frames > 0) lines.push(`Waited ${seconds}.`);
  if (held === false) lines.push("What it waited for didn't happen in time.");
  if (note) lines.push(`Note: ${note}.`);
  if (errors.length > 0) lines.push("Errors since the last move:", ...errors.slice(0, 8).map((error) => `- ${error}`));
  if (look) lines.push(describeLook(look, answer));

  const told = events.filter(({ type }) => type !== "flow_node").slice(-12);
  const happened = [
    sounds.length > 0 && `sounds ${[...new Set(sounds)].join(", ")}`,
    told.length > 0 &&
      `events ${told.map(({ type, data }) => `${type}${hasFields(data) ? ` ${brief(data)}` : ""}`).join("; ")}`,
    flow.length > 0 && `the game flow went to ${flow.map(({ node }) => node).join(" → ")}`,
  ].filter((part) => part !== false);
  if (happened.length > 0) lines.push(`Since the last move: ${happened.join("; ")}.`);
  if (output.length > 0) lines.push("The game printed:", ...output.slice(-8).map((line) => `  ${line}`));
  return lines.join("\n");
}

function hasFields(value: unknown): boolean {
  return typeof value === "object" && value !== null && Object.keys(value).length > 0;
}

/** A move as the game did it. */
function describeSent({ click, drag, move, key, action, hold = 0, on }: LiveInput): string {
  const names = Array.isArray(on) ? on : [on];
  const target = (point: Target, name = names[0]) => {
    const place = typeof point === "string" ? `"${point}"` : `[${point.join(", ")}]`;
    return name ? `"${name}" at ${place}` : place;
  };
  const long = hold > LONG_HOLD;
  if (click) return `clicked ${target(click)}${long ? ` (held ${hold} s)` : ""}`;
  if (drag) return `dragged from ${target(drag[0])} to ${target(drag[1], names[1])}`;
  if (move) return `moved the mouse to ${target(move)}`;
  if (key ?? action) return `pressed ${key ?? action}${long ? ` for ${hold} s` : ""}`;
  return "nothing";
}

export function describeLook(look: LiveLook, answer?: Pick<LiveAnswer, "t" | "frame">): string {
  const { picture, things, moving, behind = [], talk, more, player, probes = {} } = look;
  const when = answer ? ` ${(answer.t ?? 0).toFixed(2)} s in (frame ${answer.frame ?? 0}).` : "";
  const still = moving.length > 0 ? `Still moving: ${moving.join(", ")}.` : "Nothing is moving.";
  const lines = [`The screen${when} ${still} The picture is ${picture.join("×")}; points are in its pixels.`];

  const clickable = things.filter(({ at }) => at);
  const blocked = things.filter(({ at, blocked }) => !at && blocked);
  const rest = things.filter(({ at, blocked }) => !at && !blocked);
  const list = (title: string, entries: string[]) => {
    if (entries.length > 0) lines.push(title, ...entries.map((entry) => `- ${entry}`));
  };
  const names = (title: string, named: readonly string[]) => {
    if (named.length > 0) lines.push(`${title}: ${named.map((name) => `"${name}"`).join(", ")}.`);
  };
  const place = ({ rect }: LiveThing) => `[${rect.join(", ")}]`;
  const key = (thing: LiveThing) => (thing.key ? ` (${thing.key})` : "");
  const share = ({ shows }: LiveThing) => (shows === undefined ? "" : `, ${Math.round(shows * 100)}% showing`);
  const written = ({ text }: LiveThing) => (text === undefined ? "" : `, "${text}" is written there`);
  const often = ({ times }: LiveThing) => (times === undefined ? "" : `, ${times} times`);

  if (clickable.length === 0) lines.push("No button or field takes clicks now.");
  list(
    "Clickable (click by name, or at its point):",
    clickable.map(
      (thing) =>
        `"${thing.name}" ${thing.kind}${key(thing)} at [${thing.at?.join(", ")}]${share(thing)}${written(thing)}`,
    ),
  );
  names(
    "Can't be clicked now (something in front takes the clicks)",
    blocked.map(({ name }) => name),
  );
  names(
    "Turned off (disabled)",
    rest.filter(({ kind }) => kind === "button").map(({ name }) => name),
  );
  names("Hidden behind something", behind);
  if (talk) {
    const waiting = talk.waiting ? " — it waits for a click or the accept key" : "";
    lines.push(`Talking${talk.who ? ` (${talk.who})` : ""}: "${talk.line}"${waiting}.`);
  }
  list(
    "Text:",
    rest.filter(({ kind }) => kind === "text").map((thing) => `"${thing.name}" at ${place(thing)}`),
  );
  const world = rest.filter(({ kind }) => WORLD.has(kind));
  list(
    "In the world:",
    world.map((thing) => `${thing.kind} "${thing.name}"${key(thing)}${often(thing)} at ${place(thing)}${share(thing)}`),
  );
  const pictures = rest.filter(({ kind }) => PICTURES.has(kind));
  if (pictures.length > 0)
    lines.push(`Pictures: ${pictures.map((thing) => `"${thing.name}"${often(thing)} ${place(thing)}`).join(", ")}.`);
  if (more) lines.push(`(${more} more things not listed.)`);
  if (player) {
    lines.push(`The player is at [${player.at.join(", ")}]${player.state ? ` (${player.state})` : ""} in the world.`);
  }
  const told = Object.entries(probes).filter(([, value]) => value !== null && value !== "" && value !== -1);
  if (told.length > 0) {
    const values = told.map(([name, value]) => `${name}=${brief(value)}`).join(", ");
    lines.push(`The game's state (its test probes; the player doesn't see these): ${values}.`);
  }
  return lines.join("\n");
}

function brief(value: unknown): string {
  const text = typeof value === "string" ? value : JSON.stringify(value);
  return cut(text, 80);
}
