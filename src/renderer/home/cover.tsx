import { useState } from "react";
import type { GameListing } from "../../shared/games.ts";
import { classes } from "../kit/classes.ts";
import { Spinner, Words } from "../kit/labels.tsx";
import styles from "./cover.module.css";
import { useCovers } from "./covers.ts";
import { titleOf } from "./library.ts";

type CoverSize = "row" | "tile" | "banner";

/** A picture that fades in when it has come; one that never comes leaves what is under it. */
function Art({ src, className }: { src: string; className?: string }) {
  return (
    <img
      key={src}
      src={src}
      alt=""
      loading="lazy"
      decoding="async"
      draggable={false}
      className={classes(styles.art, className)}
      // Written to the element: with hundreds of pictures, a state each would draw every card twice.
      onLoad={({ currentTarget }) => currentTarget.setAttribute("data-loaded", "")}
    />
  );
}

/** The game's box: its cover, else its look with the title on it, else its colours with the title on them. */
export function CoverArt({ game, size }: { game: GameListing; size: CoverSize }) {
  const picture = game.cover ?? game.art;
  const isDrawing = useCovers(({ drawing }) => drawing.has(game.id));
  return (
    <span className={styles.cover} data-size={size} style={{ background: paletteField(game.palette) }}>
      {picture && <Art src={picture} className={styles.fill} />}
      {!game.cover && size !== "row" && (
        <span className={styles.lettering} data-over={game.art ? "picture" : "colours"}>
          <Words className={styles.title}>{titleOf(game)}</Words>
        </span>
      )}
      {isDrawing && (
        <span role="status" aria-label="Drawing the cover" className={styles.drawing}>
          {size !== "row" && (
            <span className={styles.making}>
              <Spinner /> Drawing the cover…
            </span>
          )}
        </span>
      )}
    </span>
  );
}

type Backdrop = { key: string; field: string; src?: string; isBlurred?: boolean };

/** The game's look, else its cover out of focus, over its colours. */
function backdropOf({ id, art, cover, palette }: GameListing): Backdrop {
  const src = art ?? cover;
  const field = paletteField(palette);
  return { key: `${id} ${src ?? field}`, field, ...(src && { src, isBlurred: !art }) };
}

/** The banner's backdrop. A new one fades in over the last. */
export function BannerArt({ game }: { game: GameListing }) {
  const newest = backdropOf(game);
  const [layers, setLayers] = useState([newest]);
  const last = layers.at(-1);
  if (last && last.key !== newest.key) setLayers([last, newest]);
  return (
    <div className={styles.backdrop}>
      {layers.map(({ key, field, src, isBlurred }, at) => (
        <div
          key={key}
          data-over={at > 0 || undefined}
          className={styles.layer}
          style={{ background: field }}
          onAnimationEnd={() => setLayers((now) => now.slice(-1))}
        >
          {src && <Art src={src} className={isBlurred ? styles.blurred : styles.fill} />}
        </div>
      ))}
    </div>
  );
}

function paletteField(palette: readonly string[] = []): string {
  const [first, second = first] = palette.filter((colour) => /^#[0-9a-f]{6}$/i.test(colour));
  if (!first) return "linear-gradient(160deg, var(--color-raised), var(--color-well))";
  // No colour is bright enough to swallow the white letters of a title at these shares.
  return `linear-gradient(160deg, color-mix(in oklab, ${first} 55%, black), color-mix(in oklab, ${second} 45%, black))`;
}
