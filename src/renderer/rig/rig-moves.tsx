import { useMemo, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import type { Rig as RigRecord } from "../../shared/design/records/rig.ts";
import type { WantedState } from "../../shared/planning/states.ts";
import { resolveAnim } from "../../shared/rig/channels.ts";
import { rigFacings, rigFor } from "../../shared/rig/views.ts";
import { displayHeight } from "../../shared/scale/sizes.ts";
import { NeededMoves } from "../animations/needed-moves.tsx";
import { Button } from "../kit/buttons.tsx";
import { FACING_LABEL, PictureTag } from "../kit/pictures/picture-tag.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { say } from "../window/telling.ts";
import { neededMoveEdit, words } from "./rig-changes.ts";
import styles from "./rig-moves.module.css";
import { Rig } from "./rig-section.tsx";
import { RigTile } from "./rig-tile.tsx";

type RigMovesProps = {
  object: BoardNode;
  /** What the game plays and the rig can't do yet. */
  needed: readonly WantedState[];
};

/** Every way that an object moves that animates by a rig, and the rig itself, in which they are posed. */
export function RigMoves({ object, needed }: RigMovesProps) {
  const { apply } = useBlueprint();
  const readOnly = useReadOnly();
  const [isOpen, setOpen] = useState(false);
  const [toPose, setToPose] = useState<string>();
  const { id, rig } = object;

  async function add(move: string): Promise<void> {
    let isEmpty = false;
    await apply((design) => {
      const live = byId(design.board).get(id);
      if (!live || live.rig?.anims.some((anim) => anim.name === move)) return null;
      const needs = neededMoveEdit(live, move, displayHeight(design.style, live));
      if (!needs.ok) {
        say(needs.reason, "warn");
        return null;
      }
      isEmpty = needs.pose;
      return needs.edit;
    });
    if (!isEmpty) return;
    setToPose(move);
    setOpen(true);
  }

  return (
    <>
      {rig && (
        <div className={styles.cards}>
          {rig.anims.map((anim) => (
            <MoveCard key={anim.name} object={object} rig={rig} move={anim.name} />
          ))}
        </div>
      )}
      <div className={styles.row}>
        {!readOnly && <NeededMoves needed={needed} onAdd={add} />}
        <Button
          size="sm"
          variant="ghost"
          aria-expanded={isOpen}
          className={styles.toggle}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? "Hide the rig" : "The rig: parts and poses"}
        </Button>
      </div>
      {isOpen && <Rig key={toPose} object={object} animate {...(toPose && { startsWith: toPose })} />}
    </>
  );
}

type MoveCardProps = { object: BoardNode; rig: RigRecord; move: string };

function MoveCard({ object, rig, move }: MoveCardProps) {
  const facings = rigFacings(rig);
  return (
    <article aria-label={words(move)} className={styles.card}>
      <div className={styles.sides}>
        {facings.map((facing) => (
          <div key={facing} className={styles.side}>
            <MoveFrom object={object} rig={rig} move={move} facing={facing} />
            {facings.length > 1 && <PictureTag>{FACING_LABEL[facing]}</PictureTag>}
          </div>
        ))}
      </div>
      <strong>{words(move)}</strong>
    </article>
  );
}

/** A move from one side, as the game plays it there; nothing while that side isn't drawn. */
function MoveFrom({ object, rig, move, facing }: MoveCardProps & { facing: Facing }) {
  const seen = useMemo(() => rigFor(rig, facing), [rig, facing]);
  const anim = resolveAnim(seen, move);
  if (!anim || !seen.parts.some(({ image }) => image)) return <span className={styles.none}>Not drawn</span>;
  return <RigTile object={object} rig={seen} anim={anim} size={240} />;
}
