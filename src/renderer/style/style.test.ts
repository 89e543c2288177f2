import { expect, test } from "vitest";
import type { MoodPin } from "../../shared/design/records/style.ts";
import { localGame } from "../state/testing/local-game.tsx";
import { backingOf, fitView, picked, toBoard, zoomAt } from "./board-view.ts";
import { changePins, moved, resized } from "./gestures.ts";

const pin = (id: string, x = 0, y = 0, w = 240): MoodPin => ({
  id,
  image: { id: `img_${id}`, prompt: "", source: "uploaded", createdAt: "2026-01-01" },
  x,
  y,
  w,
  note: "",
});

test("zooming leaves what is under the pointer there, and does nothing at its ends", () => {
  const view = { x: 40, y: -20, zoom: 1 };
  const at = { x: 300, y: 200 };
  expect(toBoard(zoomAt(view, 1.7, at), at)).toEqual(toBoard(view, at));
  for (const zoom of [0.1, 4]) expect(zoomAt({ ...view, zoom }, zoom, at)).toEqual({ ...view, zoom });
});

test("fitting shows the whole board, as far as the zoom goes, and never enlarges it", () => {
  const frame = { w: 800, h: 600 };
  expect(fitView([], frame)).toEqual({ x: 48, y: 48, zoom: 1 });
  expect(fitView([{ x: 10, y: 10, w: 260, h: 195 }], frame)).toEqual({ x: 260, y: 192.5, zoom: 1 });
  expect(fitView([{ x: 0, y: 0, w: 20_000, h: 10 }], frame).zoom).toBe(0.1);
});

test("a rubber band takes what it overlaps, not what it only touches", () => {
  const boxes = [
    { id: "in", x: 0, y: 0, w: 10, h: 10 },
    { id: "touched", x: 20, y: 0, w: 10, h: 10 },
  ];
  expect(picked(boxes, { x: 20, y: 5 }, { x: 5, y: 1 })).toEqual(["in"]);
});

test("on the grid the first of the dragged pins lands on a line, and the others keep their distance to it", () => {
  const places = moved([pin("a", 13, 7), pin("b", 50, 50)], { x: 10, y: -20 }, true);
  expect([...places.values()].map(({ x, y }) => [x, y])).toEqual([
    [20, -20],
    [57, 23],
  ]);
  expect([0, 40, -500, 9000].map((dx) => resized(pin("a", 13), dx, true))).toEqual([247, 287, 67, 4000]);
});

test("what can be seen through stands on what it can be seen against", () => {
  const picture = (solid: number[], clear: number) =>
    backingOf(
      new Uint8ClampedArray([
        ...Array(100 - clear)
          .fill(solid)
          .flat(),
        ...Array(4 * clear).fill(0),
      ]),
    );
  const black = [0, 0, 0, 255];
  expect([picture(black, 4), picture(black, 50), picture([250, 250, 250, 255], 50), picture(black, 100)]).toEqual([
    "none",
    "light",
    "dark",
    "dark",
  ]);
});

test("every change of a pin builds on the newest board", async () => {
  const { style } = localGame({}).latest();
  const game = localGame({ style: { ...style, moodboard: [pin("a"), pin("b")] } });
  const step = changePins(["a", "b"], ({ x }) => ({ x: x + 1 }));
  await Promise.all([
    game.apply(step),
    game.apply({ type: "mood.unpin", ids: ["b"] }),
    game.apply(changePins(["a"], () => ({ note: "The light" }))),
    game.apply(step),
    game.apply(step),
  ]);
  expect(game.latest().style.moodboard).toEqual([{ ...pin("a", 3), note: "The light" }]);
  expect(await game.save(changePins(["b"], () => ({ note: "The dark" })))).toBe("it was taken off meanwhile");
});
