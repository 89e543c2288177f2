/*
 * Shows the panel in which the user says what a cover is to show, with the price of drawing it.
 * The typed idea lives in the covers store and not in the panel, so it outlasts the panel's
 * closing and is there again after a failed drawing. Users who can't make art get a way to sign in
 * instead.
 */
import type { GameListing } from "../../shared/games.ts";
import { coverCents, formatCents } from "../../shared/planning/prices.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { areaCls } from "../kit/fields/text-fields.tsx";
import { openSettings } from "../window/dialogs.ts";
import { useSettings } from "../window/settings.ts";
import styles from "./cover-ask.module.css";
import { covers, useCovers } from "./covers.ts";
import { titleOf } from "./library.ts";

const IDEA_LENGTH = 400;

/**
 * The price comes from the painter model in the settings, so it changes with them. Without a
 * chosen painter `coverCents` gets undefined.
 */
export function useCoverPrice(): string {
  const { models } = useSettings();
  return formatCents(coverCents(models.painter || undefined));
}

/** Asks what a game's cover is to show, and has it drawn. */
export function CoverAsk({ game, close }: { game: GameListing; close(): void }) {
  const { canMakeArt } = useSettings();
  const price = useCoverPrice();
  const idea = useCovers(({ ideas }) => ideas[game.id] ?? "");
  // Stands below the hooks, which React needs called in the same order on each render.
  if (!canMakeArt) {
    return (
      <div className={styles.ask}>
        <h2>Make a cover</h2>
        <p>Covers are drawn with your Plumora account's credits. Sign in to make one.</p>
        <Button
          variant="primary"
          onClick={() => {
            close();
            openSettings();
          }}
        >
          Sign in…
        </Button>
      </div>
    );
  }
  // Passes no idea along: `covers.draw` reads it from the store. The drawing goes on there after
  // the panel is gone.
  const draw = () => {
    close();
    void covers.draw(game.id);
  };
  return (
    <div className={styles.ask}>
      <h2>{game.cover ? "Draw a new cover" : "Make a cover"}</h2>
      <p>
        Box art with “{titleOf(game)}” lettered on, painted in the game's own look.
        {game.cover && " You can put the one it has now back afterwards."}
      </p>
      <textarea
        // biome-ignore lint/a11y/noAutofocus: the panel was opened to write here
        autoFocus
        onFocus={({ target }) => target.select()} // or a new idea would be typed in front of one that failed
        rows={3}
        maxLength={IDEA_LENGTH}
        aria-label="What it shows"
        placeholder="What should it show? Blank: the hero in their world."
        className={areaCls}
        value={idea}
        onChange={({ target }) => covers.setIdea(game.id, target.value)}
        onKeyDown={(event) => {
          // Enter alone makes a new line; with Cmd or Ctrl it draws. Repeats from a held key are
          // ignored, so one press asks for one paid drawing.
          if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey) || event.repeat) return;
          event.preventDefault();
          draw();
        }}
      />
      <PaidButton variant="primary" size="md" label="Draw cover" price={price} onPay={draw} />
    </div>
  );
}
