import { expect, test } from "vitest";
import type { ChatPart } from "../../shared/chats.ts";
import { answeredIn, STOPPED } from "../../shared/reply.ts";
import {
  answerText,
  blocksOf,
  failuresIn,
  foldOf,
  openQuestion,
  pickedIn,
  questionsOf,
  stepState,
  summaryOf,
} from "./reply-parts.ts";

const step = (more: Partial<ChatPart> = {}, name = "find"): ChatPart => ({
  type: `tool-${name}`,
  state: "output-available",
  input: { query: "wolf" },
  output: { ok: true, text: "" },
  ...more,
});

test("a reply is cut into what is shown together", () => {
  const parts: ChatPart[] = [
    { type: "text", text: "Hi" },
    step(),
    { type: "file", url: "x" },
    step(),
    { type: "data-steer", data: { text: "blue" } },
    { type: "data-continue", data: { kind: "stuck" } },
    step({}, "ask_user_card"),
    step({}, "ask_nobody"),
  ];
  expect(blocksOf(parts).map((block) => (block.kind === "tools" ? block.parts.length : block.kind))).toEqual([
    "text",
    2,
    "note",
    "continue",
    "ask",
    1,
  ]);
});

test.each([
  [{ state: "input-available", output: undefined }, "running", "stopped"],
  [{ state: "output-error", errorText: STOPPED }, "stopped", "stopped"],
  [{ state: "output-error", errorText: "no such object" }, "failed", "failed"],
  [{ output: { ok: false, error: "no such object" } }, "failed", "failed"],
  [{ output: ["x"] }, "done", "done"],
])("a step with %j is %s while its reply runs, and %s after it", (part, running, over) => {
  expect([stepState(step(part), true), stepState(step(part), false)]).toEqual([running, over]);
});

test.each([
  [["Objects · added", "Objects · changed an object"], "Objects: added, changed an object"],
  [["Objects · added", "Objects · added "], "Objects · added"],
  [["Objects · added", "Style · updated"], "Objects · added, Style · updated"],
  [["a", "b", "c", "", "d", "e"], "a, b and 3 more"],
  [[" · odd", " · even"], "· odd, · even"],
])("%j reads %j", (labels, summary) => {
  expect(summaryOf(labels)).toBe(summary);
});

test("a folded run tells of what is finished, and of the first step that isn't", () => {
  const running = step({ state: "input-available", output: undefined });
  const failed = step({ output: { ok: false } });
  const stopped = step({ state: "output-error", errorText: STOPPED });
  const found = "Searched for “wolf”";
  expect(foldOf([running, step(), step()], true)).toMatchObject({ current: running, summary: "" });
  expect(foldOf([step(), failed, running, step()], true)).toMatchObject({
    current: running,
    summary: found,
    failed: 1,
  });
  expect(foldOf([step(), stopped, stopped], false)).toMatchObject({ current: undefined, summary: found, stopped: 2 });
  expect(foldOf([stopped, stopped, running], false)).toMatchObject({ summary: "3 steps stopped", stopped: 0 });
});

test("why art is missing is said once for all that failed alike", () => {
  const made = (text: string) => step({ output: { ok: true, text } });
  const parts = [
    made("Made 1 image.\nPlank failed: Out of credits.\nCrate failed: Out of credits.\nview_object shows it."),
    made("Made 0 images.\nAnn's boat failed: It was removed: nothing to draw."),
    made("Cut the art of 2 objects again (free). view_object shows the result.\nLamp failed: It has no picture."),
    made(
      "Drew terrain art for 1 of 2 tiles (one image each):\n- Moss: 47-tile sheet\n- Rock: failed (Out of credits.)",
    ),
    made('Made 1 of 2 sounds:\n- step: failed\n{"made":["jump"],"failed":[{"id":"step","ok":false,"error":""}]}'),
    made(
      'Two were painted.\nMoss: it was removed\n{"ids":["n_a"],"failed":[{"name":"Moss","error":"Out of credits."}]}',
    ),
    made('{"failed":[{"name":"Cut sho'),
    made("The run failed: it ended."),
    step({ state: "output-error", errorText: "Failed: Made 0 of 2 sounds:\n- land: Out of credits.\n- hum: Busy." }),
    step({ state: "output-error", errorText: "Ann's concept sheet couldn't be drawn: The server is down." }),
    step({ output: undefined }),
  ];
  expect(failuresIn(parts)).toEqual([
    "Plank, Crate, Rock and 2 more failed: Out of credits.",
    "Ann's boat failed: It was removed: nothing to draw.",
    "Lamp failed: It has no picture.",
    "step failed: no reason given",
    "hum failed: Busy.",
    "Ann's concept sheet failed: The server is down.",
  ]);
});

const colour = { header: "Colour", question: "Which colour?", options: [{ label: "Blue" }, { label: "Red" }] };
const size = { question: "How big?", options: [{ label: "Small" }] };

test("questions that can't be answered are left out, and answers are a line each", () => {
  const asked = [
    { ...colour, options: [...colour.options, { label: " " }, "Green"] },
    { ...size, header: "", multiSelect: "yes" },
    { question: "No options?", options: [{ label: "" }] },
    { question: " ", options: size.options },
    null,
  ];
  const questions = questionsOf({ questions: asked });
  expect(questions).toEqual([colour, size]);
  expect(questionsOf({ questions: "?" })).toEqual([]);
  const answer = answerText(questions, [["Red"]], [" or pink ", "as a dog"]);
  expect(answer).toBe("Colour: Red, or pink\nHow big? as a dog");
  expect(pickedIn(answer, questions)).toEqual([["Red"], []]);
  expect(answerText(questions, [], ["  "])).toBe("");
});

test("only the newest question is open, until it is answered; also when its reply was stopped", () => {
  const asked = step({ state: "input-available", input: { questions: [colour] }, output: undefined }, "ask_user");
  const output = { ok: true, text: "The user answered: Colour: Red\nSmall\nCarry on with it." };
  const answered = { ...asked, state: "output-available", output };
  expect(answeredIn(output)).toBe("Colour: Red\nSmall");
  expect(openQuestion([answered, asked, step()])).toBe(asked);
  const late = { ...asked, state: "output-available", output: { ok: true, text: "No answer yet." } };
  expect(openQuestion([late])).toBe(late);
  expect(openQuestion([asked, answered])).toBeUndefined();
  const failed = (errorText: string) => ({ ...asked, state: "output-error", errorText });
  expect(openQuestion([failed(STOPPED)])).toMatchObject({ errorText: STOPPED });
  expect(openQuestion([failed("Too many questions.")])).toBeUndefined();
  expect(openQuestion([asked, failed("Another one took its place.")])).toBe(asked); // of two asked at once, either can wait
});
