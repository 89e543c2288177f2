/*
 * Draws the items of one game's context menu and hands each click on. A game with an error gets
 * just the items for its folder and for deleting it; the others can also be played, opened, given
 * a cover, kept in the account and archived. Two cover items call the covers store themselves,
 * while the rest go through callbacks, so whoever renders the menu decides what they do.
 */
import {
  Archive,
  ArchiveRestore,
  CloudUpload,
  FolderOpen,
  ImageUp,
  Paintbrush,
  Play,
  SquareArrowOutUpRight,
  Trash2,
  Undo2,
} from "lucide-react";
import type { GameListing } from "../../shared/games.ts";
import { MenuDivider, MenuItem } from "../kit/overlays/menu.tsx";
import { FOLDER } from "../window/platform.ts";
import { useCoverPrice } from "./cover-ask.tsx";
import { covers } from "./covers.ts";

type GameMenuItemsProps = {
  game: GameListing;
  close(): void;
  onPlay(): void;
  onOpen(): void;
  /** Asks what a new cover is to show. */
  onCover(): void;
  /** Only for a game that the user's account could keep and doesn't. */
  onKeep: (() => void) | undefined;
  onReveal(): void;
  onArchive(): void;
  onDelete(): void;
};

/** What can be done with a game; one that can't be read can only be looked for and thrown away. */
export function GameMenuItems({
  game,
  close,
  onPlay,
  onOpen,
  onCover,
  onKeep,
  onReveal,
  onArchive,
  onDelete,
}: GameMenuItemsProps) {
  // Read before the check of game.error, since a hook has to run on every render; the price itself
  // is shown at the item that draws a cover and nowhere else.
  const price = useCoverPrice();
  // Makes a click handler and runs nothing yet. On a click the menu is told to close first and the
  // action starts second, so whatever the action brings up, such as the question before deleting,
  // comes after the menu's end.
  const choose = (act: () => void) => () => {
    close();
    act();
  };
  return (
    <>
      {!game.error && (
        <>
          {game.hasGame && <MenuItem icon={Play} label="Play" onClick={choose(onPlay)} />}
          <MenuItem icon={SquareArrowOutUpRight} label="Open" onClick={choose(onOpen)} />
          <MenuDivider />
          <MenuItem
            icon={Paintbrush}
            label={game.cover ? "Draw a new cover…" : "Make a cover…"}
            right={price}
            onClick={choose(onCover)}
          />
          <MenuItem
            icon={ImageUp}
            label="Use a picture as the cover…"
            onClick={choose(() => covers.setPicture(game.id))}
          />
          {game.previousCover && (
            <MenuItem icon={Undo2} label="Put back the earlier cover" onClick={choose(() => covers.putBack(game.id))} />
          )}
          <MenuDivider />
        </>
      )}
      {!game.error && onKeep && <MenuItem icon={CloudUpload} label="Keep in your account" onClick={choose(onKeep)} />}
      <MenuItem icon={FolderOpen} label={FOLDER} onClick={choose(onReveal)} />
      <MenuDivider />
      {!game.error && (
        <MenuItem
          icon={game.archived ? ArchiveRestore : Archive}
          label={game.archived ? "Unarchive" : "Archive"}
          onClick={choose(onArchive)}
        />
      )}
      <MenuItem icon={Trash2} label="Delete game…" danger onClick={choose(onDelete)} />
    </>
  );
}
