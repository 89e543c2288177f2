import { ArchiveRestore, Ellipsis, FolderOpen } from "lucide-react";
import { useEffect, useRef } from "react";
import type { GameListing } from "../../shared/games.ts";
import { Button } from "../kit/buttons.tsx";
import { Badge, Words } from "../kit/labels.tsx";
import { CopyButton } from "../kit/page.tsx";
import { FOLDER } from "../window/platform.ts";
import { ago } from "../window/words.ts";
import styles from "./banner.module.css";
import { BannerArt, CoverArt } from "./cover.tsx";
import { contentsOf, titleOf } from "./library.ts";

type BannerProps = {
  game: GameListing;
  /** What is being done with it just now. */
  doing: string | undefined;
  error: string | undefined;
  onOpen(): void;
  onUnarchive(): void;
  onReveal(): void;
  /** Opens the game's menu under a point of the window. */
  onMenu(x: number, y: number): void;
  /** Hears when it is scrolled away, and when it is back. */
  onSight(isInSight: boolean): void;
};

/** The selected game, large. */
export function Banner({ game, doing, error, onOpen, onUnarchive, onReveal, onMenu, onSight }: BannerProps) {
  const banner = useRef<HTMLElement>(null);
  useEffect(() => {
    const sight = new IntersectionObserver(([entry]) => onSight(entry?.isIntersecting ?? true));
    if (banner.current) sight.observe(banner.current);
    return () => sight.disconnect();
  }, [onSight]);

  return (
    <section ref={banner} aria-label={titleOf(game)} className={styles.banner}>
      <BannerArt key={game.id} game={game} />
      <div className={styles.content}>
        <div className={styles.cover}>
          <CoverArt game={game} size="banner" />
        </div>
        <div className={styles.about}>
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
              <Badge tone="bad">Can't be read</Badge>
            ) : (
              <Badge tone={game.hasGame ? "good" : "default"}>{game.hasGame ? "Playable" : "Not built yet"}</Badge>
            )}
            {game.archived && <Badge>Archived</Badge>}
            <span>Edited {ago(game.updatedAt)}</span>
            {!game.error && (
              <>
                <span aria-hidden>·</span>
                <span>{contentsOf(game)}</span>
              </>
            )}
          </div>
          <div className={styles.buttons}>
            {game.error ? (
              <Button size="lg" icon={FolderOpen} busy={doing !== undefined} onClick={onReveal}>
                {doing ?? FOLDER}
              </Button>
            ) : (
              <Button
                size="lg"
                variant="primary"
                busy={doing !== undefined}
                title="Open it to keep designing (Enter)"
                onClick={onOpen}
              >
                {doing ?? "Open"}
              </Button>
            )}
            {game.details && <CopyButton size="lg" text={game.details} />}
            {game.archived && (
              <Button size="lg" icon={ArchiveRestore} title="Put it back with the other games" onClick={onUnarchive}>
                Unarchive
              </Button>
            )}
            <Button
              size="lg"
              icon={Ellipsis}
              aria-label="More"
              title="More"
              aria-haspopup="menu"
              className={styles.more}
              onClick={({ currentTarget }) => {
                const { left, bottom } = currentTarget.getBoundingClientRect();
                onMenu(left, bottom + 6);
              }}
            />
          </div>
          {error && (
            <p role="alert" className={styles.error}>
              {error}
            </p>
          )}
        </div>
      </div>
    </section>
  );
}
