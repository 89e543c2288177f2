/*
 * Draws one panel of an element's page as a card, with a title edited in place, an options menu
 * and a body that depends on the panel's kind, and also the menu that adds panels. Content edits
 * save nothing here: each goes up through onChange as a function from the newest panel to the
 * changed one, so that it builds on what was saved meanwhile. The bodies for details, links and
 * traits hand their lists to ListField, whose changes are wrapped in the same way. Moving,
 * removing and opening are left to the caller's callbacks.
 */
import {
  AlignLeft,
  ArrowDown,
  ArrowUp,
  Ellipsis,
  LayoutGrid,
  Link,
  Plus,
  Rows3,
  SlidersHorizontal,
  Trash2,
} from "lucide-react";
import { type KeyboardEvent, type ReactNode, useMemo } from "react";
import type { BarsPanel, ElementRef, FieldsPanel, LinksPanel, Panel } from "../../shared/design/records/story.ts";
import { elementOf, refKey } from "../../shared/design/story-refs.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { ListField } from "../kit/fields/list-field.tsx";
import { MarkdownField } from "../kit/fields/markdown-field.tsx";
import { Slider } from "../kit/fields/slider.tsx";
import type { SaveAnswer } from "../kit/fields/use-draft.ts";
import type { Icon } from "../kit/labels.tsx";
import { MenuDivider, MenuItem } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprintState } from "../state/blueprint.ts";
import { ElementPicker } from "./element-cards.tsx";
import { typeLabel } from "./elements.ts";
import { NEW_TRAIT, PANEL_KINDS, type PanelKind } from "./panel-list.ts";
import styles from "./panels.module.css";
import { Card, Cell, ElementRow } from "./pieces.tsx";

/**
 * Typed as a full record, so a new panel kind doesn't compile until it has an icon here.
 */
const PANEL_ICON: Readonly<Record<PanelKind, Icon>> = {
  text: AlignLeft,
  fields: Rows3,
  links: Link,
  bars: SlidersHorizontal,
};

/** What a change makes of a panel as it is by then. */
type ChangePanel = (change: (panel: Panel) => Panel) => SaveAnswer;

type PanelCardProps = {
  panel: Panel;
  /** Where its text waits when it is refused. */
  keepAs: string;
  /** Whose page it is on. */
  self: ElementRef;
  /**
   * Together with last this only greys out the move that has nowhere to go; the swap itself is the
   * caller's work in onMove.
   */
  first: boolean;
  last: boolean;
  onChange: ChangePanel;
  onMove(step: 1 | -1): void;
  onRemove(): void;
  onOpen(ref: ElementRef): void;
};

/**
 * Exactly one of the four bodies is drawn, chosen by kind. The text body has no component of its
 * own: it ignores the first argument of onSave and applies joined to the newest body, so the saved
 * text is worked out from what is stored by then, not from the value last drawn.
 */
export function PanelCard({ panel, keepAs, self, first, last, onChange, onMove, onRemove, onOpen }: PanelCardProps) {
  const readOnly = useReadOnly();
  const { title } = panel;
  // When the page is read-only this is false, which React draws as nothing, so the title row
  // simply has no menu.
  const menu = !readOnly && (
    <Popover
      align="end"
      width={180}
      trigger={(props) => <IconButton icon={Ellipsis} label={`${title} options`} {...props} />}
    >
      {(close) => {
        // Closes the menu before acting, because the action may move or remove the very card that
        // the menu hangs from.
        const item = (act: () => void) => () => {
          close();
          act();
        };
        return (
          <>
            <MenuItem icon={ArrowUp} label="Move up" disabled={first} onClick={item(() => onMove(-1))} />
            <MenuItem icon={ArrowDown} label="Move down" disabled={last} onClick={item(() => onMove(1))} />
            <MenuDivider />
            <MenuItem danger icon={Trash2} label="Remove panel" onClick={item(onRemove)} />
          </>
        );
      }}
    </Popover>
  );
  // The fallback title names only the card as a section. The cell gets the real title, so
  // "Untitled panel" can't be saved by accident as the panel's name.
  return (
    <Card
      title={title || "Untitled panel"}
      icon={PANEL_ICON[panel.kind]}
      className={styles.panel}
      right={menu}
      heading={
        <h2 className={styles.title}>
          <Cell
            required
            value={title}
            placeholder="Title"
            aria-label="Title"
            maxLength={60}
            onSave={(text) => onChange((newest) => ({ ...newest, title: text }))}
          />
        </h2>
      }
    >
      {panel.kind === "text" && (
        <MarkdownField
          value={panel.body}
          minRows={3}
          keepAs={keepAs}
          placeholder="Write here…"
          onSave={(_, joined) =>
            onChange((newest) => (newest.kind === "text" ? { ...newest, body: joined(newest.body) } : newest))
          }
        />
      )}
      {panel.kind === "fields" && <FieldsBody panel={panel} onChange={onChange} />}
      {panel.kind === "links" && <LinksBody panel={panel} self={self} onChange={onChange} onOpen={onOpen} />}
      {panel.kind === "bars" && <BarsBody panel={panel} onChange={onChange} />}
    </Card>
  );
}

/**
 * The panel arrives already narrowed to its kind, but onChange hands back whatever the panel is by
 * then. That is why each body checks the kind again and returns the newest panel untouched if it
 * differs.
 */
type BodyProps<Kind> = { panel: Kind; onChange: ChangePanel };

/**
 * The data-add mark is what goToNextValue looks for, so it has to stay on the button for Enter to
 * reach it from the last value.
 */
function AddRow({ label, onClick }: { label: string; onClick(): void }) {
  return (
    <Button data-add size="xs" variant="ghost" icon={Plus} className={styles.add} onClick={onClick}>
      {label}
    </Button>
  );
}

/** Enter leads from a detail's label to its value, on to the next value, and at last to the button that adds a row. */
function goToNextValue(event: KeyboardEvent<HTMLElement>): void {
  const { key, nativeEvent, currentTarget, target } = event;
  // An Enter that only confirms a word in an input method must not move the focus, and Enter on a
  // button has to keep pressing it.
  if (key !== "Enter" || nativeEvent.isComposing || !(target instanceof HTMLInputElement)) return;
  // querySelectorAll answers in document order, which the search below relies on. Labels carry
  // neither mark, so they are never stops.
  const stops = [...currentTarget.querySelectorAll<HTMLElement>("[data-value], [data-add]")];
  // The result is a bit mask, and the bit is set only for stops after the input; the input itself
  // gives 0. From the label in row 2 the first match is the value in row 2, from there the value
  // in row 3, and from the last value the add button.
  const next = stops.find((stop) => target.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING);
  if (!next) return;
  event.preventDefault();
  event.stopPropagation(); // the field would take the focus away again
  next.focus();
  // With the old value selected, typing replaces it.
  if (next instanceof HTMLInputElement) next.select();
}

/**
 * The key handler listens in the capture phase, so it sees Enter before the field does and can
 * stop it there. A new row starts with both texts empty, and the value is announced by its label,
 * or as "Value" while that is blank.
 */
function FieldsBody({ panel, onChange }: BodyProps<FieldsPanel>) {
  return (
    <ListField
      label={panel.title}
      items={panel.rows}
      most={40}
      onKeyDownCapture={goToNextValue}
      nameOf={({ label }) => label}
      create={() => ({ label: "", value: "" })}
      adder={(add) => <AddRow label="Add a row" onClick={() => add()} />}
      onChange={(change) =>
        onChange((newest) => (newest.kind === "fields" ? { ...newest, rows: change(newest.rows) } : newest))
      }
    >
      {({ label, value }, set) => (
        <div className={styles.fact}>
          <span>
            <Cell
              value={label}
              placeholder="Label"
              aria-label="Label"
              maxLength={40}
              className={styles.label}
              onSave={(text) => set({ label: text })}
            />
          </span>
          <span>
            <Cell
              data-value
              value={value}
              placeholder="—"
              aria-label={label || "Value"}
              maxLength={400}
              onSave={(text) => set({ value: text })}
            />
          </span>
        </div>
      )}
    </ListField>
  );
}

type LinksBodyProps = BodyProps<LinksPanel> & Pick<PanelCardProps, "self" | "onOpen">;

/**
 * A link holds only a reference and a label; the name and kind shown are looked up in the design
 * at each drawing, so a renamed element shows its new name here without any change to the panel.
 */
function LinksBody({ panel, self, onChange, onOpen }: LinksBodyProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const { links } = panel;
  // Keeps the element itself and those already linked out of the picker, so it offers neither a
  // link to itself nor a second one to the same element. The memo keeps the array the same until
  // self or the links change.
  const exclude = useMemo(() => [self, ...links.map(({ to }) => to)], [self, links]);
  return (
    <ListField
      label={panel.title}
      items={links}
      most={60}
      nameOf={({ to }) => refKey(to)}
      removeLabel={({ to }) => `Unlink ${elementOf(design, to)?.name ?? to.key}`}
      empty="Nothing linked yet."
      adder={(add) => (
        <ElementPicker
          exclude={exclude}
          onPick={(to) => add({ to, label: "" })}
          trigger={(props) => (
            <Button size="xs" variant="ghost" icon={Plus} className={styles.add} {...props}>
              Link
            </Button>
          )}
        />
      )}
      onChange={(change) =>
        onChange((newest) => (newest.kind === "links" ? { ...newest, links: change(newest.links) } : newest))
      }
    >
      {({ to, label }, set) => {
        // Undefined once the linked element is gone. The link is still listed then, under its key
        // and as "Not in the world", so the user can see it and unlink it.
        const el = elementOf(design, to);
        return (
          <div className={styles.link}>
            <ElementRow
              el={el}
              name={el?.name ?? to.key}
              detail={el ? typeLabel(el) : "Not in the world"}
              onClick={() => onOpen(to)}
            />
            <span>
              <Cell
                value={label}
                placeholder="How they're linked"
                aria-label={`How ${el?.name ?? to.key} is linked`}
                maxLength={40}
                onSave={(text) => set({ label: text })}
              />
            </span>
          </div>
        );
      }}
    </ListField>
  );
}

/**
 * A trait's value runs from 0 at the low word to 100 at the high one in steps of 5, so a new
 * trait, at 50, sits in the middle. Both words are required, since they also name the slider.
 */
function BarsBody({ panel, onChange }: BodyProps<BarsPanel>) {
  return (
    <ListField
      label={panel.title}
      items={panel.bars}
      most={20}
      nameOf={({ low, high }) => `${low} ${high}`}
      create={() => NEW_TRAIT}
      adder={(add) => <AddRow label="Add a trait" onClick={() => add()} />}
      onChange={(change) =>
        onChange((newest) => (newest.kind === "bars" ? { ...newest, bars: change(newest.bars) } : newest))
      }
    >
      {({ low, high, value }, set) => (
        <div className={styles.trait}>
          <span>
            <Cell
              required
              value={low}
              aria-label="The word at the low end"
              maxLength={30}
              className={styles.low}
              onSave={(text) => set({ low: text })}
            />
          </span>
          <Slider
            label={`${low} to ${high}`}
            min={0}
            max={100}
            step={5}
            value={value}
            onSave={(next) => set({ value: next })}
          />
          <span>
            <Cell
              required
              value={high}
              aria-label="The word at the high end"
              maxLength={30}
              onSave={(text) => set({ high: text })}
            />
          </span>
        </div>
      )}
    </ListField>
  );
}

type AddPanelMenuProps = {
  onAdd(kind: PanelKind): void;
  /** Offers the usual panels that the page doesn't have. */
  template?: { label: string; onAdd(): void };
};

/**
 * The four kinds are always offered; the usual panels come below a divider, and only if the caller
 * passes a template.
 */
export function AddPanelMenu({ onAdd, template }: AddPanelMenuProps) {
  return (
    <Popover
      width={270}
      trigger={(props) => (
        <Button size="sm" icon={Plus} {...props}>
          Add a panel
        </Button>
      )}
    >
      {(close): ReactNode => {
        // As in the card's menu, the popover is closed first and the choice carried out after.
        const item = (act: () => void) => () => {
          close();
          act();
        };
        return (
          <>
            {PANEL_KINDS.map(({ kind, label, hint }) => (
              <MenuItem
                key={kind}
                icon={PANEL_ICON[kind]}
                label={label}
                hint={hint}
                onClick={item(() => onAdd(kind))}
              />
            ))}
            {template && (
              <>
                <MenuDivider />
                <MenuItem
                  icon={LayoutGrid}
                  label={template.label}
                  hint="The ones this page doesn't have yet"
                  onClick={item(template.onAdd)}
                />
              </>
            )}
          </>
        );
      }}
    </Popover>
  );
}
