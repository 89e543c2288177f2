import { beforeEach, expect, test, vi } from "vitest";
import type { MotionListing } from "../../shared/art.ts";
import { motionMove, type OwnMoveInfo, registerOwnMoves } from "../../shared/moves/library.ts";
import { framingOf, showOf, THREE_QUARTER } from "./mannequin-preview.tsx";
import { browserMoves, filterMoves, loadMotionLibrary, subscribe } from "./motion-library.ts";

const own = (label: string, more: Partial<OwnMoveInfo> = {}): OwnMoveInfo => ({
  id: `mine:${label}`.replaceAll(" ", "_"),
  pack: "Mine",
  label,
  about: "",
  kind: "attack",
  loop: false,
  fps: 24,
  frames: 48,
  seconds: 2,
  ...more,
});

const library = vi.fn<() => Promise<MotionListing>>();
const listing = (stamp: string, ...moves: OwnMoveInfo[]) => ({ available: true, dir: "", stamp, packs: [], moves });
beforeEach(() => {
  vi.stubGlobal("plumora", { motions: { library } });
  library.mockReset();
  registerOwnMoves([]);
});

test("whoever hears of new moves can look them up, and asking twice asks once", async () => {
  const kick = own("Kick");
  const heard: unknown[] = [];
  const stop = subscribe(() => heard.push(motionMove(kick.id)?.name));
  library.mockResolvedValue(listing("1", kick));
  const [first, second] = await Promise.all([loadMotionLibrary(), loadMotionLibrary()]);
  library.mockResolvedValueOnce(listing("1"));
  const same = await loadMotionLibrary();
  library.mockRejectedValueOnce(new Error("the studio is closing"));
  const failed = await loadMotionLibrary();
  stop();
  expect(heard).toEqual([kick.id]);
  expect(library).toHaveBeenCalledTimes(3);
  expect(new Set([first, second, same, failed]).size).toBe(1);
});

test("numbered moves stand in order, and built-in ones before the user's of the same name", () => {
  const moves = browserMoves([own("Punch 10"), own("punch 2"), own("Punch", { detail: "left" })]);
  expect(moves.filter(({ label }) => /punch/i.test(label)).map(({ label, detail }) => label + detail)).toEqual([
    "Punch",
    "punch 2",
    "Punch 10",
    "Punchleft",
  ]);
  expect(moves[0]?.kind).toBe("idle");
});

test("a move that no clip holds is known by its length", () => {
  const [fits, tooLong] = [own("A", { frames: 322 }), own("B", { frames: 323 })];
  registerOwnMoves([fits, tooLong]);
  const moves = browserMoves([fits, tooLong]).filter(({ id }) => id.startsWith("mine:"));
  expect(moves.map((move) => move.tooLong)).toEqual([false, true]);
});

test.each([
  ["PUNCH", ["Punch", "Counterpunch"]],
  ["etir", ["Étirement"]],
  ["unch counter", ["Counterpunch"]],
  ["attack étirement", []],
  ["  ", undefined],
])('a search for "%s"', (query, found) => {
  const moves = browserMoves([own("Counterpunch"), own("Étirement", { kind: "idle", loop: true })]);
  const labels = filterMoves(moves, { query }).map(({ label }) => label);
  expect(labels).toEqual(found ?? moves.map(({ label }) => label));
});

test.each<[string, number[] | undefined, object]>([
  ["a standing figure", [-1, 0, -1, 1, 1.65, 1], {}],
  ["high up", [-0.5, 0, -0.5, 0.5, 3, 0.5], { framed: 3.55, lookAt: 1.625 }],
  ["to one side", [-0.5, 0, 0, 2, 1.6, 0], { framed: 4.5, lookAt: 0.95 }],
  ["far away", [-6, 0, 0, 0, 2, 0], { framed: 9, lookAt: 1.125 }],
  ["no bounds", undefined, {}],
])("the mannequin is seen whole: %s", (_, bounds, framing) => {
  const move = own("Move", bounds && { bounds });
  registerOwnMoves([move]);
  const { framed, lookAt } = framingOf(move.id);
  expect({ framed, lookAt }).toEqual(
    "framed" in framing ? { framed: expect.closeTo(framing.framed as number), lookAt: expect.anything() } : {},
  );
  if ("lookAt" in framing) expect(lookAt).toBeCloseTo(framing.lookAt as number);
});

test("the mannequin faces as the game's camera would have it", () => {
  expect(showOf(THREE_QUARTER)).toEqual({ turn: 35, pitch: 12 });
  expect(showOf({ facing: "right", pitch: 0 })).toEqual({ turn: 90, pitch: 0 });
});
