import { expect, test } from "vitest";
import type { ChangesetInfo } from "../../shared/history.ts";
import { chatNews } from "../chat/news.ts";
import { redoTarget, underWayIn, undoCommand, undoTarget } from "./undo.ts";

let count = 0;
const now = () => new Date(++count).toISOString();
const step = (id: string, more: Partial<ChangesetInfo> = {}): ChangesetInfo => {
  const author = { kind: "user" } as const;
  const createdAt = now();
  const times = { createdAt, updatedAt: createdAt };
  return { id, title: id, author, ...times, open: false, items: 2, undone: 0, pending: 0, ...more };
};
const system = { author: { kind: "system", reason: "undo" } } as const;
const partner = { author: { kind: "agent", agent: "partner", threadId: "main" } } as const;

test("undoing goes back through everybody's changes, and passes over what isn't to be undone by a key", () => {
  const isUnderWay = ({ id }: ChangesetInfo) => id === "running";
  const history = [
    step("mine"),
    step("partner", { ...partner, undone: 1 }),
    step("lost", { lost: true }),
    step("gone", { undone: 2 }),
    step("undo", { ...system, undoOf: "gone" }),
    step("running", partner),
  ].reverse();
  expect(undoTarget(history, isUnderWay)?.id).toBe("partner");
  expect(undoTarget(history.slice(0, 4), isUnderWay)).toBeUndefined();
});

test("what the user wrote last goes first, also where an AI has begun something meanwhile, or works without a pause", () => {
  const [title, app] = [step("title"), step("app", { author: { kind: "mcp", client: "Claude Code" } })];
  const next = (...history: ChangesetInfo[]) => undoTarget(history, () => false)?.id;
  expect(next(app, title)).toBe("app");
  const longer = { ...title, updatedAt: now() };
  expect(next(app, longer)).toBe("title");
  expect(next({ ...app, updatedAt: now() }, longer)).toBe("title");
  expect(next(app, { ...longer, undone: 2 })).toBe("app");
});

test("a key takes back a reply's work once that reply is over, whatever is being answered in another game", () => {
  const before = step("before", partner);
  const chat = { projectId: "here", threadId: "main", busy: true, since: ++count, asks: false, unseen: false };
  const closed = step("closed", partner);
  const open = step("open", { ...partner, open: true });
  chatNews.setState([chat], true);
  expect(undoTarget([open, closed, before], underWayIn("here"))?.id).toBe("before");
  expect(undoTarget([closed, before], underWayIn("elsewhere"))?.id).toBe("closed");
  chatNews.setState([], true);
  expect(undoTarget([open, closed], underWayIn("here"))?.id).toBe("closed"); // the page was loaded anew meanwhile
});

test("redoing brings back what was undone last, but nothing from before the user's newest change", () => {
  const [second, first] = [step("second", { undone: 2 }), step("first", { undone: 2 })];
  const undid = (undoOf: string) => step(`undo of ${undoOf}`, { ...system, undoOf });
  expect(redoTarget([undid("first"), undid("second"), second, first])?.id).toBe("first");
  const redone = { ...first, undone: 0 };
  const redo = step("redo", { ...system, redoOf: "first" });
  expect(redoTarget([redo, undid("first"), undid("second"), second, redone])?.id).toBe("second");
  expect(redoTarget([undid("pruned"), second])).toBeUndefined();
  expect(redoTarget([step("new"), undid("first"), first])).toBeUndefined();
});

test.each([
  ["z", "KeyZ", {}, "undo"],
  ["Z", "KeyZ", { shiftKey: true }, "redo"],
  ["y", "KeyZ", {}, "redo"], // a German keyboard
  ["я", "KeyZ", {}, "undo"],
  ["ن", "KeyY", {}, "redo"],
  ["z", "KeyZ", { altKey: true }, undefined],
  ["z", "KeyZ", { ctrlKey: false }, undefined],
])("%s on %s with %j: %s", (key, code, held, command) => {
  const event = { key, code, ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, ...held };
  expect(undoCommand(event as KeyboardEvent)).toBe(command);
});
