/*
 * Draws one object of the Library as a button, with its picture or group icon, its name, its marks
 * and its next step. The card itself remembers just whether the pointer is over it. Selection,
 * focus and waiting changes come in as props, and clicks and the space bar go back out with the
 * object's id, so whoever renders the cards owns that state. The small functions below the card
 * choose its icon and Story mark and write its tooltips. The ghost card stands apart and passes on
 * nothing but a click.
 */
import {
  AppWindow,
  BookDashed,
  BookOpen,
  Box,
  Car,
  Check,
  Flame,
  Gem,
  Grid3x3,
  Mountain,
  PawPrint,
  Plus,
  Shapes,
  Sparkles,
  UserRound,
} from "lucide-react";
import { type MouseEvent, memo, useState } from "react";
import { storyOf, WORLD_KINDS } from "../../shared/brief/story-links.ts";
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { LibraryCard, LibraryGroupId, PendingChange } from "../../shared/planning/library.ts";
import { changeWords } from "../changes/field-words.ts";
import { type Icon, Spinner, Words } from "../kit/labels.tsx";
import { ObjectArt } from "../kit/pictures/sprite-preview.tsx";
import { counted } from "../window/words.ts";
import { Pips, RolePill } from "./actions.tsx";
import styles from "./object-card.module.css";

/**
 * The Record type asks for an icon for each group id, so a group added to LibraryGroupId doesn't
 * compile until it has one here.
 */
export const GROUP_ICON: Readonly<Record<LibraryGroupId, Icon>> = {
  characters: UserRound,
  creatures: PawPrint,
  items: Gem,
  props: Box,
  tiles: Grid3x3,
  backgrounds: Mountain,
  ui: AppWindow,
  effects: Flame,
  vehicles: Car,
  other: Shapes,
};

type ObjectCardProps = {
  gameId: string;
  design: Design;
  /**
   * The node as it stands in the design, needed for the picture and the Story link. The texts,
   * needs and pips come from `card`, so both must belong to the same object.
   */
  object: BoardNode;
  card: LibraryCard;
  selected: boolean;
  /**
   * Undefined when nothing waits. An empty list isn't the same: it would still mark the card as
   * changed and show a count of 0 in place of the needs.
   */
  pending: readonly PendingChange[] | undefined;
  tabIndex: 0 | -1;
  /**
   * The id is passed along so that one and the same function can serve many cards. A new function
   * in each render would make `memo` useless.
   */
  onClick(event: MouseEvent, id: string): void;
  /** The space bar: as a click with Ctrl. */
  onMark(id: string): void;
};

/** One object of the Library: what it looks like, what it is, and what comes next. */
export const ObjectCard = memo(function ObjectCard(props: ObjectCardProps) {
  const { gameId, design, object, card, selected, pending, tabIndex, onClick, onMark } = props;
  const { id, name, group, role, roleLabel, next, attention, hoverAnimation } = card;
  // The art moves only while this is true and the card names a hover animation; otherwise it is
  // told to keep still.
  const [isOver, setOver] = useState(false);
  // A busy object without a picture shows neither art nor group icon, just the busy mark. One that
  // has a picture keeps showing it, and the spinner beside the next step tells of the work.
  const isBusy = next.tone === "busy";
  return (
    <button
      type="button"
      tabIndex={tabIndex}
      aria-label={`${name}, ${roleLabel}: ${next.text}`}
      aria-pressed={selected}
      data-changed={pending !== undefined || undefined}
      className={styles.card}
      onClick={(event) => onClick(event, id)}
      onKeyDown={(event) => {
        // Other keys keep what a button does by itself, so Enter still arrives as a click.
        if (event.key !== " ") return;
        // Without this the browser would turn the space bar into a click too, and onClick would
        // run besides onMark.
        event.preventDefault(); // Enter opens it
        // A key that is held down fires again and again, which would switch the mark on and off.
        if (!event.repeat) onMark(id);
      }}
      onPointerEnter={() => setOver(true)}
      onPointerLeave={() => setOver(false)}
    >
      <span className={styles.art} data-busy={(isBusy && !object.image) || undefined}>
        {object.image ? (
          <ObjectArt
            project={{ id: gameId, design }}
            node={object}
            animationId={hoverAnimation}
            still={!isOver || !hoverAnimation}
          />
        ) : (
          !isBusy && <GroupIcon group={group} />
        )}
        {selected && (
          <span className={styles.check}>
            <Check />
          </span>
        )}
      </span>
      {/* In the order of its name, with the blanks that part the words for whoever hears them. */}
      <Words className={styles.name} title={name}>
        {name}
      </Words>{" "}
      <span className={styles.about}>
        <RolePill role={role} label={roleLabel} />
        <StoryMark design={design} object={object} />
        {pending ? (
          <span className={styles.changes} title={pendingTitle(pending)}>
            <Sparkles /> {pending.length}
          </span>
        ) : (
          attention.length > 0 && (
            <span
              role="img"
              aria-label={needsTitle(card)}
              title={needsTitle(card)}
              data-problem={attention.some((item) => item.group === "problems") || undefined}
              className={styles.needs}
            />
          )
        )}
      </span>{" "}
      <span className={styles.next} data-tone={next.tone}>
        {isBusy && <Spinner />}
        {next.text}
      </span>
      <Pips pips={card.pips} />
    </button>
  );
});

function GroupIcon({ group }: { group: LibraryGroupId }) {
  // JSX takes a looked-up component only through a name, and the capital letter keeps it from
  // being read as an HTML tag.
  const OwnIcon: Icon = GROUP_ICON[group];
  return <OwnIcon className={styles.undrawn} />;
}

/**
 * Has three outcomes: an open book for an object with a Story entry, a dashed book for a world
 * kind without one, and nothing for the rest.
 */
function StoryMark({ design, object }: { design: Design; object: BoardNode }) {
  const entry = storyOf(design, object);
  if (entry) {
    return (
      <span title={`In the Story: ${entry.name}`} className={styles.story}>
        <BookOpen />
      </span>
    );
  }
  // Comes after the look for an entry, so an object of another kind that does have one still gets
  // its open book.
  if (!WORLD_KINDS.includes(object.kind)) return null;
  return (
    <span
      title="Not in the Story yet: add it from its page, or all at once on the Story tab"
      data-missing
      className={styles.story}
    >
      <BookDashed />
    </span>
  );
}

function pendingTitle(pending: readonly PendingChange[]): string {
  // `||` rather than `??`, so that empty words fall back to the label as well.
  const lines = pending.map((change) => `• ${changeWords(change) || change.label}`);
  return [
    `${counted(pending.length, "AI change")} waiting for review:`,
    ...lines,
    "Open it to keep or undo them.",
  ].join("\n");
}

/**
 * Written for at least one need, as the card asks for it only then. One gives "1 thing needs
 * attention:", three give "3 things need attention:", each followed by a line per need.
 */
function needsTitle({ attention }: LibraryCard): string {
  const need = attention.length === 1 ? "needs" : "need";
  return [
    `${counted(attention.length, "thing")} ${need} attention:`,
    ...attention.map(({ short }) => `• ${short}`),
  ].join("\n");
}

/** Makes a new object of a group. */
export function GhostCard({ label, onClick }: { label: string; onClick(): void }) {
  return (
    <button type="button" className={styles.ghost} onClick={onClick}>
      <span>
        <Plus />
      </span>
      {label}
    </button>
  );
}
