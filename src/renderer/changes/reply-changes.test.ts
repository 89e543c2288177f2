import { expect, test } from "vitest";
import type { ChangesetInfo, PendingReview } from "../../shared/history.ts";
import { replyChanges } from "./reply-changes.ts";

const author = { kind: "agent", agent: "partner", threadId: "main" } as const;
const step = (id: string, more: Partial<ChangesetInfo> = {}): ChangesetInfo => {
  const times = { createdAt: "", updatedAt: "" };
  return { id, title: "Begin", author, ...times, open: false, items: 0, undone: 0, pending: 0, ...more };
};
const waits = (changesetId: string, ...items: [key: string, op: "add" | "change" | "remove", summary: string][]) => {
  const shown = items.map(([key, op, summary]) => ({ key, label: key, op, summary, overwroteUser: false }));
  return { changesetId, title: "Begin", author, open: false, items: shown } satisfies PendingReview;
};

test("a reply tells each thing once, with all that it did to it, and counts it once", () => {
  const steps = [step("1", { judged: { d: "kept", e: "kept" } }), step("2", { judged: { d: "undone", a: "kept" } })];
  const review = [
    waits("1", ["a", "add", "added"], ["b", "change", "name"], ["c", "add", "added"], ["f", "remove", "removed"]),
    waits("2", ["b", "change", "text"], ["c", "remove", "removed"], ["f", "add", "added"]),
  ];
  const { pending, kept, undone } = replyChanges(steps, review) ?? {};
  expect(pending?.map(({ key, op, summary }) => [key, op, summary])).toEqual([
    ["a", "add", "added"],
    ["b", "change", "name, text"],
    ["c", "remove", "added, removed"],
    ["f", "change", "removed, added"],
  ]);
  expect([kept, undone]).toEqual([1, 1]);
  expect(replyChanges([], [])).toBeUndefined();
});

test("what a reply removes and writes anew is one thing, which is kept and taken back as one", () => {
  const named = (label: string, { items, ...rest }: PendingReview): PendingReview => {
    return { ...rest, items: items.map((item) => ({ ...item, label })) };
  };
  const review = [
    named("Levels", waits("1", ["old", "change", "text"])),
    named("Levels", waits("2", ["old", "remove", "removed"], ["new", "add", "added"], ["another", "add", "added"])),
    named("Levels", waits("3", ["new", "change", "text"])),
  ];
  const { pending } = replyChanges([], review) ?? {};
  expect(pending?.map(({ op, summary, keys }) => [op, summary, keys])).toEqual([
    ["change", "text, removed, added, text", ["old", "new"]],
    ["add", "added", ["another"]],
  ]);
});

test("what was lost of one step can't be taken back in any", () => {
  const review = [waits("1", ["a", "add", "added"], ["b", "add", "added"]), waits("2", ["a", "change", "text"])];
  const { pending } = replyChanges([step("1"), step("2", { lost: true })], review) ?? {};
  expect(pending?.map(({ isLost }) => isLost)).toEqual([true, false]);
});
