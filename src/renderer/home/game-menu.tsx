import { Archive, ArchiveRestore, FolderOpen, SquareArrowOutUpRight, Trash2 } from "lucide-react";
import type { GameListing } from "../../shared/games.ts";
import { MenuDivider, MenuItem } from "../kit/overlays/menu.tsx";
import { FOLDER } from "../window/platform.ts";

type GameMenuItemsProps = {
  game: GameListing;
  close(): void;
  onOpen(): void;
  onReveal(): void;
  onArchive(): void;
  onDelete(): void;
};

/** What can be done with a game; one that can't be read can only be looked for and thrown away. */
export function GameMenuItems({ game, close, onOpen, onReveal, onArchive, onDelete }: GameMenuItemsProps) {
  const choose = (act: () => void) => () => {
    close();
    act();
  };
  return (
    <>
      {!game.error && (
        <>
          <MenuItem icon={SquareArrowOutUpRight} label="Open" onClick={choose(onOpen)} />
          <MenuDivider />
        </>
      )}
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
