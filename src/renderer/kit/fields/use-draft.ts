import { type ChangeEvent, type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { plainError } from "../plain-error.ts";

type Area = HTMLInputElement | HTMLTextAreaElement;

/** Nothing when the text was saved, else the reason why it wasn't. To throw is to refuse as well. */
// biome-ignore lint/suspicious/noConfusingVoidType: a setter fits as it is, while an answer of another kind stays an error
export type SaveAnswer = void | string | Promise<string | undefined | void>;

export type DraftOptions = {
  value: string;
  onSave(text: string): SaveAnswer;
  /** What to save of a typed text; nothing puts the old text back. By default the text as it was typed. */
  accept?(text: string): string | undefined;
  /** The key that leaves the field, and so saves: Enter, or Enter with Ctrl or Cmd. */
  leaveKey?: "enter" | "mod+enter";
  /** Every key press stays in the field: no shortcut and no dialog sees it. */
  holdsKeys?: boolean;
};

type Draft = {
  text: string;
  /** The text that editing began with: what doesn't differ from it is not worth saving. */
  start: string;
  /** The `value` of the moment in which the text was sent. Until it changes, the text on screen is ahead of it. */
  ahead?: string;
  problem?: string;
};

/** How long a saved text stays on screen when `value` never follows it. */
const FOLLOW_MS = 1000;

/**
 * The rules that all text fields share. Typing wins: a field with unsaved typing takes no value from outside. Leaving
 * the field saves, and so does taking it off the page; Escape saves nothing; a refused text stays, with the reason.
 *
 * Give a field a `key` when what it edits can change: what was typed for one thing is then never saved to the next.
 */
export function useDraft({ value, onSave, accept = (text) => text, leaveKey, holdsKeys }: DraftOptions) {
  const [draft, show] = useState<Draft>();
  // A field can be cancelled and left within one event, before anything is drawn again.
  const newest = useRef(draft);
  const focused = useRef(false);
  const sends = useRef(0);

  const unsaved = draft !== undefined && draft.text !== draft.start;
  const text = unsaved || draft?.ahead === value ? draft.text : value;

  function put(next: Draft): void {
    newest.current = next;
    show(next);
  }

  function type(typed: string): void {
    put({ ...draft, text: typed, start: unsaved ? draft.start : text });
  }

  function putBack(): void {
    const current = newest.current;
    if (current) put({ ...current, text: current.start, problem: undefined });
  }

  /** What is worth saving now, if anything. */
  function pending(): string | undefined {
    const current = newest.current;
    if (!current || current.text === current.start) return undefined;
    const accepted = accept(current.text);
    return accepted === current.start ? undefined : accepted;
  }

  async function save(): Promise<void> {
    const next = pending();
    if (next === undefined) return putBack();
    const start = newest.current?.start ?? value;
    const send = ++sends.current;
    put({ text: next, start: next, ahead: value });
    const problem = await problemOf(() => onSave(next));
    const current = newest.current;
    if (send !== sends.current || !current) return;
    if (problem !== undefined) put({ text: current.text, start, problem });
    else
      setTimeout(() => send === sends.current && put({ ...(newest.current ?? current), ahead: undefined }), FOLLOW_MS);
  }

  // A call can fail after its text has arrived: then nothing is left to save.
  const arrived = draft?.problem !== undefined && draft.text === value;
  const settle = useEffectEvent(() => put({ text: value, start: value }));
  useLayoutEffect(() => {
    if (arrived) settle();
  }, [arrived]);

  const takenAway = useEffectEvent(() => {
    const next = focused.current ? pending() : undefined;
    if (next === undefined) return;
    try {
      void onSave(next); // nobody is left to show a reason: a failure goes the way of every unhandled one
    } catch (error) {
      reportError(error);
    }
  });
  useLayoutEffect(() => () => takenAway(), []);

  const bind = {
    dir: "auto", // Arabic runs from right to left, whatever the window's own language
    value: text,
    "aria-invalid": draft?.problem !== undefined && unsaved,
    onChange: (event: ChangeEvent<Area>) => type(event.target.value),
    onFocus: () => {
      focused.current = true;
    },
    onBlur: () => {
      focused.current = false;
      void save();
    },
    onKeyDown: (event: KeyboardEvent<Area>) => {
      if (holdsKeys) event.stopPropagation();
      if (event.nativeEvent.isComposing) return; // the key belongs to the input method
      const leaves = leaveKey === "enter" || (leaveKey === "mod+enter" && (event.ctrlKey || event.metaKey));
      if (event.key === "Escape") putBack();
      else if (event.key !== "Enter" || !leaves) return;
      event.preventDefault(); // done: whoever sees the key after this leaves it alone
      event.currentTarget.blur();
    },
  };
  return { bind, problem: unsaved ? draft.problem : undefined };
}

async function problemOf(save: () => SaveAnswer): Promise<string | undefined> {
  try {
    return (await save()) || undefined;
  } catch (error) {
    return plainError(error) || "something went wrong";
  }
}
