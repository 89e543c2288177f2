import type { GameListing } from "../../shared/games.ts";
import { classes } from "../kit/classes.ts";
import { Words } from "../kit/labels.tsx";
import styles from "./cover.module.css";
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
  return (
    <span className={styles.cover} data-size={size} style={{ background: paletteField(game.palette) }}>
      {picture && <Art src={picture} className={styles.fill} />}
      {!game.cover && size !== "row" && (
        <span className={styles.lettering} data-over={game.art ? "picture" : "colours"}>
          <Words className={styles.title}>{titleOf(game)}</Words>
        </span>
      )}
    </span>
  );
}

/** The banner's backdrop: the game's look, else its cover out of focus, over its colours. */
export function BannerArt({ game }: { game: GameListing }) {
  const picture = game.art ?? game.cover;
  return (
    <div className={styles.backdrop} style={{ background: paletteField(game.palette) }}>
      {picture && <Art src={picture} className={game.art ? styles.fill : styles.blurred} />}
    </div>
  );
}

function paletteField(palette: readonly string[] = []): string {
  const [first, second = first] = palette.filter((colour) => /^#[0-9a-f]{6}$/i.test(colour));
  if (!first) return "linear-gradient(160deg, var(--color-raised), var(--color-well))";
  // No colour is bright enough to swallow the white letters of a title at these shares.
  return `linear-gradient(160deg, color-mix(in oklab, ${first} 55%, black), color-mix(in oklab, ${second} 45%, black))`;
}
