/**
 * The words in which the chat tells of a call. They are made from what the AI sent, unchecked, so each of these takes any
 * value and lets only what it expects into the text.
 */
import { cutText } from "../cut-text.ts";
import { isRecord, recordOf } from "../record.ts";
import { counted } from "../words.ts";

const MAX = 60;

export function activityText(value: unknown, max = MAX): string | undefined {
  return typeof value === "string" && value ? cutText(value, max) : undefined;
}

/** Stands right after a word: a blank and the text in quotes, or nothing. */
export function activityQuote(value: unknown): string {
  const text = activityText(value);
  return text ? ` “${text}”` : "";
}

export function activityCount(value: unknown, noun: string): string | undefined {
  return Array.isArray(value) ? counted(value.length, noun) : undefined;
}

/** A list's texts in one, each cut to `each`. */
export function activityList(value: unknown, each = MAX): string | undefined {
  const texts = Array.isArray(value) ? value.flatMap((entry) => activityText(entry, each) ?? []) : [];
  return activityText(texts.join(", "));
}

/** The value when it is one of the names that a field takes. */
export function activityChoice<Name extends string>(value: unknown, names: readonly Name[]): Name | undefined {
  return names.find((name) => name === value);
}

/** What a call gave: the data of a whole output. The window holds less of one, and gets it back as it is. */
export function outputData(output: unknown): unknown {
  return isRecord(output) && "ok" in output && "data" in output ? output.data : output;
}

/** How many pictures or animations a call made, from the report that the AI got or from the outcomes themselves. */
export function made(output: unknown, noun: "image" | "animation"): string {
  const data = outputData(output);
  const { text } = recordOf(output);
  if (!Array.isArray(data) && typeof text === "string") {
    const count = /^Made (\d+) /.exec(text)?.[1];
    const failed = text.split("\n").filter((line) => line.includes(" failed: ")).length;
    if (count) return madeText(Number(count), failed, noun);
    return text.startsWith("Still being made") ? `${noun}s still being made` : `${noun}s`;
  }
  const outcomes = Array.isArray(data) ? data : [];
  const failed = outcomes.filter((outcome) => !recordOf(outcome).ok).length;
  return madeText(outcomes.length - failed, failed, noun);
}

function madeText(count: number, failed: number, noun: string): string {
  return `made ${counted(count, noun)}${failed > 0 ? ` (${failed} failed)` : ""}`;
}
