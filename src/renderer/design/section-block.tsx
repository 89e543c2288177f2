/*
 * Shows one section of the concept with its title, its text and the buttons to move or delete it.
 * It keeps no state of its own: what it shows comes in as props. Moving and deleting hand over a
 * function of the design instead of a finished edit, so the section is looked up by its id in the
 * design that function is given.
 */
import { ArrowDown, ArrowUp, Trash2 } from "lucide-react";
import { memo } from "react";
import type { ConceptSection } from "../../shared/design/records/concept.ts";
import { InlineText } from "../kit/fields/inline-text.tsx";
import { MarkdownField } from "../kit/fields/markdown-field.tsx";
import { IconButton } from "../kit/icon-button.tsx";
import { useBlueprint } from "../state/blueprint-context.ts";
import styles from "./section-block.module.css";
import { changeSection, moveSection, removeSection, TITLE_MAX } from "./sections.ts";

type SectionBlockProps = { section: ConceptSection; isFirst: boolean; isLast: boolean; isSelected: boolean };

export const SectionBlock = memo(function SectionBlock({ section, isFirst, isLast, isSelected }: SectionBlockProps) {
  // Deleting needs `applyPlan`, as `removeSection` gives a list of edits and, where there is text,
  // a question to go with it. A move is one edit or null.
  const { apply, applyPlan } = useBlueprint();

  // A button marked as disabled still calls this. At the top, index 0 and step -1 give -1, for
  // which `moveSection` returns null instead of an edit.
  async function move(button: Element, step: 1 | -1): Promise<void> {
    await apply(moveSection(section.id, step));
    button.scrollIntoView({ block: "nearest" }); // it went along, and may be wanted again
  }

  // False becomes undefined, which leaves `data-selected` out: as "false" it would still match a
  // selector for the bare attribute.
  return (
    <section data-section={section.id} data-selected={isSelected || undefined} className={styles.block}>
      <div className={styles.head}>
        <h2 className={styles.title}>
          <InlineText
            value={section.title}
            maxLength={TITLE_MAX}
            aria-label="Section title"
            onSave={async (title) => (await apply(changeSection(section, { title }))).error}
          />
        </h2>
        {/* Only marked as disabled: a button that stops working under the user's finger would lose the keyboard focus. */}
        <div className={styles.actions}>
          <IconButton
            icon={ArrowUp}
            label="Move up"
            aria-disabled={isFirst}
            onClick={({ currentTarget }) => move(currentTarget, -1)}
          />
          <IconButton
            icon={ArrowDown}
            label="Move down"
            aria-disabled={isLast}
            onClick={({ currentTarget }) => move(currentTarget, 1)}
          />
          <IconButton icon={Trash2} label="Delete section" onClick={() => applyPlan(removeSection(section.id))} />
        </div>
      </div>
      <div className={styles.body}>
        <MarkdownField
          value={section.body}
          placeholder="Empty section. Click to write."
          onSave={async (body) => (await apply(changeSection(section, { body }))).error}
        />
      </div>
    </section>
  );
});
