import { Plus } from "lucide-react";
import { type KeyboardEvent, useRef, useState } from "react";
import { Button } from "../kit/button.tsx";
import { fieldCls } from "../kit/fields/look.ts";
import { NotSaved } from "../kit/fields/not-saved.tsx";
import { useBlueprint } from "../state/blueprint-context.ts";
import styles from "./concept-page.module.css";
import { addSection, hasSection, TITLE_MAX } from "./sections.ts";

/** A button that turns into a field for the new section's title. */
export function AddSection() {
  const { apply, latest } = useBlueprint();
  const [isOpen, setOpen] = useState(false);
  const [problem, setProblem] = useState<string>();
  const closedByKey = useRef(false);

  function close(byKey: boolean): void {
    closedByKey.current = byKey;
    setProblem(undefined);
    setOpen(false);
  }

  async function onKeyDown(event: KeyboardEvent<HTMLInputElement>): Promise<void> {
    if (event.nativeEvent.isComposing) return; // the key belongs to the input method
    if (event.key === "Escape") {
      event.preventDefault();
      return close(true);
    }
    const field = event.currentTarget;
    const title = field.value.trim();
    if (event.key !== "Enter" || !title) return;
    event.preventDefault();
    if (hasSection(latest(), title)) return setProblem(`there is a section “${title}” already.`);
    const { error } = await apply(addSection(title));
    if (!field.isConnected) return; // the user has gone on
    if (error) setProblem(error);
    else close(true);
  }

  if (!isOpen) {
    return (
      <Button
        variant="ghost"
        icon={Plus}
        className={styles.add}
        // Whoever works by keyboard goes on from here.
        autoFocus={closedByKey.current}
        onClick={() => setOpen(true)}
      >
        Add section
      </Button>
    );
  }
  return (
    <div>
      <input
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here
        autoFocus
        className={fieldCls}
        maxLength={TITLE_MAX}
        placeholder="Section title, e.g. Story, World, Characters, Tone…"
        aria-label="Section title"
        aria-invalid={problem !== undefined}
        onKeyDown={onKeyDown}
        onChange={() => setProblem(undefined)}
        onBlur={(event) => {
          // The window losing the focus is not the end of writing.
          if (document.activeElement !== event.currentTarget) close(false);
        }}
      />
      <NotSaved problem={problem} />
    </div>
  );
}
