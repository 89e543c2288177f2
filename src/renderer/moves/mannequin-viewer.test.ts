/*
 * Runs the mannequin viewer in a real browser page and judges it by the pictures that its canvases
 * show. One page serves all the tests, and the stage script is shown anew before each of them. A
 * test sends a script as text to the page, which attaches canvases, steps through frames and hands
 * back differences and flags, and the limits are checked out here.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openStage, type Stage } from "../../../test/stage.ts";

// Only a browser has WebGL, and only pictures show whether the right figure is in the right place.
let stage: Stage;
let page: Page;

beforeAll(async () => {
  // Lets Chromium draw WebGL in software on a machine without a graphics card.
  stage = await openStage({ width: 600, height: 400, args: ["--enable-unsafe-swiftshader"] });
  page = stage.page;
});

// When opening failed, `stage` is still undefined, and closing mustn't add a second error.
afterAll(() => stage?.close());

beforeEach(() => stage.show("moves/testing/viewer-stage.ts"));

/**
 * The script runs in the page, so it can't reach this file's variables, and what it returns must
 * survive serialisation. `Answer` is only a cast.
 */
const run = <Answer>(script: string) => page.evaluate(`(async () => { ${script} })()`) as Promise<Answer>;

test("canvases of any size get their own figure, and only those in view cost anything", async () => {
  const [same, turned, unseen, waiting] = await run<unknown[]>(`
    stage.attach({ move: "slash" });
    stage.attach({ move: "slash" });
    stage.attach({ move: "slash", turn: 90 });
    stage.attach({}, 300, 260);
    stage.attach({}, 0, 0);
    document.body.append(Object.assign(document.createElement("div"), { style: "height: 3000px" }));
    stage.attach({ move: "slash" });
    await stage.ready();
    stage.frames(8);
    const [first, second, third, , , far] = stage.pictures();
    for (const handle of stage.handles) handle.detach();
    return [stage.difference(first, second), stage.difference(first, third), far.some(Boolean), stage.isWaiting()];
  `);
  // The tall div pushes the last canvas out of view, so it is never drawn and stays blank.
  // Detaching the last viewer cancels the requested frame.
  expect([same, unseen, waiting]).toEqual([0, false, false]);
  expect(turned).toBeGreaterThan(0.2);
});

test("a figure that is to stand still stands as its move begins, and goes on when it may", async () => {
  const [still, moving] = await run<number[]>(`
    stage.attach({ move: "slash", still: true });
    await stage.ready();
    const [start] = stage.pictures();
    stage.frames(8);
    const [later] = stage.pictures();
    stage.handles[0].set({ still: false });
    stage.frames(8);
    return [stage.difference(start, later), stage.difference(start, stage.pictures()[0])];
  `);
  // Exactly 0, since a still figure's mixer is updated by 0 seconds however many frames pass.
  expect(still).toBe(0);
  expect(moving).toBeGreaterThan(0.1);
});

test("a move that plays once rests at its end before it begins again, and turning it disturbs nothing", async () => {
  const seen = await run<Record<string, number>>(`
    stage.attach({ move: "jab", loop: false });
    await stage.ready();
    const [start] = stage.pictures();
    stage.frames(7);
    const [out] = stage.pictures();
    stage.handles[0].set({ turn: 0, move: "jab", loop: false });
    stage.frames(12);
    const [end] = stage.pictures();
    stage.frames(6);
    const [held] = stage.pictures();
    stage.frames(10);
    const [again] = stage.pictures();
    const gap = stage.difference;
    return { out: gap(start, out), end: gap(start, end), held: gap(end, held), again: gap(held, again) };
  `);
  expect(seen.out).toBeGreaterThan(0.1);
  expect(seen.end).toBeLessThan(0.02); // a jab ends as it began
  // Naming the same move and loop again in `set` doesn't restart it, and the finished action stays
  // clamped to its last pose until `HOLD_MS` is over.
  expect(seen.held).toBe(0);
  expect(seen.again).toBeGreaterThan(0.1);
});

test("an own move is read once, shows what its file holds, and doesn't come too late", async () => {
  const seen = await run<Record<string, unknown>>(`
    stage.attach({ move: "pack:slash" });
    stage.attach({ move: "pack:slash" });
    stage.attach({ move: "pack:slash" });
    stage.attach({ move: "slash" });
    stage.attach();
    await stage.ready();
    stage.handles[2].set({ move: "idle" });
    const [before] = stage.pictures();
    stage.arrive(await stage.fileOf("slash"));
    await new Promise((wake) => setTimeout(wake, 50));
    stage.handles[3].set({ move: "idle" });
    stage.handles[3].set({ move: "slash" });
    stage.frames(12);
    const [own, second, late, builtIn, idle] = stage.pictures();
    const gap = stage.difference;
    stage.handles[0].set({ move: "pack:other" });
    stage.arrive(new Uint8Array(30));
    return {
      asked: stage.asked, own: gap(own, builtIn), second: gap(own, second),
      moved: gap(before, own), late: gap(late, idle),
    };
  `);
  // Three canvases want the same move, but they share one pending read.
  expect(seen.asked).toEqual(["pack:slash", "pack:other"]);
  // Not exactly 0: the own move's bones are worked out anew from its joints. The built-in one was
  // switched away and back so that both begin together.
  expect(seen.own).toBeLessThan(0.05);
  expect(seen.second).toBe(0);
  expect(seen.moved).toBeGreaterThan(0.2);
  // This canvas had changed to another move before the file arrived, so the clip isn't played on
  // it.
  expect(seen.late).toBe(0);
});
