/** What a reply consists of, in the order and the words in which the chat shows it. */

import type { ChatPart } from "../../shared/chats.ts";
import { grouped } from "../../shared/design/lookup.ts";
import { isRecord, recordOf } from "../../shared/record.ts";
import { answeredIn, failedIn, STOPPED } from "../../shared/reply.ts";
import { activityLabel, specByName } from "../../shared/tools/catalog.ts";
import { counted, listed } from "../window/words.ts";

export type MessageBlock =
  | { kind: "text"; part: ChatPart }
  /** What the user said meanwhile. */
  | { kind: "note"; text: string; unread: boolean }
  /** The partner was sent on, or not: then the text says why. */
  | { kind: "continue"; stuck: boolean; text: string }
  | { kind: "ask"; part: ChatPart }
  /** Calls of tools that follow one another. */
  | { kind: "tools"; parts: ChatPart[] };

const known = new WeakMap<readonly ChatPart[], MessageBlock[]>();

export function blocksOf(parts: readonly ChatPart[]): readonly MessageBlock[] {
  const before = known.get(parts);
  if (before) return before;
  const blocks: MessageBlock[] = [];
  known.set(parts, blocks);
  for (const part of parts) {
    const { kind, text, unread } = recordOf(part.data);
    const words = typeof text === "string" ? text : "";
    const last = blocks.at(-1);
    if (part.type === "text") blocks.push({ kind: "text", part });
    else if (part.type === "data-steer") blocks.push({ kind: "note", text: words, unread: unread === true });
    else if (part.type === "data-continue") blocks.push({ kind: "continue", stuck: kind === "stuck", text: words });
    else if (isQuestion(part)) blocks.push({ kind: "ask", part });
    else if (!part.type.startsWith("tool-")) continue;
    else if (last?.kind === "tools") last.parts.push(part);
    else blocks.push({ kind: "tools", parts: [part] });
  }
  return blocks;
}

export const toolOf = ({ type }: ChatPart) => type.slice("tool-".length);

const isQuestion = (part: ChatPart) => part.type.startsWith("tool-ask_user") && specByName(toolOf(part)) !== undefined;

export type StepState = "running" | "done" | "failed" | "stopped";

/** `live` tells that the step's reply is still being given. */
export function stepState({ state, output, errorText }: ChatPart, live: boolean): StepState {
  if (state === "input-streaming" || state === "input-available") return live ? "running" : "stopped";
  if (state === "output-error") return errorText === STOPPED ? "stopped" : "failed";
  return recordOf(output).ok === false ? "failed" : "done";
}

/** More names than these would hide what is said of them. */
const LISTED = 3;

const labels = new WeakMap<ChatPart, string>();

/** What the step did. A long reply is drawn at every word, and a part never changes. */
export function labelOf(part: ChatPart): string {
  let label = labels.get(part);
  if (label === undefined) {
    // Only the engine writes a file's path with that in front.
    label = activityLabel(toolOf(part), recordOf(part.input), part.output).replaceAll("res://", "");
    labels.set(part, label);
  }
  return label;
}

/** Why art is missing that steps were to make: "Plank and Crate failed: Out of credits." */
export function failuresIn(parts: readonly ChatPart[]): string[] {
  const failures = parts.flatMap(({ output, errorText }) => {
    const { text, error } = recordOf(output);
    const said = String(errorText ?? text ?? error);
    const failed = failedIn(said);
    return failed.length > 0 ? failed : failedInWords(said);
  });
  const byReason = grouped(failures.map(({ name, error }) => [error, name] as const));
  return [...byReason].map(([error, names]) => `${listed(names, LISTED)} failed: ${error}`);
}

/** The same from an answer without data: of a step that made nothing at all, or of an earlier version. */
function failedInWords(said: string) {
  const text = said.replace(/^Failed: /, ""); // it was over after the tool had answered
  const [, one, why] = /^(.+) couldn't be drawn: (.+)/.exec(text) ?? []; // a concept sheet, a rig's parts
  if (one && why) return [{ name: one, error: why }];
  if (!/^(Made|Cut the art of|Drew terrain art for) \d/.test(text)) return [];
  const lines = [/^(.+?) failed: (.+)/, /^- (.+?): failed \((.+)\)$/];
  if (text.startsWith("Made 0 of")) lines.push(/^- (.+?): (.+)/); // sounds
  return text.split("\n").flatMap((each) => {
    const [, name, error] = lines.map((line) => line.exec(each)).find(Boolean) ?? [];
    return name && error ? [{ name, error }] : [];
  });
}

/** "Doing it…", for as long as it takes. */
export function runningLabel(part: ChatPart): string {
  return specByName(toolOf(part))?.activity.running ?? `${labelOf(part)}…`;
}

/** Several steps in one line: "Objects: added 3 objects, changed an object". */
export function summaryOf(steps: readonly string[]): string {
  const all = [...new Set(steps.map((label) => label.trim()).filter(Boolean))];
  const split = all.map((label): [area: string, done: string] => {
    const at = label.indexOf(" · ");
    return at > 0 ? [label.slice(0, at), label.slice(at + 3)] : ["", label];
  });
  const area = split[0]?.[0];
  const isShared = all.length > 1 && area && split.every(([each]) => each === area);
  const items = isShared ? split.map(([, each]) => each) : all;
  const done = items.length > LISTED ? listed(items, LISTED - 1) : items.join(", ");
  return isShared ? `${area}: ${done}` : done;
}

/** What a folded run of steps says of itself. */
export function foldOf(parts: readonly ChatPart[], live: boolean) {
  const states = parts.map((part) => stepState(part, live));
  const at = states.indexOf("running");
  const count = (state: StepState) => states.filter((each) => each === state).length;
  const [failed, stopped] = [count("failed"), count("stopped")];
  const before = parts.slice(0, at < 0 ? parts.length : at);
  const isEnded = (state: StepState) => before.filter((_, index) => states[index] === state).map(labelOf);
  // What failed must not read as done: its number stands behind what was.
  const finished = isEnded("done").length > 0 ? isEnded("done") : isEnded("failed");
  return {
    current: parts[at],
    summary: finished.length > 0 ? summaryOf(finished) : stopped > 0 ? `${counted(stopped, "step")} stopped` : "",
    failed,
    stopped: finished.length > 0 ? stopped : 0,
  };
}

export type Question = {
  question: string;
  header?: string;
  options: { label: string; description?: string }[];
  multiSelect?: true;
};

/** The questions that the AI asks, as far as they can be answered. */
export function questionsOf(input: unknown): Question[] {
  const { questions } = recordOf(input);
  if (!Array.isArray(questions)) return [];
  return questions.filter(isRecord).flatMap(({ question, header, options, multiSelect }) => {
    const usable = (Array.isArray(options) ? options : []).filter(isRecord).flatMap(({ label, description }) => {
      if (!isText(label)) return [];
      return [{ label, ...(isText(description) && { description }) }];
    });
    if (!isText(question) || usable.length === 0) return [];
    return [
      {
        question,
        ...(isText(header) && { header }),
        options: usable,
        ...(multiSelect === true && { multiSelect: true as const }),
      },
    ];
  });
}

const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

/** A line for each question that was answered. Both lists go by the questions' places. */
export function answerText(
  questions: readonly Question[],
  picked: readonly (readonly string[])[],
  own: readonly string[],
): string {
  const lines = questions.flatMap((question, index) => {
    const said = [...(picked[index] ?? []), own[index]?.trim() ?? ""].filter(Boolean);
    return said.length > 0 ? [`${startOf(question)}${said.join(", ")}`] : [];
  });
  return lines.join("\n");
}

const startOf = ({ question, header }: Question) => `${header === undefined ? question : `${header}:`} `;

/** The options that such a text names, by the questions' places: it alone is kept. */
export function pickedIn(answer: string, questions: readonly Question[]): string[][] {
  const lines = answer.split("\n");
  return questions.map((question) => {
    const start = startOf(question);
    let said = `, ${lines.find((line) => line.startsWith(start))?.slice(start.length) ?? ""}, `;
    // The longest first: "Slow" is no answer of its own in "Slow, calm".
    const labels = question.options.map(({ label }) => label).sort((a, b) => b.length - a.length);
    const picked = labels.filter((label) => {
      const before = said;
      said = said.replace(`, ${label}, `, ", ");
      return said !== before;
    });
    return question.options.flatMap(({ label }) => (picked.includes(label) ? label : []));
  });
}

/** Whether the user is to see a question. One that the studio has refused is asked again in another way. */
export function isShown(part: ChatPart): boolean {
  return (part.state !== "output-error" || part.errorText === STOPPED) && questionsOf(part.input).length > 0;
}

/**
 * The question of the last message that can still be answered: only the newest that is shown can. When its reply is over, the answer is
 * the user's next message.
 */
export function openQuestion(parts: readonly ChatPart[]): ChatPart | undefined {
  const part = parts.findLast((each) => isQuestion(each) && isShown(each));
  return part && answeredIn(part.output) === undefined ? part : undefined;
}

/** The AI stands still until the user answers. */
export function waitsForAnswer(parts: readonly ChatPart[]): boolean {
  return openQuestion(parts)?.state === "input-available";
}
