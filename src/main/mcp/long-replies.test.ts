import { afterEach, expect, test, vi } from "vitest";
import { LongReplies, PART_BYTES, partsOf } from "./long-replies.ts";
import type { ToolResult } from "./tool-result.ts";

afterEach(() => void vi.useRealTimers());

const answer = (text: string): ToolResult => ({ content: [{ type: "text", text }] });
const textOf = ({ content: [item] }: ToolResult) => (item?.type === "text" ? item.text : "");
const idOf = (result: ToolResult) => /id "(\w+)"/.exec(textOf(result))?.[1] ?? "";
const x = (length: number) => "x".repeat(length);

test.each([
  ["just fits", x(30_000), [30_000]],
  ["has no lines", x(30_001), [30_000, 1]],
  ["has its only line too early", `${x(10_000)}\n${x(30_000)}`, [30_000, 10_001]],
  ["has lines", `${x(20_000)}\n${x(20_000)}`, [20_000, 20_000]],
  ["ends with a line at the cut", `${x(30_000)}\n`, [30_000, 0]],
  ["would be cut inside a letter", `${x(29_999)}é`, [29_999, 2]],
  ["would be cut inside an emoji", `${x(29_997)}😀`, [29_997, 4]],
])("a text that %s", (_, text, sizes) => {
  const parts = partsOf(text);
  expect(parts.map((part) => Buffer.byteLength(part))).toEqual(sizes);
  const withoutLines = (whole: string) => whole.replaceAll("\n", "");
  expect(withoutLines(parts.join("")) === withoutLines(text)).toBe(true);
});

test("a long answer is read on from where one was, also for an hour after, until another takes its place", () => {
  vi.useFakeTimers();
  const long = new LongReplies();
  const picture = { type: "image" as const, data: "", mimeType: "image/png" as const };
  const sent = long.split({ content: [...answer(x(3 * PART_BYTES)).content, picture] });
  expect(sent.content[1]).toBe(picture);
  const id = idOf(sent);
  expect(textOf(long.more(id, 1))).toMatch(/\[Part 1 of 3\. Call read_more with id "\w+" for part 2\.\]$/);
  expect(textOf(long.more(id))).toContain("[Part 2 of 3.");
  expect(long.more(id, 4)).toMatchObject({ isError: true, content: [{ text: "That reply has 3 parts." }] });
  expect(textOf(long.more(id))).toContain("[Part 3 of 3. That's the end.]");

  vi.advanceTimersByTime(61 * 60_000);
  expect(long.more(id, 2).isError).toBeUndefined();
  long.split(answer(x(PART_BYTES + 1)));
  expect(long.more(id, 2)).toMatchObject({ isError: true });
});

test("what went wrong is told at once", () => {
  const failure: ToolResult = { ...answer(x(PART_BYTES + 1)), isError: true };
  expect(new LongReplies().split(failure)).toBe(failure);
});
