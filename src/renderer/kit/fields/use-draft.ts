import {
  type ChangeEvent,
  type FocusEvent,
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { keepUnsaved } from "../../window/saving.ts";
import { say } from "../../window/telling.ts";
import { because, plainError, quoted } from "../../window/words.ts";
import { leaveField } from "../items.ts";
import { whenReleased } from "../layers.tsx";
import { useReadOnly } from "../read-only.ts";

type Area = HTMLInputElement | HTMLTextAreaElement;

/** Nothing when the text was saved, else the reason why it wasn't. To throw is to refuse as well. */
// biome-ignore lint/suspicious/noConfusingVoidType: a setter fits as it is, while an answer of another kind stays an error
export type SaveAnswer = void | string | Promise<string | undefined | void>;

export type DraftOptions = {
  value: string;
  onSave(text: string): SaveAnswer;
  /**
   * What to save of a typed text, by default the text as it was typed. Nothing puts the old text back; a problem keeps
   * the typed one, unsaved, with the reason.
   */
  accept?(text: string): string | undefined | { problem: string };
  /** The key that leaves the field, and so saves: Enter, or Enter with Ctrl or Cmd. */
  leaveKey?: "enter" | "mod+enter";
  /** Every key press stays in the field: no shortcut and no dialog sees it. */
  holdsKeys?: boolean;
  /** Saves in every pause of the typing too, for texts that would be missed after a crash. */
  savesInPauses?: boolean;
};

type Draft = {
  text: string;
  /** What is saved of it already: a text that doesn't differ from it is not worth saving. */
  start: string;
  /** The `value` that the typing builds on. */
  base: string;
  /** The `value` of the moment in which the text was sent. Until it changes, the text on screen is ahead of it. */
  ahead?: string;
  problem?: string;
  /** What somebody else wrote here while the user was typing. The user's own text has taken its place. */
  theirs?: string;
};

/** How long a saved text stays on screen when `value` never follows it. */
const FOLLOW_MS = 1000;
const PAUSE_MS = 1000;

/**
 * The rules that all text fields share. Typing wins: a field with unsaved typing takes no value from outside, and when it
 * saves over one, both are at hand. Leaving the field saves, and so does taking it off the page; Escape brings back the
 * text with which the field was entered, and leaves the typed one in the field's undo; a refused text stays, with the
 * reason.
 *
 * Give a field a `key` when what it edits can change: what was typed for one thing is then never saved to the next.
 */
export function useDraft({ value, onSave, accept = (text) => text, leaveKey, holdsKeys, savesInPauses }: DraftOptions) {
  const readOnly = useReadOnly();
  const [draft, show] = useState<Draft>();
  // A field can be cancelled and left within one event, before anything is drawn again.
  const newest = useRef(draft);
  const focused = useRef(false);
  const entered = useRef(value);
  const dropped = useRef<{ text: string; offeredTo?: Area }>(undefined);
  const sent = useRef<string[]>([]);
  const sends = useRef(0);
  const answered = useRef(0);
  const refused = useRef<string>(undefined);
  const forget = useRef(() => {});
  const gone = useRef(false);
  const leftByEnter = useRef<Area>(undefined);

  const unsaved = draft !== undefined && draft.text !== draft.start;
  // Whoever stores a text may trim it: that takes no blank from under the caret.
  const text = draft && (unsaved || draft.ahead === value || same(draft.text, value)) ? draft.text : value;

  function put(next: Draft): void {
    newest.current = next;
    show(next);
  }

  function type(typed: string): void {
    const before = unsaved ? draft : { ...draft, start: text, base: value };
    put({ ...before, text: typed });
  }

  function putBack(): void {
    if (answered.current === sends.current) forget.current();
    const current = newest.current;
    if (current) put({ ...current, text: current.start, problem: undefined });
  }

  /** Back to the text with which the field was entered, also when a pause has saved a newer one. */
  function giveUp(): void {
    const current = newest.current;
    if (!current || current.text === entered.current) return;
    dropped.current = { text: current.text };
    put({ ...current, text: entered.current, problem: undefined });
  }

  /** Shows why a text is refused. Whoever left the field by Enter is there again, to put it right. */
  function refuse(next: Draft): void {
    put(next);
    const field = leftByEnter.current;
    leftByEnter.current = undefined;
    if (field) setTimeout(() => document.activeElement === document.body && field.focus());
  }

  /** What is worth saving now, if anything. */
  function pending(): ReturnType<NonNullable<DraftOptions["accept"]>> {
    const current = newest.current;
    if (!current || current.text === current.start) return undefined;
    const accepted = accept(current.text);
    return accepted === current.start ? undefined : accepted;
  }

  /** In a pause the field keeps what is typed as it is: whoever goes on writing finds the blank that they ended with. */
  async function save(inPause = false): Promise<void> {
    const next = pending();
    const before = newest.current;
    if (next === undefined || !before) {
      if (inPause) return;
      putBack();
      return letGo();
    }
    refused.current = undefined;
    if (typeof next !== "string") {
      if (gone.current) return lose(before.text, next.problem);
      refused.current = before.text;
      waitFor(before.text, Promise.resolve(next.problem));
      return refuse({ ...before, problem: next.problem });
    }
    const known = [before.base, before.start, next, ...sent.current];
    const theirs = known.some((text) => same(text, value)) ? before.theirs : value;
    sent.current = [...sent.current.slice(-9), next];
    const send = ++sends.current;
    const typed = inPause ? before.text : next;
    put({ text: typed, start: next, base: value, ahead: value, theirs });
    const answer = problemOf(() => onSave(next));
    waitFor(next, answer);
    const problem = await answer;
    if (send !== sends.current) return;
    answered.current = send;
    if (problem === undefined) {
      forget.current();
      return letGo();
    }
    if (gone.current) return lose(next, problem);
    refused.current = typed;
    whenReleased(() => {
      const current = newest.current;
      if (current) refuse({ ...current, start: before.start, base: before.base, theirs: before.theirs, problem });
    });
  }

  /** Shows the `value` again that never followed, but not under the user's hands. */
  function letGo(): void {
    const send = sends.current;
    if (newest.current?.ahead === undefined || answered.current < send) return;
    setTimeout(() => {
      const current = newest.current;
      if (current && send === sends.current && !focused.current) put({ ...current, ahead: undefined });
    }, FOLLOW_MS);
  }

  /** The window doesn't close, and nothing paid begins, until the answer is there. */
  function waitFor(typed: string, answer: Promise<string | undefined>): void {
    forget.current();
    forget.current = keepUnsaved(async () => {
      const problem = await answer;
      return problem === undefined ? undefined : because(`${quoted(typed)} isn't saved`, problem);
    });
  }

  /** The field that could keep the text and show the reason isn't there any more. */
  function lose(typed: string, problem: string): void {
    forget.current();
    say(because(`${quoted(typed)} wasn't saved`, problem), "warn");
  }

  /** Whether the user's words, saved in a pause of this visit, have just made way for somebody else's under their hands. */
  function isOverwritten({ text, start, ahead }: Draft): boolean {
    const isTheirs = text === start && text !== entered.current && sent.current.includes(text);
    return focused.current && ahead === undefined && isTheirs && !same(text, value);
  }

  const valueCame = useEffectEvent(() => {
    const current = newest.current;
    if (!current) {
      entered.current = value; // Escape brings back nothing older
      return;
    }
    if (current.problem !== undefined && current.text === value) {
      forget.current(); // a call can fail after its text has arrived: then nothing is left to save
      put({ text: value, start: value, base: value });
    } else if (current.ahead !== undefined && current.ahead !== value) put({ ...current, ahead: undefined });
    else if (isOverwritten(current)) put({ text: value, start: value, base: value, theirs: current.text });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: at every new value, and when a reason comes after it
  useLayoutEffect(() => valueCame(), [value, draft?.problem]);

  const pauseCame = useEffectEvent(() => void save(true));
  useEffect(() => {
    if (!savesInPauses || !unsaved || text === refused.current) return; // it would be refused again
    const timer = setTimeout(() => pauseCame(), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [savesInPauses, unsaved, text]);

  const takenAway = useEffectEvent(() => {
    gone.current = true;
    const current = newest.current;
    if (focused.current) void save();
    else if (current?.problem !== undefined && current.text !== current.start) lose(current.text, current.problem);
  });
  useLayoutEffect(() => {
    gone.current = false;
    return () => takenAway();
  }, []);

  const bind = {
    dir: "auto", // Arabic runs from right to left, whatever the window's own language
    value: text,
    readOnly,
    "aria-invalid": draft?.problem !== undefined && unsaved,
    onChange: (event: ChangeEvent<Area>) => type(event.target.value),
    onFocus: ({ currentTarget }: FocusEvent<Area>) => {
      focused.current = true;
      leftByEnter.current = undefined;
      entered.current = unsaved ? draft.start : text;
      const thrownAway = dropped.current;
      if (readOnly || !thrownAway || thrownAway.offeredTo === currentTarget) return;
      thrownAway.offeredTo = currentTarget;
      putInUndo(currentTarget, thrownAway.text);
    },
    onBlur: () => {
      focused.current = false;
      void save();
    },
    onKeyDown: (event: KeyboardEvent<Area>) => {
      if (holdsKeys && event.key !== "F6") event.stopPropagation(); // F6 leaves the field, as Tab does
      if (event.nativeEvent.isComposing) return; // the key belongs to the input method
      const leaves = leaveKey === "enter" || (leaveKey === "mod+enter" && (event.ctrlKey || event.metaKey));
      if (event.key === "Escape") giveUp();
      else if (event.key !== "Enter" || !leaves) return;
      event.preventDefault(); // done: whoever sees the key after this leaves it alone
      if (event.key === "Enter") leftByEnter.current = event.currentTarget;
      leaveField(event.currentTarget);
    },
  };

  return {
    bind,
    /** As if the user had typed this text, for keys that change what stands in the field. */
    type,
    problem: unsaved ? draft.problem : undefined,
    /** There when the user's text was saved over somebody else's. */
    other:
      draft?.theirs === undefined
        ? undefined
        : {
            text: draft.theirs,
            /** Saves theirs, and has the user's own at hand in its place. */
            swap(): void {
              put({ text: draft.theirs as string, start: text, base: value, theirs: text });
              void save();
            },
            dismiss: () => put({ ...draft, theirs: undefined }),
          },
  };
}

/** What a field's own line below it needs to know. */
export type FieldState = Pick<ReturnType<typeof useDraft>, "problem" | "other">;

function same(a: string, b: string): boolean {
  return a === b || a.trim() === b.trim();
}

/** One step back in the field's own undo gives the text, and one more what stands there now. */
function putInUndo(area: Area, text: string): void {
  const now = area.value;
  const { selectionStart, selectionEnd } = area;
  for (const content of [text, now]) {
    area.select();
    // The only way into a field's undo. It may go some day, and then only this is lost.
    document.execCommand(content ? "insertText" : "delete", false, content);
  }
  area.setSelectionRange(selectionStart, selectionEnd);
}

/** The reason why something was refused, for what has no draft. The window doesn't close until the answer is there. */
export async function answerOf(what: string, save: () => SaveAnswer): Promise<string | undefined> {
  const answer = problemOf(save);
  const done = keepUnsaved(async () => {
    const problem = await answer;
    return problem === undefined ? undefined : because(`${quoted(what)} isn't saved`, problem);
  });
  await answer;
  done();
  return answer;
}

/** What validation says of too long a text is worded for programs. */
const TOO_LONG = /^[\w.]+: Too big: expected string to have <=(\d+) characters$/;

async function problemOf(save: () => SaveAnswer): Promise<string | undefined> {
  try {
    const problem = (await save()) || undefined;
    return problem?.replace(TOO_LONG, (_, most) => `at most ${Number(most).toLocaleString()} characters fit`);
  } catch (error) {
    return plainError(error) || "something went wrong";
  }
}
