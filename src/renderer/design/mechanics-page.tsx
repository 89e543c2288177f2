import { ChevronLeft, Cog, Trash2 } from "lucide-react";
import { memo, useRef, useState } from "react";
import type { Mechanic } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { type Edit, sameName } from "../../shared/edits/edit.ts";
import { usePendingHover } from "../changes/pending-card.tsx";
import { Button, IconButton } from "../kit/buttons.tsx";
import { MarkdownField } from "../kit/fields/markdown-field.tsx";
import { AddByName, InlineText } from "../kit/fields/text-fields.tsx";
import { useGoOnFrom } from "../kit/items.ts";
import { Empty } from "../kit/labels.tsx";
import { Boundary, Page } from "../kit/page.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState, useSentTo } from "../state/blueprint.ts";
import { deleteMechanicLines, NumbersEditor } from "../tuning/numbers.tsx";
import styles from "./mechanics-page.module.css";
import { useSelectedCard } from "./selected-card.ts";

const NAME_MAX = 80;

const refOf = ({ id, name }: Mechanic) => ({
  kind: "mechanic",
  id,
  label: name || "Untitled mechanic",
});

type MechanicsPageProps = {
  /** The mechanic that the user was sent to, for a route that names one. None does yet. */
  id?: string;
  onBack?(): void;
};

/** The game's rules in words, each with the numbers that tune it. */
export function MechanicsPage({ id, onBack }: MechanicsPageProps) {
  const { apply, latest, select, go } = useBlueprint();
  const mechanics = useBlueprintState(({ project }) => project.design.mechanics);
  const { selected, onReach } = useSelectedCard("mechanic", (design) => design.mechanics, refOf);
  const page = useRef<HTMLElement>(null);
  const first = useRef<HTMLDivElement>(null);
  /** The one that was added last, for writing. */
  const [added, setAdded] = useState<string>();

  useGoOnFrom(first, mechanics.length > 0);
  useSentTo(id, (asked) => {
    const found = byId(latest().mechanics).get(asked);
    if (!found) return;
    select([refOf(found)]);
    page.current?.querySelector(`[data-card="${CSS.escape(asked)}"]`)?.scrollIntoView({ block: "center" });
  });

  async function add(name: string, isLeft: boolean): Promise<string | undefined> {
    // It would be taken for the new one, and lose its text.
    const isTaken = () => latest().mechanics.some((mechanic) => sameName(mechanic.name, name));
    if (isTaken()) return `there is a mechanic “${name}” already`;
    const { id: made, error } = await apply(() =>
      isTaken() ? null : { type: "mechanic.upsert", name, description: "" },
    );
    const found = byId(latest().mechanics).get(made);
    if (found) select([refOf(found)]);
    if (!isLeft) setAdded(made);
    return error;
  }
  const adding = (
    <AddByName
      label="Add a mechanic"
      price="free"
      placeholder="Its name, e.g. Combat, Saving, Economy… then Enter"
      maxLength={NAME_MAX}
      onAdd={add}
    />
  );

  return (
    <Page ref={page} onPointerDownCapture={onReach} onFocus={onReach}>
      <div className={styles.page}>
        {onBack && (
          <Button autoFocus size="sm" variant="ghost" icon={ChevronLeft} className={styles.back} onClick={onBack}>
            Game document
          </Button>
        )}
        <p className={styles.intro}>
          The game's rules and systems in words, with the numbers that tune them. The player's movement and abilities
          are on the{" "}
          <button type="button" onClick={() => go({ view: "page", page: "player" })}>
            Player page →
          </button>
        </p>
        {mechanics.length === 0 ? (
          <Empty icon={Cog} title="No mechanics yet">
            <p>
              A mechanic is one of the game's rules or systems (combat, saving, the economy, a special power) with the
              numbers that tune it. Ask your design partner, or add one by name.
            </p>
            <div ref={first} className={styles.first}>
              {adding}
            </div>
          </Empty>
        ) : (
          <>
            <div className={styles.cards}>
              {mechanics.map((mechanic) => (
                <Boundary key={mechanic.id} what="section">
                  <MechanicCard mechanic={mechanic} selected={mechanic.id === selected} isNew={mechanic.id === added} />
                </Boundary>
              ))}
            </div>
            {adding}
          </>
        )}
      </div>
    </Page>
  );
}

type CardProps = { mechanic: Mechanic; selected: boolean; isNew: boolean };

const MechanicCard = memo(function MechanicCard({ mechanic, selected, isNew }: CardProps) {
  const { save, applyPlan } = useBlueprint();
  const readOnly = useReadOnly();
  const { id, name, description } = mechanic;
  const { badge, bind, card } = usePendingHover(`mechanic:${id}`);

  /** Only one of the two was typed here: the other stays as it is by then, and so do the numbers. */
  const change = (typed: (newest: Mechanic) => { name: string } | { description: string }) =>
    save(({ mechanics }): Edit | null => {
      const newest = byId(mechanics).get(id) ?? mechanic; // one that is gone returns with what was typed
      return { type: "mechanic.upsert", id, name: newest.name, description: newest.description, ...typed(newest) };
    });
  const remove = () =>
    applyPlan(({ mechanics }) => {
      const newest = byId(mechanics).get(id);
      if (!newest) return { edits: [] };
      const edits: Edit[] = [{ type: "mechanic.remove", id }];
      const lines = deleteMechanicLines(newest);
      if (lines.length === 0) return { edits };
      return { edits, ask: { title: `Delete the mechanic ${newest.name}?`, lines, confirm: "Delete", danger: true } };
    });

  return (
    <section
      data-item
      data-card={id}
      data-selected={selected || undefined}
      tabIndex={-1}
      className={styles.card}
      {...bind}
    >
      <header>
        <h2>
          <InlineText
            value={name}
            maxLength={NAME_MAX}
            aria-label="Name"
            onSave={(text) => change(() => ({ name: text }))}
          />
        </h2>
        {badge}
        {!readOnly && <IconButton icon={Trash2} label="Delete mechanic" className={styles.delete} onClick={remove} />}
      </header>
      <div className={styles.text}>
        <MarkdownField
          minRows={3}
          value={description}
          placeholder="How it works…"
          startsOpen={isNew}
          onSave={(_, joined) => change((newest) => ({ description: joined(newest.description) }))}
        />
      </div>
      <NumbersEditor mechanic={mechanic} />
      {card}
    </section>
  );
});
