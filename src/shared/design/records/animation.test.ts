/*
 * Checks the limits that the animation schemas put on event names and move ids, at the last
 * accepted length and the first refused one.
 */
import { expect, test } from "vitest";
import { Animation, AnimEvent } from "./animation.ts";

test("an event can name every sound and object that there can be, and other names stay short", () => {
  const accepts = (type: string, length: number) =>
    AnimEvent.safeParse({ frame: 0, type, name: "k".repeat(length) }).success;
  for (const type of ["sound", "spawn"]) {
    expect(accepts(type, 80)).toBe(true);
    expect(accepts(type, 81)).toBe(false);
  }
  expect(accepts("vfx", 40)).toBe(true);
  expect(accepts("vfx", 41)).toBe(false);
});

test("an animation follows a built-in move or one of the user's own packs", () => {
  const accepts = (move: string) => Animation.safeParse({ id: "a_1", name: "walk", move }).success;
  expect(["walk", "my-pack:fighting/spin kick"].filter(accepts)).toHaveLength(2);
  // In order: a capital in a built-in name, a capital in the pack, no path, a path starting with a
  // space, and a second colon.
  expect(["Walk", "My-pack:spin", "my-pack:", "my-pack: spin", "a:b:c"].filter(accepts)).toEqual([]);
});
