import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChatContext } from "../../shared/entities/chat-context.ts";
import { createSelectionStore, mirrorSelection } from "./selection.tsx";

const ref = (id: string) => ({ kind: "node", id, label: id });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("until the studio says what it shows, the tab that published last is on screen", () => {
  const store = createSelectionStore();
  store.publish("blueprints", { refs: [ref("a")] });
  store.publish("levels", { refs: [], levelId: "l1" });
  store.publish("blueprints", { refs: [ref("a")] }); // nothing new but the tab
  expect(store.showing()).toEqual({ tab: "blueprints", levelId: "l1", selection: [ref("a")] });
  store.leave("blueprints");
  expect(store.showing()).toEqual({ tab: "game", selection: [] });

  store.show("levels");
  store.publish("blueprints", { refs: [ref("b")] });
  expect(store.showing()).toMatchObject({ tab: "levels" });
});

test("a context holds no more than the main process takes", () => {
  const store = createSelectionStore();
  const refs = Array.from({ length: 30 }, (_, i) => ({ ...ref(`n${i}`), label: "A very long name. ".repeat(9) }));
  store.publish("blueprints", { refs });
  expect(ChatContext.safeParse(store.showing()).error).toBeUndefined();
  expect(store.showing().selection.map(({ id }) => id)).toEqual(Array.from({ length: 24 }, (_, i) => `n${i}`));
});

test("the main process hears of a selection once, when the user pauses", () => {
  const store = createSelectionStore();
  const send = vi.fn();
  const stop = mirrorSelection(store, send);
  vi.advanceTimersByTime(150);
  expect(send.mock.calls).toEqual([[{ tab: "game", selection: [] }]]);

  for (let i = 0; i < 10; i++) {
    store.publish("blueprints", { refs: [ref(`n${i}`)] });
    vi.advanceTimersByTime(100);
  }
  expect(send).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(50);
  expect(send.mock.lastCall).toEqual([{ tab: "blueprints", selection: [ref("n9")] }]);

  store.publish("blueprints", { refs: [] });
  store.publish("blueprints", { refs: [ref("n9")] }); // back to what was sent
  vi.advanceTimersByTime(1000);
  store.publish("blueprints", { refs: [] });
  stop();
  vi.advanceTimersByTime(1000);
  expect(send).toHaveBeenCalledTimes(2);
});
