import { PencilLine } from "lucide-react";
import { type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import { classes } from "../classes.ts";
import { IconButton } from "../icon-button.tsx";
import { Markdown } from "../markdown.tsx";
import { areaCls } from "./look.ts";
import styles from "./markdown-field.module.css";
import { NotSaved } from "./not-saved.tsx";
import { type SaveAnswer, useDraft } from "./use-draft.ts";

type MarkdownFieldProps = {
  value: string;
  onSave(text: string): SaveAnswer;
  placeholder?: string;
  minRows?: number;
};

/** Formatted text that turns into the text behind it when it is clicked. */
export function MarkdownField({ value, onSave, placeholder, minRows = 4 }: MarkdownFieldProps) {
  /** Where in the text writing begins. Nothing while the text is shown. */
  const [start, setStart] = useState<number>();
  const area = useRef<HTMLTextAreaElement>(null);
  const { bind, problem } = useDraft({ value, onSave, leaveKey: "mod+enter" });

  useLayoutEffect(() => {
    if (start === undefined) return;
    area.current?.setSelectionRange(start, start); // first: the focus brings this place into view
    area.current?.focus();
  }, [start]);

  function onClick({ currentTarget, target }: MouseEvent<HTMLElement>): void {
    // Links and the button have clicks of their own, and a selected passage is for copying.
    if ((target as Element).closest("a, button") || getSelection()?.isCollapsed === false) return;
    setStart(clickedPlace(bind.value, currentTarget));
  }

  if (start !== undefined) {
    return (
      <textarea
        {...bind}
        ref={area}
        placeholder={placeholder}
        className={classes(areaCls, styles.area)}
        style={{ minHeight: `${minRows}lh` }}
        onBlur={(event) => {
          bind.onBlur();
          // The window losing the focus is not the end of writing.
          if (document.activeElement !== event.currentTarget) setStart(undefined);
        }}
      />
    );
  }
  return (
    // biome-ignore lint/a11y: the button inside is this click for the keyboard
    <div className={styles.shown} title="Click to edit" onClick={onClick}>
      {bind.value.trim() ? <Markdown text={bind.value} /> : <p className={styles.placeholder}>{placeholder}</p>}
      <IconButton icon={PencilLine} label="Edit" className={styles.edit} onClick={() => setStart(bind.value.length)} />
      <NotSaved problem={problem} />
    </div>
  );
}

/** The place in a text that belongs to the caret which a click has left in its formatted form; else the text's end. */
function clickedPlace(text: string, shown: Element): number {
  const { anchorNode: node = null, anchorOffset: offset = 0 } = getSelection() ?? {};
  if (!(node instanceof Text) || !shown.contains(node)) return text.length;
  const before = document.createRange();
  before.selectNodeContents(shown);
  before.setEnd(node, offset || 1); // at a line's start only the character after the caret tells which line it is
  let place = 0;
  // Markup adds characters between those that are shown, and takes none away.
  for (const character of before.toString()) {
    const found = text.indexOf(character, place);
    if (found >= 0) place = found + character.length;
  }
  return offset ? place : place - 1;
}
