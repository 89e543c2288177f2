import { expect, test } from "vitest";
import { Animation } from "./animation.ts";

test("an animation follows a built-in move or one of the user's own packs", () => {
  const accepts = (move: string) => Animation.safeParse({ id: "a_1", name: "walk", move }).success;
  expect(["walk", "my-pack:fighting/spin kick"].filter(accepts)).toHaveLength(2);
  expect(["Walk", "My-pack:spin", "my-pack:", "my-pack: spin", "a:b:c"].filter(accepts)).toEqual([]);
});
