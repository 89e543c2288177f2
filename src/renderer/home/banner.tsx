/*
 * Draws the selected game large: backdrop, cover, title, facts, buttons and errors. What the game
 * can do decides the buttons: a damaged one can be revealed in its folder, a built one played or
 * opened, an unbuilt one just opened. Requests go up through the callbacks, while the state of a
 * cover's drawing and its errors come from the covers store. After layout the text block is
 * measured and gives up parts of itself until it fits, and an observer tells the parent whether
 * the banner is in view.
 */
import { ArchiveRestore, Ellipsis, FolderOpen, Play } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import type { GameListing } from "../../shared/games.ts";
import { Button } from "../kit/buttons.tsx";
import { Badge, Words } from "../kit/labels.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { CopyButton } from "../kit/page.tsx";
import { useFileDrop } from "../kit/pictures/picture-files.ts";
import { viewImages } from "../kit/pictures/viewer.tsx";
import { FOLDER } from "../window/platform.ts";
import { ago } from "../window/words.ts";
import styles from "./banner.module.css";
import { BannerArt, CoverArt } from "./cover.tsx";
import { CoverAsk } from "./cover-ask.tsx";
import { covers, useCovers } from "./covers.ts";
import { contentsOf, damageOf, titleOf } from "./library.ts";

/**
 * Two kinds of error meet here: `error` and `notSaved` tell of something that failed while working
 * with the game and go under the buttons, whereas `game.error` means the game itself is damaged
 * and changes which facts and buttons there are.
 */
type BannerProps = {
  game: GameListing;
  /** What is being done with it just now. */
  doing: string | undefined;
  /**
   * Takes precedence over an error of the cover, which then isn't shown.
   */
  error: string | undefined;
  notSaved: string | undefined;
  /** Whether the user is asked what a new cover is to show. */
  asking: boolean;
  /**
   * The parent owns whether the panel is open. While a cover is being drawn the banner passes
   * false even for a wish to open, as its button stays pressable then.
   */
  onAsk(asking: boolean): void;
  onPlay(): void;
  onOpen(): void;
  onUnarchive(): void;
  onReveal(): void;
  /** Opens the game's menu under a point of the window. */
  onMenu(x: number, y: number): void;
  /** Hears when it is scrolled away, and when it is back. */
  onSight(isInSight: boolean): void;
};

/** The selected game, large. */
export function Banner({
  game,
  doing,
  error: homeError,
  notSaved,
  asking,
  onAsk,
  onPlay,
  onOpen,
  onUnarchive,
  onReveal,
  onMenu,
  onSight,
}: BannerProps) {
  // The selector returns a boolean, so the banner renders again when this game's drawing starts or
  // ends and not when another game's does.
  const isDrawing = useCovers(({ drawing }) => drawing.has(game.id));
  const coverError = useCovers(({ errors }) => errors[game.id]);
  // At most two lines: the unsaved notice first, then one of the other two. With a home error "A",
  // a cover error "B" and nothing unsaved, the list is just "A"; B appears once A is gone.
  const errors = [notSaved, homeError ?? coverError].filter((error) => error !== undefined);

  const banner = useRef<HTMLElement>(null);
  // The observer reports once soon after it starts, so the parent learns the first state without a
  // scroll. A new `onSight` tears it down and starts another, so the parent should pass a function
  // that stays the same between renders.
  useEffect(() => {
    // A report without an entry counts as in sight.
    const sight = new IntersectionObserver(([entry]) => onSight(entry?.isIntersecting ?? true));
    if (banner.current) sight.observe(banner.current);
    return () => sight.disconnect();
  }, [onSight]);

  // Its height is the same for every game, or the tiles below would move between the two clicks that open one.
  const about = useRef<HTMLDivElement>(null);
  // Has no dependency list on purpose: a new title, pitch, error or button can each change the
  // height, so it measures after every render, and before the paint, so that the untrimmed text
  // doesn't flash up. The listener covers a resized window, which needn't cause a render.
  useLayoutEffect(() => {
    const makeRoom = () => about.current && giveWay(about.current);
    makeRoom();
    window.addEventListener("resize", makeRoom);
    return () => window.removeEventListener("resize", makeRoom);
  });

  // `doing` replaces the label of one button, the main one: Play for a built game, Open for an
  // unbuilt one, the folder button for a damaged one. With "Starting…" on a built game, Play shows
  // it and is busy, while Open keeps its word and is merely disabled.
  return (
    <section ref={banner} aria-label={titleOf(game)} className={styles.banner}>
      <BannerArt game={game} />
      <div className={styles.content}>
        <CoverBox game={game} isDrawing={isDrawing}>
          <CoverArt game={game} size="banner" />
        </CoverBox>
        <div ref={about} className={styles.about}>
          <h1>
            <Words className={styles.title}>{titleOf(game)}</Words>
          </h1>
          {game.error ? (
            <p className={styles.damage}>{game.error}</p>
          ) : (
            game.pitch && <Words className={styles.pitch}>{game.pitch}</Words>
          )}
          <div className={styles.facts}>
            {game.error ? (
              <Badge tone="bad">{damageOf(game)}</Badge>
            ) : (
              <Badge tone={game.hasGame ? "good" : "default"}>{game.hasGame ? "Playable" : "Not built yet"}</Badge>
            )}
            {game.archived && <Badge>Archived</Badge>}
            <span>Edited {ago(game.updatedAt)}</span>
            {!game.error && (
              <>
                <span aria-hidden>·</span>
                <span>{contentsOf(game)}</span>
                {game.coverTitle && (
                  <Badge
                    tone="warn"
                    title={`The cover was drawn when the game was called “${game.coverTitle}”: draw a new one to show its name now.`}
                  >
                    Cover says “{game.coverTitle}”
                  </Badge>
                )}
              </>
            )}
          </div>
          <div className={styles.buttons}>
            {game.error ? (
              <Button size="lg" icon={FolderOpen} busy={doing !== undefined} onClick={onReveal}>
                {doing ?? FOLDER}
              </Button>
            ) : (
              <>
                {game.hasGame && (
                  <Button size="lg" variant="primary" icon={Play} busy={doing !== undefined} onClick={onPlay}>
                    {doing ?? "Play"}
                  </Button>
                )}
                <Button
                  data-item
                  size="lg"
                  variant={game.hasGame ? "secondary" : "primary"}
                  busy={!game.hasGame && doing !== undefined}
                  disabled={doing !== undefined}
                  title="Open it to keep designing (Enter)"
                  onClick={onOpen}
                >
                  {game.hasGame ? "Open" : (doing ?? "Open")}
                </Button>
              </>
            )}
            {game.details && <CopyButton size="lg" text={game.details} />}
            {game.archived && (
              <Button
                data-item
                size="lg"
                icon={ArchiveRestore}
                title="Put it back with the other games"
                onClick={onUnarchive}
              >
                Unarchive
              </Button>
            )}
            {!game.error && (
              <Popover
                open={asking}
                onOpenChange={(open) => onAsk(open && !isDrawing)}
                width={340}
                trigger={(props) => (
                  // Not disabled: it has the focus of whoever has just had the cover drawn.
                  <Button size="lg" {...props} busy={isDrawing} aria-disabled={isDrawing}>
                    {isDrawing ? "Drawing cover…" : game.cover ? "New cover" : "Make cover"}
                  </Button>
                )}
              >
                {(close) => <CoverAsk game={game} close={close} />}
              </Popover>
            )}
            <Button
              size="lg"
              icon={Ellipsis}
              aria-label="More"
              title="More"
              aria-haspopup="menu"
              className={styles.more}
              onClick={({ currentTarget }) => {
                // The rectangle is measured from the window's edge, as `onMenu` expects. The menu
                // starts at the button's left edge, 6 pixels beneath it.
                const { left, bottom } = currentTarget.getBoundingClientRect();
                onMenu(left, bottom + 6);
              }}
            />
          </div>
          {errors.map((error) => (
            <p key={error} role="alert" className={styles.error}>
              {error}
            </p>
          ))}
        </div>
      </div>
    </section>
  );
}

/** The pitch makes room for what can be pressed and what went wrong, then the title's second line. */
function giveWay(about: HTMLElement): void {
  // The parent's top padding is the line the text mustn't rise above. With a padding of 24, an
  // offset of 10 for "none" and of 30 for "pitch", the loop stops at "pitch".
  const top = Number.parseFloat(getComputedStyle(about.parentElement as Element).paddingTop);
  // Starts from "none" each time, so that what was given up comes back when there is room again.
  for (const gone of ["none", "pitch", "title"]) {
    // Has to be written before the offset is read: the read makes the browser lay the block out
    // anew with this value. If even "title" is too tall, it stays at that.
    about.dataset.gone = gone;
    if (about.offsetTop >= top) return;
  }
}

/** The cover, which takes a picture that is dropped on it. */
function CoverBox({ game, isDrawing, children }: { game: GameListing; isDrawing: boolean; children: ReactNode }) {
  const { id, coverFull, error } = game;
  const { isOver, drop } = useFileDrop(
    (files) => {
      // Takes the first image among the dropped files and ignores the rest; without one nothing
      // happens. The promise isn't awaited because a failure ends up in the covers store, from
      // where the banner shows it.
      const picture = files.find(({ type }) => type.startsWith("image/"));
      if (picture) void covers.setPicture(id, picture);
    },
    { disabled: Boolean(error), onlyPictures: true },
  );
  // The cover is a button as long as there is a full-size picture to look at and none is being
  // drawn; otherwise the same children stand there bare. `|| undefined` drops the attribute, as
  // React would write out a false one as "false".
  return (
    <section aria-label="Cover" className={styles.cover} data-over={isOver || undefined} {...drop}>
      {coverFull && !isDrawing ? (
        <button
          type="button"
          aria-label="Look at the cover"
          title="Look at the cover"
          className={styles.look}
          onClick={() => viewImages([{ src: coverFull, title: `${titleOf(game)} · cover` }])}
        >
          {children}
        </button>
      ) : (
        children
      )}
      {isOver && <span className={styles.drop}>Drop to make it the cover</span>}
    </section>
  );
}
