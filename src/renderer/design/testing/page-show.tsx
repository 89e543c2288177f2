import styles from "../../kit/gallery/gallery.module.css";
import { Specimen } from "../../kit/gallery/specimen.tsx";
import { NewMenu } from "../../library/new-menu.tsx";
import { LocalGame } from "../../state/testing/local-game.tsx";
import { ConceptPage } from "../concept-page.tsx";
import { MechanicsPage } from "../mechanics-page.tsx";

const CONCEPT = [
  { id: "s_game", title: "The game", body: "You are **Wren**, the last lamp-lighter." },
  { id: "s_controls", title: "Controls", body: "- `WASD` to move\n- `E` to light a lamp" },
];

const MECHANICS = [
  {
    id: "m_lamps",
    name: "Lamps",
    description: "A lit lamp keeps the **dark** away until it burns down.",
    numbers: [
      { key: "burn_time", value: 90, unit: "s", note: "How long a lamp burns" },
      { key: "reach", value: 4.5, unit: "cells", note: "" },
    ],
  },
  { id: "m_saving", name: "Saving", description: "", numbers: [] },
];

/** What needs a game to be seen. It works, on one that nobody keeps. */
export function PageShow() {
  return (
    <>
      <Specimen name="NewMenu">
        <LocalGame design={{}}>
          <NewMenu />
        </LocalGame>
      </Specimen>
      <Specimen name="The game document as cards" wide>
        <div className={styles.full}>
          <LocalGame design={{ title: "The Ember Road", concept: CONCEPT }}>
            <ConceptPage />
          </LocalGame>
        </div>
      </Specimen>
      <Specimen name="The game's mechanics" wide>
        <div className={styles.full}>
          <LocalGame design={{ mechanics: MECHANICS }}>
            <MechanicsPage />
          </LocalGame>
        </div>
      </Specimen>
      <Specimen name="No mechanics" wide>
        <div className={styles.full}>
          <LocalGame design={{}}>
            <MechanicsPage />
          </LocalGame>
        </div>
      </Specimen>
    </>
  );
}
