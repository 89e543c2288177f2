/*
 * Draws one story module as a page: a header, the gaps of the world, then its elements as a grid
 * or, for events, a timeline. The elements are read from the design on each render and cut to a
 * count that grows as the end of the list comes near. Each card gets its line about type and place
 * from the page, since that line depends on other entries too.
 */
import { Plus } from "lucide-react";
import { memo, useState } from "react";
import type { ElementRef } from "../../shared/design/records/story.ts";
import { storyModule } from "../../shared/design/story-modules.ts";
import { gameFile } from "../../shared/games.ts";
import { Button } from "../kit/buttons.tsx";
import { Words } from "../kit/labels.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import {
  aboutOf,
  byModule,
  isLore,
  kindOf,
  MODULE_BLURB,
  MODULE_ICON,
  type ModuleKind,
  overviewOf,
  refOf,
  type StoryElement,
  timelineOf,
} from "./elements.ts";
import styles from "./module-page.module.css";
import { ElementThumb } from "./pieces.tsx";
import { WorldGaps } from "./world-gaps.tsx";

/** Markdown as one line without its marks. */
function plain(markdown: string): string {
  // Marks go wherever they stand, also inside words: "# The *old*\n\nsnake_inn" becomes "The old
  // snakeinn". Line breaks must turn into spaces after that, and the trim comes last because a
  // removed "#" leaves its space in front. Text made only of marks ends up empty, and the card
  // then leaves the line out.
  return markdown
    .replace(/[#*_>`~[\]]/g, "")
    .replace(/\s+/g, " ")
    .trim();
}

/** As many cards as are drawn at once. More come before one has scrolled to their end. */
const PAGE = 60;

function useShown(kind: ModuleKind) {
  const [shown, setShown] = useState({ kind, count: PAGE });
  // A count holds only for the kind it was made for. Going from items at 180 to factions gives 60
  // in that same render, with no effect needed to reset it.
  const count = shown.kind === kind ? shown.count : PAGE;
  // This ref function is new on each render, so React disconnects the old observer and starts
  // another. A new observer reports at once where the element is: if 60 more cards still leave the
  // end within 1200px, the next 60 follow. One lasting observer would stay silent, as nothing
  // crossed its edge. Since the next count is worked out from this render's, two reports in a row
  // both ask for 120, not 180.
  const end = (element: HTMLElement | null) => {
    if (!element) return;
    const observer = new IntersectionObserver(
      ([seen]) => seen?.isIntersecting && setShown({ kind, count: count + PAGE }),
      { scrollMargin: "1200px" },
    );
    observer.observe(element);
    return () => observer.disconnect();
  };
  return { shown: count, end };
}

type ModulePageProps = { kind: ModuleKind; onOpen(ref: ElementRef): void; onCreate(): void };

/** All elements of a module at a glance: events on their timeline, the others as cards. */
export function ModulePage({ kind, onOpen, onCreate }: ModulePageProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const { label, noun } = storyModule(kind);
  const ModuleIcon = MODULE_ICON[kind];
  const { shown, end } = useShown(kind);
  const isTimeline = kind === "event";
  // Events need their own list: the module's group keeps the order of the design, while the
  // timeline sorts by date order and puts undated ones last.
  const elements = isTimeline ? timelineOf(design) : (byModule(design).get(kind) ?? []);
  return (
    <div className={styles.page}>
      <header data-item tabIndex={-1} className={styles.header}>
        <span className={styles.tile}>
          <ModuleIcon />
        </span>
        <div>
          <h1>{label}</h1>
          <p>{MODULE_BLURB[kind]}</p>
        </div>
        {!readOnly && (
          <Button variant="primary" icon={Plus} onClick={onCreate}>
            New {noun}
          </Button>
        )}
      </header>
      <WorldGaps onOpen={onOpen} />
      {elements.length === 0 ? (
        <div className={styles.empty}>
          <ModuleIcon />
          <h2>No {isTimeline ? "events" : label.toLowerCase()} yet</h2>
          <p>
            {isTimeline
              ? "Add the moments that shaped your world; they line up here in order."
              : `Each ${noun} gets its own page of panels you fill in, or ask the AI to write them.`}
          </p>
        </div>
      ) : (
        <div className={isTimeline ? styles.timeline : styles.grid}>
          {elements.slice(0, shown).map((el) => (
            <ElementCard key={el.id} el={el} about={aboutOf(design, el)} isEvent={isTimeline} onOpen={onOpen} />
          ))}
          {shown < elements.length && <span ref={end} className={styles.end} />}
        </div>
      )}
    </div>
  );
}

type ElementCardProps = { el: StoryElement; about: string; isEvent: boolean; onOpen(ref: ElementRef): void };

/**
 * `about` is compared on its own because renaming a city changes the line of a tavern in it, but
 * not the tavern's `el`. `isEvent` can be left out, as it follows from the element's kind. An
 * element changed in place would not be drawn anew.
 */
const ElementCard = memo(
  function ElementCard({ el, about, isEvent, onOpen }: ElementCardProps) {
    const { id } = useBlueprint();
    const overview = plain(overviewOf(el));
    const ModuleIcon = MODULE_ICON[kindOf(el)];
    const card = (
      <button type="button" className={isEvent ? styles.event : styles.card} onClick={() => onOpen(refOf(el))}>
        {isEvent ? (
          <ElementThumb el={el} className={styles.thumb} />
        ) : (
          <span className={styles.picture} data-kind={kindOf(el)}>
            {el.concept ? (
              <Picture src={gameFile(id, `images/${el.concept.id}.thumb.png`)} alt="" loading="lazy" decoding="async" />
            ) : (
              <ModuleIcon />
            )}
          </span>
        )}
        <span className={styles.words}>
          <Words className={styles.name}>{el.name}</Words>
          <Words className={styles.about}>{about}</Words>
          {overview && <Words className={styles.overview}>{overview}</Words>}
        </span>
      </button>
    );
    // An event can have a place in the order and still no label, as a new one does: it reads
    // "Undated" but stands among the dated ones.
    if (!isEvent) return card;
    return (
      <div className={styles.moment}>
        <Words className={styles.date}>{(isLore(el) && el.when?.label) || "Undated"}</Words>
        {card}
      </div>
    );
  },
  (a, b) => a.el === b.el && a.about === b.about, // what opens it reads the newest state itself
);
