import { expect, test } from "vitest";
import { playsGame } from "./projects.ts";

test.each([
  ["godot --path /games/fox", true],
  ["godot --path /games/fox/ --fullscreen", true],
  ["godot --path /games/fox-2", false],
  ["godot --headless --path /games/fox", false],
  ["godot --path /games/fox -- --plumora-live", false],
  ["godot --path /games/fox --wait-for-args", false],
])("%s plays the game in /games/fox: %s", (commandLine, plays) => {
  expect(playsGame(commandLine, "/games/fox")).toBe(plays);
});
