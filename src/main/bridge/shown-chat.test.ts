/*
 * Checks how messages and stream events are shortened for the window. One reply, made of a plain
 * text and three finished steps that each meet another rule, goes through in one call; then a
 * single step's result takes the event path and has to come out the same.
 */
import { expect, test } from "vitest";
import type { ChatPart } from "../../shared/chats.ts";
import { activityLabel } from "../../shared/tools/catalog.ts";
import { shownEvent, shownMessages } from "./shown-chat.ts";

/**
 * 30 characters a thousand times, so 30,000 in a single line, far over the 300 that a string in a
 * step may keep.
 */
const LONG = "A word, and then another one. ".repeat(1000);

test("the window gets what its steps show, and not the files that they wrote", () => {
  const step = (name: string, input: object, output?: object): ChatPart => ({
    type: `tool-${name}`,
    toolCallId: name,
    state: "output-available",
    input,
    output,
  });
  const failed = `Plank failed: Out of credits.\n{"failed":[{"name":"Plank","error":"Out of credits."}]}`;
  const report = `Made 2 images.\n${LONG}\n${failed}`;
  const answer = `The user answered: ${LONG}`;
  const parts = [
    { type: "text", text: LONG },
    step("write_file", { path: "res://player.gd", content: LONG }, { ok: false, error: LONG }),
    step("generate_object_images", { ids: ["n_plank"] }, { ok: true, text: report }),
    step("ask_user", { questions: [{ question: "Which?" }] }, { ok: true, text: answer }),
  ];
  const [message] = shownMessages([{ id: "r1", role: "assistant", parts, metadata: { agent: "partner" } }]);
  const [text, wrote, made, asked] = message?.parts ?? [];
  expect(text).toEqual(parts[0]);
  expect(wrote).toMatchObject({ input: { path: "res://player.gd" }, output: { ok: false, error: LONG } });
  // 500 leaves room for the path and the JSON around a text cut to 300.
  expect(JSON.stringify(wrote?.input).length).toBeLessThan(500);
  // The first line stays, LONG goes as a line that tells of no failure, and both lines of the
  // failure stay: the label below needs them for its count.
  expect(made?.output).toEqual({ ok: true, text: `Made 2 images.\n${failed}` });
  expect(activityLabel("generate_object_images", made?.input, made?.output)).toContain("made 2 images (1 failed)");
  expect(asked?.output).toEqual({ ok: true, text: answer });

  const output = { ok: true, text: report } as const;
  const event = {
    streamId: "s",
    type: "chunk",
    chunk: { type: "tool-output-available", toolCallId: "c", output },
  } as const;
  expect(shownEvent(event)).toMatchObject({ chunk: { toolCallId: "c", output: made?.output } });
});
