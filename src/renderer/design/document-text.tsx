import type { Node } from "@tiptap/pm/model";
import type { EditorState } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { Editor } from "@tiptap/react";
import { type PointerEvent, useLayoutEffect, useRef } from "react";
import { GDD_INTRO } from "../../shared/brief/game-document.ts";
import type { ConceptSection } from "../../shared/design/design.ts";
import { grouped } from "../../shared/design/lookup.ts";
import { usePending, usePendingAll } from "../changes/pending.ts";
import { PENDING_CLASS, PendingCard, useHoverCard } from "../changes/pending-card.tsx";
import { useBlueprintState } from "../state/blueprint.ts";
import styles from "./design-page.module.css";
import { titleOf } from "./document-parts.ts";

/** Where the user writes. The parts that an AI has changed are marked, and can each be kept or taken back there. */
export function DocumentText({ editor }: { editor: Editor }) {
  const text = useRef<HTMLDivElement>(null);
  const { keys } = usePendingAll("section:");
  const concept = useBlueprintState(({ project }) => project.design.concept);
  const { at, open, stay, leave, close } = useHoverCard<{ key: string; anchor: DOMRect }>();
  const info = usePending(at?.key ?? "");

  useLayoutEffect(() => {
    if (text.current) editor.mount(text.current);
  }, [editor]);
  useLayoutEffect(() => {
    let drawn: { doc: Node; marks: DecorationSet } | undefined;
    const decorations = ({ doc }: EditorState) => {
      if (drawn?.doc !== doc) drawn = { doc, marks: marksOf(doc, concept, keys) };
      return drawn.marks;
    };
    editor.view.setProps({ decorations: keys.length > 0 ? decorations : undefined });
  }, [editor, concept, keys]);

  function follow({ target }: PointerEvent): void {
    const part = (target as Element).closest<HTMLElement>("[data-pending]");
    if (part?.dataset.pending) open({ key: part.dataset.pending, anchor: part.getBoundingClientRect() });
    else leave();
  }
  return (
    <>
      {/* Whoever writes wants to see the text, wherever the pointer was left. */}
      <div
        ref={text}
        tabIndex={-1} // by keyboard one goes on here, and a second Enter writes nothing
        className={styles.paper}
        onPointerOver={follow}
        onPointerLeave={leave}
        onInput={close}
      />
      {info && at && (
        <PendingCard key={at.key} info={info} anchor={at.anchor} onEnter={stay} onLeave={leave} onDone={close} />
      )}
    </>
  );
}

/** A part is known by its title, as when the document is saved. Of two that are called the same, each has its own mark. */
function marksOf(doc: Node, concept: readonly ConceptSection[], keys: readonly string[]): DecorationSet {
  const named = grouped(concept.map(({ id, title }) => [nameOf(title), `section:${id}`] as const));
  const changed = new Set(keys);
  const marks: Decoration[] = [];
  doc.forEach((part, from, index) => {
    const title = titleOf(part) || (index === 0 ? GDD_INTRO : "");
    const key = named.get(nameOf(title))?.shift();
    if (key === undefined || !changed.has(key)) return;
    marks.push(Decoration.node(from, from + part.nodeSize, { class: PENDING_CLASS, "data-pending": key }));
  });
  return DecorationSet.create(doc, marks);
}

const nameOf = (title: string) => title.trim().toLowerCase();
