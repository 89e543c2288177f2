import { ArchiveRestore, Ellipsis, FolderOpen } from "lucide-react";
import type { GameListing } from "../../shared/games.ts";
import { Badge } from "../kit/badge.tsx";
import { Button } from "../kit/button.tsx";
import { FOLDER } from "../kit/platform.ts";
import styles from "./banner.module.css";
import { BannerArt, CoverArt } from "./cover.tsx";
import { contentsOf, editedAgo, titleOf } from "./words.ts";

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
};

/** The selected game, large. */
export function Banner({ game, doing, error, onOpen, onUnarchive, onReveal, onMenu }: BannerProps) {
  return (
    <section aria-label={titleOf(game)} className={styles.banner}>
      <BannerArt key={game.id} game={game} />
      <div className={styles.content}>
        <div className={styles.cover}>
          <CoverArt game={game} size="banner" />
        </div>
        <div className={styles.about}>
          <h1 className={styles.title}>{titleOf(game)}</h1>
          {game.error ? (
            <p className={styles.damage}>{game.error}</p>
          ) : (
            game.pitch && <p className={styles.pitch}>{game.pitch}</p>
          )}
          <div className={styles.facts}>
            {game.error ? (
              <Badge tone="bad">Can't be read</Badge>
            ) : (
              <Badge tone={game.hasGame ? "good" : "default"}>{game.hasGame ? "Playable" : "Not built yet"}</Badge>
            )}
            {game.archived && <Badge>Archived</Badge>}
            <span>Edited {editedAgo(game.updatedAt)}</span>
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
