import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { MarkdownField } from "../fields/markdown-field.tsx";
import { InlineText, TextArea, TextBox, TextInput } from "../fields/text-fields.tsx";

const FIELDS = { TextInput, TextBox, TextArea, InlineText, MarkdownField };

const root = createRoot(document.body);

/** What is to happen after a second or more. A busy computer would take that long between two keys of a test. */
const later = new Map<number, () => void>();
const { setTimeout: wait, clearTimeout: forget } = window;
let timers = 0;
Object.assign(window, {
  setTimeout(act: () => void, ms = 0): number {
    if (ms < 1000) return wait(act, ms);
    later.set(--timers, act);
    return timers;
  },
  clearTimeout(timer: number): void {
    if (!later.delete(timer)) forget(timer);
  },
});

/** A field on an otherwise empty page, and what the world around it sees and does. */
const stage = {
  saved: [] as string[],
  keys: [] as string[],
  /** The reason with which saves are refused. */
  problem: undefined as string | undefined,
  setValue(_value: string): void {},
  /** Lets the time pass that nothing else here does. */
  pause(): void {
    const due = [...later.values()];
    later.clear();
    for (const act of due) act();
  },
  takeAway: () => flushSync(() => root.render(null)),
  show(name: keyof typeof FIELDS): void {
    stage.takeAway(); // which can save
    stage.saved = [];
    stage.keys = [];
    stage.problem = undefined;
    flushSync(() => root.render(<World key={Math.random()} name={name} />));
  },
};
Object.assign(window, { stage });
document.addEventListener("keydown", ({ key }) => stage.keys.push(key));

function World({ name }: { name: keyof typeof FIELDS }): ReactNode {
  const [value, setValue] = useState("old");
  stage.setValue = (next) => flushSync(() => setValue(next));
  const Field = FIELDS[name];
  const isLine = name === "TextInput" || name === "InlineText";
  return (
    <>
      <button type="button" aria-label="Before" />
      <Field
        value={value}
        onSave={async (text: string, joined?: (now: string) => string) => {
          const stored = isLine ? text : (joined?.(value) ?? text);
          stage.saved.push(stored);
          if (stage.problem === undefined) setValue(stored);
          return stage.problem;
        }}
      />
      <button type="button" aria-label="After" />
    </>
  );
}
