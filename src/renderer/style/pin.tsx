import { MoveDiagonal2, Pencil, X } from "lucide-react";
import { type CSSProperties, memo, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import type { StoreApi } from "zustand/vanilla";
import type { MoodPin } from "../../shared/design/records/style.ts";
import { gameFile } from "../../shared/games.ts";
import { IconButton } from "../kit/buttons.tsx";
import { areaCls, FieldNote } from "../kit/fields/text-fields.tsx";
import { type SaveAnswer, useDraft } from "../kit/fields/use-draft.ts";
import { Picture } from "../kit/pictures/picture.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { type Backing, backingFor, learnSize, pinBox, sizeOf, type View } from "./board-view.ts";
import styles from "./pin.module.css";

type PinProps = {
  projectId: string;
  pin: MoodPin;
  /** Where it is shown: while it is dragged that is ahead of the design. */
  x: number;
  y: number;
  w: number;
  selected: boolean;
  /** What it says of itself in its corner. */
  tag?: string;
  tagTitle?: string;
  isLook?: boolean;
  /** Its note is open for writing. */
  noting: boolean;
  view: StoreApi<View>;
  onNote(pin: string): void;
  onRemove(pin: string): void;
};

/** A stored picture comes with a small copy whose longer side is this. */
const SMALL = 320;
/** Pixels that are drawn so much larger are meant to be seen. */
const CRISP = 2.2;

/** One picture on the board. The board itself hears what is done to it with the pointer. */
export const Pin = memo(function Pin(props: PinProps) {
  const { projectId, pin, x, y, w, selected, tag, tagTitle, isLook, noting, view, onNote, onRemove } = props;
  const { id, image, note, source } = pin;
  const readOnly = useReadOnly();
  const [backing, setBacking] = useState<Backing>("none");
  const [, setLoaded] = useState(0);
  const size = sizeOf(image.id);
  const isLarge = useStore(view, ({ zoom }) => w * zoom * devicePixelRatio > SMALL);
  const isCrisp = useStore(view, ({ zoom }) => size?.isWhole === true && w * zoom > CRISP * size.w);
  const [isMissing, setMissing] = useState(false);
  const { h } = pinBox({ x, y, w, image });

  return (
    <div
      data-pin={id}
      data-selected={selected || undefined}
      className={styles.pin}
      style={{ transform: `translate(${x}px, ${y}px)`, width: w }}
    >
      <div className={styles.picture} data-backing={backing} style={{ height: h }}>
        <Picture
          src={gameFile(projectId, `images/${image.id}${isLarge || isMissing ? "" : ".thumb"}.png`)}
          alt={note || source || ""}
          decoding="async"
          data-crisp={isCrisp || undefined}
          onError={() => setMissing(true)}
          onLoad={({ currentTarget: picture }) => {
            const { naturalWidth, naturalHeight } = picture;
            const isWhole = isLarge || isMissing || Math.max(naturalWidth, naturalHeight) < SMALL;
            learnSize(image.id, { w: naturalWidth, h: naturalHeight, isWhole });
            setBacking(backingFor(image.id, picture));
            setLoaded((count) => count + 1);
          }}
        />
      </div>
      {tag && (
        <span className={styles.tag} data-look={isLook || undefined} title={tagTitle}>
          {tag}
        </span>
      )}
      {!readOnly && (
        <>
          <span data-own className={styles.actions}>
            <IconButton size="xs" icon={Pencil} label="Note what you like about it" onClick={() => onNote(id)} />
            <IconButton size="xs" icon={X} label="Take it off the board" onClick={() => onRemove(id)} />
          </span>
          <span data-handle title="Drag to resize" className={styles.handle}>
            <MoveDiagonal2 />
          </span>
        </>
      )}
      {note && !noting && (
        <p dir="auto" className={styles.note}>
          {note}
        </p>
      )}
    </div>
  );
});

type NoteEditorProps = {
  pin: MoodPin;
  x: number;
  y: number;
  w: number;
  onSave(text: string): SaveAnswer;
  onClose(): void;
};

/** Stands right below its pin. Enter and leaving it save, Escape gives up. */
export function NoteEditor({ pin, x, y, w, onSave, onClose }: NoteEditorProps) {
  const { bind, ...state } = useDraft({
    value: pin.note,
    onSave,
    accept: (text) => text.trim(),
    leaveKey: "enter",
    holdsKeys: true,
    savesMeanwhile: true,
  });
  const area = useRef<HTMLTextAreaElement>(null);
  useEffect(() => area.current?.focus({ preventScroll: true }), []);
  const { h } = pinBox({ x, y, w, image: pin.image });
  return (
    <div
      data-own
      className={styles.editor}
      style={
        { transform: `translate(${x}px, ${y + h}px) scale(calc(1 / var(--zoom)))`, "--w": `${w}px` } as CSSProperties
      }
    >
      <textarea
        ref={area}
        rows={2}
        maxLength={200}
        placeholder="What you like about it: the candlelight, the paper texture…"
        aria-label="What you like about it"
        className={areaCls}
        {...bind}
        onKeyDown={(event) => {
          if (event.key === "Enter" && event.shiftKey) event.stopPropagation();
          else bind.onKeyDown(event);
        }}
        onBlur={({ currentTarget }) => {
          bind.onBlur();
          if (document.activeElement !== currentTarget) onClose(); // the window losing the focus is not the end of writing
        }}
      />
      <FieldNote {...state} />
    </div>
  );
}
