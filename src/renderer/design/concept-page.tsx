import { ArrowDown, ArrowUp, Trash2 } from "lucide-react";
import { memo, useState } from "react";
import type { ConceptSection } from "../../shared/design/design.ts";
import { IconButton } from "../kit/buttons.tsx";
import { MarkdownField } from "../kit/fields/markdown-field.tsx";
import { AddByName, InlineText } from "../kit/fields/text-fields.tsx";
import { directionOf, SectionLabel } from "../kit/labels.tsx";
import { Boundary, Page } from "../kit/page.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import styles from "./concept-page.module.css";
import { GameTitle } from "./design-page.tsx";
import { addSection, changeSection, hasSection, moveSection, refOf, removeSection, TITLE_MAX } from "./sections.ts";
import { useSelectedCard } from "./selected-card.ts";

/**
 * The game document as cards, one for each section. The studio shows it as one document, so no road leads here: it is for a
 * place that wants the sections apart, and stands in the gallery until there is one.
 */
export function ConceptPage() {
  const { apply, latest, isNew } = useBlueprint();
  const sections = useBlueprintState(({ project }) => project.design.concept);
  const { selected, onReach } = useSelectedCard("section", (design) => design.concept, refOf);
  /** The section that was added last, for writing. */
  const [added, setAdded] = useState<string>();

  async function add(title: string, isLeft: boolean): Promise<string | undefined> {
    if (hasSection(latest(), title)) return `there is a section “${title}” already`;
    const { id, error } = await apply(addSection(title));
    if (!isLeft) setAdded(id);
    return error;
  }

  return (
    <Page onPointerDownCapture={onReach} onFocus={onReach}>
      <div className={styles.document}>
        <SectionLabel>Game design document</SectionLabel>
        <h1 className={styles.title}>
          <GameTitle startsSelected={isNew} />
        </h1>
        {sections.length === 0 && (
          <p className={styles.empty}>
            This is the heart of the design: what kind of game it is, its story and world, the characters, the tone, the
            experience you want players to have. Talk it through with your design partner and it will write the sections
            here, or add them yourself.
          </p>
        )}
        {sections.map((section, index) => (
          <Boundary key={section.id} what="section">
            <SectionBlock
              section={section}
              isFirst={index === 0}
              isLast={index === sections.length - 1}
              isSelected={section.id === selected}
              isNew={section.id === added}
            />
          </Boundary>
        ))}
        <div className={styles.add}>
          <AddByName
            label="Add section"
            placeholder="Section title, e.g. Story, World, Characters, Tone…"
            maxLength={TITLE_MAX}
            onAdd={add}
          />
        </div>
      </div>
    </Page>
  );
}

type SectionBlockProps = {
  section: ConceptSection;
  isFirst: boolean;
  isLast: boolean;
  isSelected: boolean;
  isNew: boolean;
};

const SectionBlock = memo(function SectionBlock({ section, isFirst, isLast, isSelected, isNew }: SectionBlockProps) {
  const { apply, save, applyPlan } = useBlueprint();
  const readOnly = useReadOnly();

  async function move(button: Element, step: 1 | -1): Promise<void> {
    await apply(moveSection(section.id, step));
    button.scrollIntoView({ block: "nearest" }); // it went along, and may be wanted again
  }

  return (
    <section
      data-item
      data-card={section.id}
      data-selected={isSelected || undefined}
      tabIndex={-1}
      dir={directionOf(section.body || section.title)}
      className={styles.block}
    >
      <div className={styles.head}>
        <h2 className={styles.heading}>
          <InlineText
            value={section.title}
            maxLength={TITLE_MAX}
            aria-label="Section title"
            onSave={(title) => save(changeSection(section, () => ({ title })))}
          />
        </h2>
        {!readOnly && (
          // Only marked as disabled: a button that stops working under the user's finger would lose the keyboard focus.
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
        )}
      </div>
      <div className={styles.body}>
        <MarkdownField
          value={section.body}
          placeholder="Empty section. Click to write."
          startsOpen={isNew}
          onSave={(_, joined) => save(changeSection(section, (newest) => ({ body: joined(newest.body) })))}
        />
      </div>
    </section>
  );
});
