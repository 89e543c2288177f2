/*
 * Checks the renderer's store of own moves against a stubbed `plumora.motions.library`, and the
 * framing and facing of the mannequin. The store outlives a single test, since it belongs to its
 * module, so the one test that loads goes through its whole life in order: first listing,
 * unchanged stamp, failure.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { MotionListing } from "../../shared/art.ts";
import { motionMove, type OwnMoveInfo, registerOwnMoves } from "../../shared/moves/library.ts";
import { framingOf, showOf, THREE_QUARTER } from "./mannequin-preview.tsx";
import { loadMotionLibrary, subscribe } from "./motion-library.ts";
import { ownMove } from "./testing/own-move.ts";

const library = vi.fn<() => Promise<MotionListing>>();
const listing = (stamp: string, ...moves: OwnMoveInfo[]) => ({ available: true, dir: "", stamp, packs: [], moves });
beforeEach(() => {
  vi.stubGlobal("plumora", { motions: { library } });
  // Drops both the queued answers and the call count, on which the count of three below relies.
  library.mockReset();
  registerOwnMoves([]);
});

test("whoever hears of new moves can look them up, and asking twice asks once", async () => {
  const kick = ownMove("Kick");
  const heard: unknown[] = [];
  // Runs inside the store's update, so it finds the name only if the moves were registered before
  // the listing was set.
  const stop = subscribe(() => heard.push(motionMove(kick.id)?.name));
  library.mockResolvedValue(listing("1", kick));
  const [first, second] = await Promise.all([loadMotionLibrary(), loadMotionLibrary()]);
  // The stamp is still "1", so this empty list is neither registered nor announced, and the
  // earlier listing object is handed back.
  library.mockResolvedValueOnce(listing("1"));
  const same = await loadMotionLibrary();
  library.mockRejectedValueOnce(new Error("the studio is closing"));
  const failed = await loadMotionLibrary();
  stop();
  expect(heard).toEqual([kick.id]);
  expect(library).toHaveBeenCalledTimes(3);
  expect(new Set([first, second, same, failed]).size).toBe(1);
});

test.each<[string, number[] | undefined, object]>([
  ["a standing figure", [-1, 0, -1, 1, 1.65, 1], {}],
  ["high up", [-0.5, 0, -0.5, 0.5, 3, 0.5], { framed: 3.55, lookAt: 1.625 }],
  ["to one side", [-0.5, 0, 0, 2, 1.6, 0], { framed: 4.5, lookAt: 0.95 }],
  ["far away", [-6, 0, 0, 0, 2, 0], { framed: 9, lookAt: 1.125 }],
  ["no bounds", undefined, {}],
])("the mannequin is seen whole: %s", (_, bounds, framing) => {
  const move = ownMove("Move", bounds && { bounds });
  registerOwnMoves([move]);
  const { framed, lookAt } = framingOf(move.id);
  // `toEqual` passes over undefined properties, so `{}` here demands that neither value is set.
  expect({ framed, lookAt }).toEqual(
    "framed" in framing ? { framed: expect.closeTo(framing.framed as number), lookAt: expect.anything() } : {},
  );
  if ("lookAt" in framing) expect(lookAt).toBeCloseTo(framing.lookAt as number);
});

test("the mannequin faces as the game's camera would have it", () => {
  expect(showOf(THREE_QUARTER)).toEqual({ turn: 35, pitch: 12 });
  expect(showOf({ facing: "right", pitch: 0 })).toEqual({ turn: 90, pitch: 0 });
});
