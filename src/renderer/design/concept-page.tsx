import { useEffect } from "react";
import { SectionLabel } from "../kit/labels.tsx";
import { useKeys } from "../kit/use-keys.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint-context.ts";
import { AddSection } from "./add-section.tsx";
import styles from "./concept-page.module.css";
import { GameTitle } from "./game-title.tsx";
import { SectionBlock } from "./section-block.tsx";
import { refOf } from "./sections.ts";

/** What the game is, in sections that people and their AI partner write. */
export function ConceptPage() {
  const sections = useBlueprintState(({ project }) => project.design.concept);
  const selected = useSelectedSection();

  return (
    <div className={styles.page}>
      <SectionLabel>Game design document</SectionLabel>
      <h1 className={styles.title}>
        <GameTitle />
      </h1>
      {sections.length === 0 && (
        <p className={styles.empty}>
          This is the heart of the design: what kind of game it is, its story and world, the characters, the tone, the
          experience you want players to have. Talk it through with your design partner and it will write the sections
          here, or add them yourself.
        </p>
      )}
      {sections.map((section, index) => (
        <SectionBlock
          key={section.id}
          section={section}
          isFirst={index === 0}
          isLast={index === sections.length - 1}
          isSelected={section.id === selected}
        />
      ))}
      <AddSection />
    </div>
  );
}

/**
 * The id of the selected section: the one last pressed or focused. A press beside the sections, or Escape outside a
 * text, selects none.
 */
function useSelectedSection(): string | undefined {
  const { latest, select } = useBlueprint();
  const id = useBlueprintState(({ selected: [ref] }) => (ref?.kind === "section" ? ref.id : undefined));
  const section = useBlueprintState(({ project }) => project.design.concept.find((one) => one.id === id));

  useEffect(() => {
    if (id !== undefined) select(section ? [refOf(section)] : []); // its title may have changed, or it is gone
  }, [id, section, select]);

  useEffect(() => {
    const onReach = ({ type, target }: Event) => {
      const reached = (target as Element).closest<HTMLElement>("[data-section]")?.dataset.section;
      const found = latest().concept.find((one) => one.id === reached);
      if (found) select([refOf(found)]);
      else if (type === "pointerdown") select([]);
    };
    document.addEventListener("pointerdown", onReach, true); // also of a press that the page keeps to itself
    document.addEventListener("focusin", onReach);
    return () => {
      document.removeEventListener("pointerdown", onReach, true);
      document.removeEventListener("focusin", onReach);
    };
  }, [select, latest]);

  useKeys(({ key, target }) => {
    const inText = (target as Element).closest("input, textarea, [contenteditable]");
    if (key === "Escape" && !inText) select([]);
  });
  return id;
}
