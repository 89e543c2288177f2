import { Plus, X } from "lucide-react";
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { Button, IconButton } from "../buttons.tsx";
import { classes } from "../classes.ts";
import { whenReleased } from "../layers.tsx";
import { useReadOnly } from "../read-only.ts";
import styles from "./text-fields.module.css";
import { type DraftOptions, type FieldState, type SaveAnswer, useDraft } from "./use-draft.ts";

/** The look that one-line fields, drop-downs and what stands in for them share. */
export const fieldLook = classes(styles.look, styles.line);
/** `fieldLook` at full width. */
export const fieldCls = classes(fieldLook, styles.wide);
/** The same look for areas of several lines. */
export const areaCls = classes(styles.look, styles.area, styles.wide);

/** A control with its label above it and, below it, a hint. */
export function Field({ label, hint, children }: { label: string; hint?: ReactNode; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
    <label className={styles.field}>
      <span className={styles.label}>{label}</span>
      {children}
      {hint && <span className={styles.hint}>{hint}</span>}
    </label>
  );
}

/**
 * Stands under every field: why its text wasn't saved, or what somebody else wrote there meanwhile. `floating` keeps the
 * field's surroundings where they are.
 */
export function FieldNote({ problem, other, floating }: Partial<FieldState> & { floating?: boolean }) {
  if (problem !== undefined) {
    return (
      <span role="alert" className={classes(styles.note, floating && styles.floating)}>
        Not saved: {problem}
      </span>
    );
  }
  if (!other) return null;
  return (
    <span role="status" className={classes(styles.note, styles.other, floating && styles.floating)}>
      There is another version, written meanwhile.
      <Button size="xs" title={other.text || "Empty"} onClick={other.swap}>
        Use that one
      </Button>
      <IconButton size="xs" icon={X} label="Keep this one" onClick={other.dismiss} />
    </span>
  );
}

type TextProps<Element extends "input" | "textarea"> = Omit<ComponentProps<Element>, "value" | "onChange" | "ref"> & {
  value: string;
  onSave(text: string): SaveAnswer;
  /** What it names was made just now: it begins with the focus, and the first key takes the place of the whole text. */
  startsSelected?: boolean;
};

function useStart(startsSelected: boolean | undefined) {
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  useEffect(() => {
    if (!startsSelected) return;
    field.current?.focus();
    field.current?.select();
  }, [startsSelected]);
  return field as RefObject<null>; // either element fits
}

/** A one-line field. It saves its trimmed text when it is left, and Enter leaves it. */
export function TextInput({ value, onSave, startsSelected, required, className, ...input }: TextProps<"input">) {
  const { bind, ...state } = useDraft({
    value,
    onSave,
    accept: (text) => (required ? text.trim() || undefined : text.trim()),
    leaveKey: "enter",
    holdsKeys: true,
  });
  return (
    <>
      <input type="text" ref={useStart(startsSelected)} {...input} {...bind} className={classes(fieldCls, className)} />
      <FieldNote {...state} />
    </>
  );
}

/**
 * A name or a heading that reads as plain text and is edited in place. It is never left empty. A long one goes on in the
 * next line; where there is only one, `oneLine` cuts it, and the tooltip shows it whole.
 */
export function InlineText({
  value,
  onSave,
  startsSelected,
  oneLine,
  className,
  ...area
}: TextProps<"textarea"> & { oneLine?: boolean }) {
  const { bind, ...state } = useDraft({
    value,
    onSave,
    accept: (text) => text.replace(/\s+/g, " ").trim() || undefined,
    leaveKey: "enter",
  });
  const field = {
    ref: useStart(startsSelected),
    ...area,
    ...bind,
    className: classes(styles.inline, className),
  };
  return (
    <span className={styles.frame}>
      {oneLine ? (
        <input type="text" title={value} {...(field as ComponentProps<"input">)} />
      ) : (
        <textarea rows={1} {...field} />
      )}
      <FieldNote {...state} floating />
    </span>
  );
}

/** Several lines of text, saved when the field is left and in pauses. It can be made higher. */
export function TextArea(props: TextProps<"textarea">) {
  return <Area {...props} className={classes(styles.resizable, props.className)} />;
}

/** Several lines of text in a fixed place: Ctrl+Enter or Cmd+Enter leaves it, and no key gets out of it. */
export function TextBox(props: TextProps<"textarea">) {
  return <Area {...props} className={classes(styles.fixed, props.className)} leaveKey="mod+enter" holdsKeys />;
}

function Area({
  value,
  onSave,
  startsSelected,
  leaveKey,
  holdsKeys,
  className,
  rows = 3,
  ...area
}: TextProps<"textarea"> & Pick<DraftOptions, "leaveKey" | "holdsKeys">) {
  const { bind, ...state } = useDraft({ value, onSave, leaveKey, holdsKeys, savesInPauses: true });
  return (
    <>
      <textarea
        ref={useStart(startsSelected)}
        rows={rows}
        {...area}
        {...bind}
        className={classes(areaCls, className)}
      />
      <FieldNote {...state} />
    </>
  );
}

type AddByNameProps = {
  /** "Add section" */
  label: string;
  placeholder: string;
  maxLength?: number;
  onAdd(name: string): SaveAnswer;
};

/** A button that turns into a field for the name of something new. */
export function AddByName({ label, placeholder, maxLength, onAdd }: AddByNameProps) {
  const [isOpen, setOpen] = useState(false);
  const [problem, setProblem] = useState<string>();
  const button = useRef<HTMLButtonElement>(null);

  function close(): void {
    flushSync(() => {
      setProblem(undefined);
      setOpen(false);
    });
    // Whoever works by keyboard goes on from here, unless what was added has taken the focus.
    if (document.activeElement === document.body) button.current?.focus();
  }

  async function onKeyDown(event: KeyboardEvent<HTMLInputElement>): Promise<void> {
    if (event.nativeEvent.isComposing) return; // the key belongs to the input method
    const field = event.currentTarget;
    const name = field.value.trim();
    if (event.key !== "Escape" && (event.key !== "Enter" || !name)) return;
    event.preventDefault();
    const reason = event.key === "Enter" && (await onAdd(name));
    if (!field.isConnected) return; // the user has gone on
    if (reason) setProblem(reason);
    else close();
  }

  if (useReadOnly()) return null;
  if (!isOpen) {
    return (
      <Button ref={button} variant="ghost" icon={Plus} onClick={() => setOpen(true)}>
        {label}
      </Button>
    );
  }
  return (
    <div>
      <input
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here
        autoFocus
        className={fieldCls}
        maxLength={maxLength}
        placeholder={placeholder}
        aria-label={label}
        aria-invalid={problem !== undefined}
        onKeyDown={onKeyDown}
        onChange={() => setProblem(undefined)}
        onBlur={(event) => {
          // The window losing the focus is not the end of writing.
          if (document.activeElement !== event.currentTarget) whenReleased(() => setOpen(false));
        }}
      />
      <FieldNote problem={problem} />
    </div>
  );
}
