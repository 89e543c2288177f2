import { createStore } from "zustand/vanilla";
import { keepUnsaved } from "../../window/saving.ts";
import { dropStored, readStored, writeStored } from "../../window/stored.ts";
import { say } from "../../window/telling.ts";
import { because, quoted } from "../../window/words.ts";

type DraftHost = {
  /** What is stored. */
  value: string;
  /** Gives the reason when the text is refused. */
  onSave(text: string): Promise<string | undefined>;
  /**
   * What to save of a typed text, by default the text as it was typed. Nothing puts the old text back; a problem keeps
   * the typed one, unsaved, with the reason.
   */
  accept?(text: string): string | undefined | { problem: string };
  /** Saves while the user types, too, for texts that would be missed after a crash. */
  savesMeanwhile?: boolean | undefined;
  /** Where the window keeps a refused text until it is saved (`draftKey`). Without it, the text goes with its field. */
  keepAs?: string | undefined;
};

export type Draft = {
  /** What is stored, as the field heard last. */
  value: string;
  /** What stands in the field. */
  text: string;
  /** What was in the field, or was saved, last: `text` differs from it while there is something to save. */
  saved: string;
  /** On its way, without an answer yet. */
  sending?: { text: string } | undefined;
  /** What was saved is ahead of `value`, which follows in a moment. */
  leads?: boolean;
  /** The text that was refused last, until it is saved or given up. */
  refused?: { text: string; problem: string } | undefined;
  /** The text that gave way to the one in the field: the user can have it back. */
  other?: string | undefined;
  /** What the user has read or written here. Any other `value` is news to them. */
  known: readonly string[];
  /** While the user is in the field: the text that Escape goes back to. */
  entered?: string | undefined;
};

/** How long a typed letter waits at most: whoever writes without a pause would lose it all in a crash. */
const UNSAVED_MS = 1000;
/** How long a saved text stays on screen when `value` never follows it. */
const FOLLOW_MS = 1000;
const MOST_KNOWN = 10;
/** How it is refused to change what is gone. Until then it was saved as it was written, and the history has it. */
const REMOVED = /\b(was|were) removed meanwhile$|\bis gone$/;

/** Drafts whose field went before the answer came, by `keepAs`: whoever is back sooner finds the text as they left it. */
const unanswered = new Map<string, OpenDraft>();

type OpenDraft = ReturnType<typeof startDraft>;

/** For a field that comes onto the page. */
export function openDraft(host: DraftHost): OpenDraft {
  return unanswered.get(host.keepAs ?? "") ?? startDraft(host);
}

/**
 * What is typed into a field, from the first key until it is stored. Typing wins: while there is something to save,
 * nothing comes into the field from outside. What others write meanwhile is at hand, and saved over.
 */
function startDraft(first: DraftHost) {
  let host = first;
  const store = createStore<Draft>(() => begun(first));
  const get = store.getState;
  let isOpen = false;
  let isKept = get().refused !== undefined;
  let waiting: ReturnType<typeof setTimeout> | undefined;
  let following: ReturnType<typeof setTimeout> | undefined;
  let answer: Promise<void> | undefined;

  function set(changes: Partial<Draft>): void {
    const before = get().refused;
    store.setState(changes);
    const { refused, known } = get();
    if (refused === before || !host.keepAs) return;
    isKept = refused !== undefined && writeStored(host.keepAs, JSON.stringify({ ...refused, known } satisfies Kept));
    if (!refused) dropStored(host.keepAs);
  }

  function type(text: string): void {
    set({ text });
    if (text === get().refused?.text) dontWait();
    else if (host.savesMeanwhile) waiting ??= setTimeout(() => save(true), UNSAVED_MS);
  }

  function dontWait(): void {
    clearTimeout(waiting);
    waiting = undefined;
  }

  /** While the user writes, the text stays as it was typed, with the blank that they ended with. */
  function save(isWriting = false): void {
    dontWait();
    const { text, saved, sending, refused } = get();
    const safe = sending?.text ?? saved;
    const next = text === safe || !host.accept ? text : host.accept(text);
    if (typeof next === "object") refuse(next.problem);
    else if (next !== undefined && next !== safe) {
      if (!isWriting) set({ text: next });
      answer = send({ text: next });
    } else if (!isWriting) {
      set({ text: safe, refused: isAtHand(get()) ? refused : undefined });
      follow();
    }
  }

  async function send(sending: { text: string }): Promise<void> {
    const { text } = sending;
    set({ sending, known: [...get().known, text].slice(-MOST_KNOWN) });
    const problem = await host.onSave(text);
    const { value, refused } = get();
    if (problem === undefined) {
      set({ saved: text, leads: !same(text, value), refused: isAtHand(get()) ? refused : undefined });
    }
    if (get().sending !== sending) return; // there is a newer text by now
    set({ sending: undefined });
    if (problem === undefined) follow();
    else refuse(problem);
  }

  function refuse(problem: string): void {
    const { text, value } = get();
    const isThere = same(text, value); // it arrived, and then the call failed
    set(isThere ? { saved: text, refused: undefined } : { refused: { text, problem } });
    if (!isOpen) tellRefused();
  }

  /** There is no field any more that could show the reason. */
  function tellRefused(): void {
    const { text, saved } = get();
    const problem = problemIn(get());
    if (problem === undefined) return;
    const left = isKept ? text : host.savesMeanwhile ? saved : "";
    const what = isKept ? "isn't saved yet, and waits in its field" : "wasn't saved";
    if (left && REMOVED.test(problem)) {
      // Not by which key: while an AI is still at work, that takes back something of the user's own.
      say(`${quoted(left)} went with what was removed meanwhile. Undoing the removal brings it back.`, "warn");
    } else say(because(`${quoted(text)} ${what}`, problem), "warn");
  }

  const isQuiet = () => !get().sending && get().text === get().saved;

  /** Shows what is stored; not before it can have followed what was just saved, and then not under the user's hands. */
  function follow(): void {
    clearTimeout(following); // it was for the text before
    if (get().leads) following = setTimeout(() => get().leads && get().entered === undefined && takeIn(), FOLLOW_MS);
    else takeIn();
  }

  function takeIn(): void {
    const { value, text, entered, known, other } = get();
    if (!isQuiet()) return;
    set({ leads: false });
    if (same(text, value)) return; // whoever stores a text may trim it: that takes no blank from under the caret
    const isUsers = entered !== undefined && text !== entered && known.includes(text);
    set({
      text: value,
      saved: value,
      known: [value],
      entered: text === entered ? value : entered,
      other: isUsers ? text : other === value ? undefined : other,
    });
  }

  const draft = {
    ...store,
    type,

    /** The field is drawn anew, with what holds by now. */
    update(next: DraftHost): void {
      host = next;
      const { value } = next;
      const { text, sending, known, leads } = get();
      if (value === get().value) return;
      set({ value });
      // Of two texts that were saved in a row, the first can arrive after the answer to the second.
      const isOlder = leads && !same(text, value) && known.some((text) => same(text, value));
      if (isQuiet()) {
        if (!isOlder) takeIn();
      } else if (!sending && same(text, value)) set({ saved: text, refused: undefined });
      else if (!known.some((text) => same(text, value))) set({ other: value });
    },

    enter(): void {
      const { saved, sending } = get();
      set({ entered: sending?.text ?? saved });
    },

    /** Back to the text with which the field was entered, also when a newer one was saved meanwhile. Gives what is dropped. */
    giveUp(): string | undefined {
      const { text, entered = text, refused } = get();
      if (text === entered) return undefined;
      set({ text: entered });
      if (refused && isKept) set({ other: text, refused: { ...refused, text } }); // a long text doesn't go by one key
      return text;
    },

    leave(): void {
      save();
      set({ entered: undefined });
    },

    /** Saves the other text, and has the one in the field at hand in its place. */
    swap(): void {
      const { text, other = text } = get();
      set({ text: other, other: text });
      save();
    },

    dismiss(): void {
      set({ other: undefined, refused: isAtHand(get()) ? undefined : get().refused });
    },

    /** The field is on the page. Gives what is to be called when it goes, which saves. */
    show(): () => void {
      isOpen = true;
      // The window doesn't close, and nothing paid begins, until the answer is there.
      const release = keepUnsaved(
        async () => {
          await answer;
          const problem = problemIn(get());
          return problem === undefined ? undefined : because(`${quoted(get().text)} isn't saved`, problem);
        },
        () => isKept,
      );
      return () => {
        isOpen = false;
        const { text, refused } = get();
        if (text !== refused?.text) save();
        else if (!isKept) tellRefused();
        set({ entered: undefined });
        const { keepAs } = host;
        if (keepAs && get().sending) unanswered.set(keepAs, draft);
        void Promise.resolve(answer).then(() => {
          release();
          if (keepAs && !get().sending) unanswered.delete(keepAs);
        });
      };
    },
  };
  return draft;
}

/** Why the text in the field isn't saved. */
export function problemIn(draft: Draft): string | undefined {
  return draft.text === draft.saved || isAtHand(draft) ? undefined : draft.refused?.problem;
}

/** The refused text has given way to another. */
const isAtHand = ({ refused, other }: Draft) => refused !== undefined && refused.text === other;

function same(a: string, b: string): boolean {
  return a === b || a.trim() === b.trim();
}

/** A text that was refused, with what its writer had read in its place. */
type Kept = { text: string; problem: string; known: readonly string[] };

/** A field opens with the text that was refused the last time, or else with what is stored. */
function begun({ value, keepAs }: DraftHost): Draft {
  const kept = JSON.parse((keepAs && readStored(keepAs)) || "null") as Kept | null;
  if (!kept || same(kept.text, value)) return { value, text: value, saved: value, known: [value] };
  const { known, ...refused } = kept;
  const other = known.includes(value) ? undefined : value;
  return { value, text: refused.text, saved: value, known, refused, other };
}
