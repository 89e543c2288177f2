/*
 * Shows a map entry's board once it has a picture; until then a hint on how to get one, or a
 * spinner while `art` is busy. One `art` value feeds the buttons, the drop area, the versions and
 * that spinner. Pin changes come up from the board as functions, which the card runs inside an
 * edit of the whole entry.
 */
import { Map as MapIcon } from "lucide-react";
import type { ComponentProps } from "react";
import type { LoreEntry } from "../../shared/design/records/story.ts";
import { Spinner } from "../kit/labels.tsx";
import { DrawButton, DropArea, UploadButton, Versions } from "./concept-art.tsx";
import styles from "./element-page.module.css";
import { isLore, refOf, useElementEdits } from "./elements.ts";
import { MapBoard } from "./map-board.tsx";
import { Card } from "./pieces.tsx";
import { useConceptArt } from "./use-concept-art.ts";

/** A map's picture with its pins, or the ways to get one. */
export function MapCard({ entry, onOpen }: { entry: LoreEntry } & Pick<ComponentProps<typeof MapBoard>, "onOpen">) {
  const art = useConceptArt(entry);
  // `change` runs on the entry as it is when the edit's turn comes, not on the `entry` drawn here,
  // so two quick pin moves don't undo each other. For an element that isn't lore the change gives
  // null, and no edit is made.
  const { change } = useElementEdits(refOf(entry));
  const controls = (
    <>
      <UploadButton art={art} />
      <DrawButton el={entry} art={art} size="xs" />
    </>
  );
  return (
    <Card title="Map" icon={MapIcon} right={controls}>
      <DropArea art={art} className={styles.map}>
        {entry.concept ? (
          <MapBoard
            entry={entry}
            onOpen={onOpen}
            onPins={(next) => change((newest) => (isLore(newest) ? { ...newest, pins: [...next(newest.pins)] } : null))}
          />
        ) : (
          <div className={styles.noMap}>
            {art.busy ? (
              <p>
                <Spinner /> Drawing the map after your moodboard…
              </p>
            ) : (
              <>
                <h2>No map yet</h2>
                <p>
                  Drop a picture of one here or upload it, or draw one after your moodboard from what it's a map of and
                  its style. Then pin your world's places, people and events on it.
                </p>
              </>
            )}
          </div>
        )}
        <Versions el={entry} art={art} />
      </DropArea>
    </Card>
  );
}
