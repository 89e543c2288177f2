/*
 * Registers all areas on a real bridge, with no other dependencies, and expects no request left
 * without a handler.
 */
import { expect, test } from "vitest";
import type { Deps } from "../app/deps.ts";
import { answerWindow } from "./answer-window.ts";
import { WindowBridge } from "./window-bridge.ts";

test("every request that the page can make is answered", () => {
  const bridge = new WindowBridge();
  answerWindow({ bridge } as Deps);
  expect(bridge.unanswered()).toEqual([]);
});
