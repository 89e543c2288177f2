/*
 * Checks that a request for paid work is listed while it waits and settles with one outcome,
 * whichever way that comes. Each way runs against a new Approvals with faked time, so that the
 * time-out passes at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { APPROVAL_WAIT_MS, type ApprovalOutcome, Approvals } from "./approvals.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const CHAT = { projectId: "game-1", threadId: "main" };
const ART = { title: "Draw 2 objects", lines: ["Hero", "Slime"], cents: 12 };

const WAYS: [string, ApprovalOutcome, (approvals: Approvals, id: string, abort: () => void) => void][] = [
  ["a yes", "approved", (approvals, id) => approvals.answer(id, true)],
  ["a no", "declined", (approvals, id) => approvals.answer(id, false)],
  ["a yes to everything", "approved", (approvals) => approvals.answerAll(true)],
  ["its reply's end", "stopped", (_approvals, _id, abort) => abort()],
  ["silence", "timeout", () => vi.advanceTimersByTime(APPROVAL_WAIT_MS)],
];

test.each(WAYS)("a request is listed until %s settles it, once", async (_, outcome, act) => {
  const pushed = vi.fn();
  const approvals = new Approvals(pushed);
  const abort = new AbortController();
  const asked = approvals.ask(CHAT, ART, abort.signal);
  // Listed before anything is awaited, since ask adds the request as it is called.
  const [request] = approvals.list();
  expect(request).toEqual({ id: expect.any(String), ...CHAT, ...ART });

  act(approvals, request?.id ?? "", () => abort.abort());
  // The opposite answer, the abort and the time-out all come too late: the request has left the
  // map, so they neither change the outcome nor push again.
  approvals.answer(request?.id ?? "", outcome !== "approved");
  abort.abort();
  vi.advanceTimersByTime(APPROVAL_WAIT_MS);
  expect(await asked).toBe(outcome);
  // One push with the request when it was asked, and one with an empty list when it was settled.
  expect(pushed.mock.calls).toEqual([[[request]], [[]]]);
});

// A signal that is already aborted fires no more event, so ask has to look at it first, or the
// request would wait for the time-out.
test("a reply that was stopped already asks nothing", async () => {
  const pushed = vi.fn();
  expect(await new Approvals(pushed).ask(CHAT, ART, AbortSignal.abort())).toBe("stopped");
  expect(pushed).not.toHaveBeenCalled();
});
