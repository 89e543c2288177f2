/*
 * Checks that the limit on an event's name depends on its type.
 */
import { expect, test } from "vitest";
import { AnimEvent } from "./frame-events.ts";

test("an event can name every sound and object that there can be, and other names stay short", () => {
  const accepts = (type: string, length: number) =>
    AnimEvent.safeParse({ frame: 0, type, name: "k".repeat(length) }).success;
  // 80 and 81 are the last accepted and the first refused length for keys.
  for (const type of ["sound", "spawn"]) {
    expect(accepts(type, 80)).toBe(true);
    expect(accepts(type, 81)).toBe(false);
  }
  expect(accepts("vfx", 40)).toBe(true);
  expect(accepts("vfx", 41)).toBe(false);
});
