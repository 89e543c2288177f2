/*
 * Tests the covers store with made-up requests in place of the bridge. Each test lines up answers,
 * which the requests use up one by one, and then reads errors, ideas and running drawings from the
 * store's state.
 */
import { expect, test } from "vitest";
import type { Done } from "../../shared/bridge.ts";
import { createCovers } from "./covers.ts";

const noCredits: Done = { ok: false, error: "there are no credits left." };

test("what a cover is to show is kept until one is drawn from it", async () => {
  const asked: unknown[] = [];
  const answers: Done[] = [noCredits, { ok: true }];
  const covers = createCovers(() => ({
    async generateCover(id, idea) {
      // Notes whether the game already counts as being drawn when the request goes out.
      asked.push([id, idea, covers.getState().drawing.has("a")]);
      return answers.shift() ?? noCredits;
    },
    setCover: async () => ({ ok: true }),
  }));
  const state = () => covers.getState();
  covers.setIdea("a", " A storm ");
  // Not awaited yet: the store marks the game before its first wait, so the second press meets a
  // running drawing.
  const drawing = covers.draw("a");
  void covers.draw("a"); // a second press
  expect([state().errors.a, state().drawing.has("a")]).toEqual([
    "Couldn't draw the cover: the cover is being drawn already.",
    true,
  ]);
  await drawing;
  expect(state()).toMatchObject({
    errors: { a: "Couldn't draw the cover: there are no credits left." },
    ideas: { a: " A storm " },
  });
  await covers.draw("a");
  // Two requests for three calls: the second press never got as far as asking. The idea went out
  // trimmed, though it is kept as typed.
  expect(asked).toEqual(Array(2).fill(["a", "A storm", true]));
  expect([state().errors.a, state().ideas.a, state().drawing.size]).toEqual([undefined, undefined, 0]);
});

test("a cover of one's own takes the failed drawing's error away, or tells its own", async () => {
  // Used by the two `putBack` calls, in this order. The text file at the end fails while being
  // read as a picture, before any request.
  const answers: (() => Promise<Done>)[] = [
    () => Promise.reject(new Error("Error invoking remote method 'project:setCover': Error: expected a picture")),
    async () => ({ ok: true }),
  ];
  const covers = createCovers(() => ({
    generateCover: async () => noCredits,
    setCover: async () => answers.shift()?.() ?? noCredits,
  }));
  const error = () => covers.getState().errors.a;
  await covers.draw("a");
  await covers.putBack("a");
  expect(error()).toMatch(/^Couldn't change the cover: expected a picture/);
  await covers.putBack("a");
  expect(error()).toBeUndefined();
  await covers.setPicture("a", new File(["a text"], "a.png"));
  expect(error()).toBe("That file isn't a picture this app can read.");
});
