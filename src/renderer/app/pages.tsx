import { BookOpen, FileText, Music, Palette, Shapes, SlidersHorizontal, UserRound } from "lucide-react";
import { type ComponentType, memo, type Ref, useEffect, useState } from "react";
import { type GamePage, gameStrip } from "../../shared/planning/pages.ts";
import { DesignPage } from "../design/design-page.tsx";
import { takeOver } from "../kit/items.ts";
import type { Icon } from "../kit/labels.tsx";
import { Boundary, HeadingEnd, Segments } from "../kit/page.tsx";
import { LibraryPage } from "../library/library-page.tsx";
import { ObjectPage } from "../object/object-page.tsx";
import { SoundsPage } from "../sounds/sounds-page.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { type Place, type RailTab, SEGMENTS, type Segment, segmentOf } from "../state/places.ts";
import { StoryPage } from "../story/story-page.tsx";
import { StylePage } from "../style/moodboard.tsx";
import { useSettings } from "../window/settings.ts";
import { figures } from "../window/words.ts";
import styles from "./pages.module.css";
import { designProgress, PROGRESS_LABEL, type Progress } from "./progress.ts";

type PageProps = {
  /** What the user was sent to on the page, if anything in particular. */
  id?: string;
};

/** The page of each segment, and that of one object, which takes the place of the list of objects. */
const PAGES: Readonly<Record<Segment | "object", ComponentType<PageProps>>> = {
  concept: DesignPage,
  style: StylePage,
  story: StoryPage,
  objects: LibraryPage,
  object: ObjectPage,
  sounds: SoundsPage,
};

export const PAGE_ICON: Readonly<Record<GamePage, Icon>> = {
  concept: FileText,
  style: Palette,
  player: UserRound,
  mechanics: SlidersHorizontal,
  story: BookOpen,
  sounds: Music,
};

type SegmentInfo = {
  label: string;
  icon: Icon;
  /** What the user does there. */
  step?: string;
};

const SEGMENT_INFO: Readonly<Record<Segment, SegmentInfo>> = {
  concept: { label: "Game document", icon: PAGE_ICON.concept, step: "Write what the game is" },
  style: { label: "Style", icon: PAGE_ICON.style, step: "Find the look you like" },
  story: { label: "Story", icon: PAGE_ICON.story, step: "Flesh out the story and plot" },
  objects: { label: "Objects", icon: Shapes },
  sounds: { label: "Sounds", icon: PAGE_ICON.sounds },
};

function pageAt({ tab, segments, route }: Place): { name: Segment | "object"; id?: string } {
  const segment = segments[tab];
  if (segment === "objects" && route.view === "object") return { name: "object", id: route.id };
  return { name: segment, id: route.view === "page" && segmentOf(route) === segment ? route.id : undefined };
}

/** The page that the user is on, under the heading of its tab. An object's page has a heading of its own. */
export function OpenPage() {
  const place = useBlueprintState((state) => state.place);
  const playing = useBlueprintState((state) => state.playing);
  useSettings(); // every page shows prices, which are as the account has them
  const { name, id } = pageAt(place);
  const [headingEnd, setHeadingEnd] = useState<HTMLElement | null>(null);
  const Page = PAGES[name];
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit lands anew, also one from the game
  useEffect(() => {
    let frame = 0;
    const land = () => {
      // A page that has a better start than its tab comes first.
      frame = requestAnimationFrame(() =>
        takeOver(headingEnd?.closest("header")?.querySelector("[aria-selected=true]")),
      );
    };
    land();
    addEventListener("blur", land); // the game can still get the keys just after it was left
    return () => {
      cancelAnimationFrame(frame);
      removeEventListener("blur", land);
    };
  }, [headingEnd, name, place.visit, playing]);
  return (
    <HeadingEnd value={headingEnd}>
      {name !== "object" && <PageTitle tab={place.tab} segment={name} endRef={setHeadingEnd} />}
      <Boundary key={name === "object" ? id : name} what="page">
        <Page id={id} />
      </Boundary>
    </HeadingEnd>
  );
}

/** Of the pages with a status here, only the style's can be unset. */
const UNSET_STYLE =
  "The game has no sprite style yet. Tell the assistant in the chat how it should look and how the camera sees it: it sets both.";

type PageTitleProps = { tab: RailTab; segment: Segment; endRef: Ref<HTMLElement> };

const PageTitle = memo(function PageTitle({ tab, segment, endRef }: PageTitleProps) {
  const { pickTab } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const progress: Partial<Record<Segment, Progress>> = tab === "design" ? designProgress(design) : {};
  const counts: Partial<Record<Segment, string>> = {
    objects: figures(design.board.length),
    sounds: figures(design.sounds.length),
  };
  const status = segment === "concept" ? undefined : gameStrip(design).find(({ page }) => page === segment);
  return (
    <Segments
      title={tab === "design" ? "Design" : "Library"}
      label={tab === "design" ? "Design's parts" : "The Library's parts"}
      value={segment}
      onChange={(picked) => pickTab(tab, picked)}
      segments={SEGMENTS[tab].map((id: Segment) => {
        const { label, icon, step } = SEGMENT_INFO[id];
        const stands = progress[id];
        return {
          id,
          label,
          icon,
          title: stands && `${step} · ${PROGRESS_LABEL[stands]}`,
          after: stands ? (
            <span role="img" aria-label={PROGRESS_LABEL[stands]} data-progress={stands} className={styles.dot} />
          ) : (
            <span className={styles.count}>{counts[id]}</span>
          ),
        };
      })}
      right={
        <>
          {status && (
            <span
              className={styles.status}
              data-unset={status.unset || undefined}
              title={status.unset ? UNSET_STYLE : undefined}
            >
              {status.unset ? "Not set yet" : status.status}
            </span>
          )}
          <span ref={endRef} className={styles.end} />
        </>
      }
    />
  );
});
