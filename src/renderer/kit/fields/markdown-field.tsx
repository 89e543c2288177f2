import { PencilLine } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../icon-button.tsx";
import { Markdown } from "../markdown.tsx";
import { areaCls } from "./look.ts";
import styles from "./markdown-field.module.css";
import { NotSaved } from "./not-saved.tsx";
import { type SaveAnswer, useDraft } from "./use-draft.ts";

const LINE_PX = 22;

export interface MarkdownFieldProps {
  value: string;
  onSave(text: string): SaveAnswer;
  placeholder?: string;
  minRows?: number;
}

/** Formatted text that turns into the text behind it when it is clicked. */
export function MarkdownField({ value, onSave, placeholder, minRows = 4 }: MarkdownFieldProps) {
  const [editing, setEditing] = useState(false);
  const { bind, problem } = useDraft({ value, onSave, leaveKey: "mod+enter" });

  if (editing) {
    return (
      <textarea
        {...bind}
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here
        autoFocus
        placeholder={placeholder}
        className={`${areaCls} ${styles.area}`}
        style={{ minHeight: minRows * LINE_PX }}
        onBlur={(event) => {
          bind.onBlur();
          // The window losing the focus is not the end of writing.
          if (document.activeElement !== event.currentTarget) setEditing(false);
        }}
      />
    );
  }
  return (
    // biome-ignore lint/a11y: the button inside is this click for the keyboard
    <div
      className={styles.shown}
      title="Click to edit"
      onClick={() => {
        if (getSelection()?.isCollapsed !== false) setEditing(true); // a selected passage is for copying
      }}
    >
      {bind.value.trim() ? <Markdown text={bind.value} /> : <p className={styles.placeholder}>{placeholder}</p>}
      <IconButton icon={PencilLine} label="Edit" className={styles.edit} onClick={() => setEditing(true)} />
      <NotSaved problem={problem} />
    </div>
  );
}
