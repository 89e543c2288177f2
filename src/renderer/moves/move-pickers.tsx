/*
 * Offers two ways to choose a move by name: a menu that starts a new animation, and a select for
 * the move that an existing animation follows. Both show the built-in groups in a light control
 * and turn to the library dialog once useMotionLibrary reports it available. The open state names
 * which of the two controls is in use, so that a library found midway doesn't swap a control under
 * the user's hands. Nothing is saved here: the chosen name goes to the caller's callback after the
 * control has closed.
 */
import { ChevronDown } from "lucide-react";
import { type ComponentProps, useEffect, useState } from "react";
import { type Animation, isOwnMove } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { moveAnimationEdit } from "../../shared/edits/animations.ts";
import { motionMove, moveFor, moveLabel } from "../../shared/moves/library.ts";
import { MOVE_GROUPS } from "../../shared/moves/names.ts";
import { Button } from "../kit/buttons.tsx";
import { classes } from "../kit/classes.ts";
import { NativeSelect } from "../kit/fields/choices.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { SectionLabel, Words } from "../kit/labels.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { MannequinPreview } from "./mannequin-preview.tsx";
import { hasLookedForMoves, loadMotionLibrary, useMotionLibrary } from "./motion-library.ts";
import { MoveLibrary, usePointed } from "./move-library.tsx";
import styles from "./move-pickers.module.css";

/** The moves that an object's animations follow already. */
function movesTaken({ animations }: Pick<BoardNode, "animations">): ReadonlySet<string> {
  // An animation without a known move gives an empty array, which flatMap drops, so it rules out
  // no move. Two animations that follow the same move leave one entry.
  return new Set(animations.flatMap((animation) => moveFor(animation)?.name ?? []));
}

type AddMoveMenuProps = {
  /**
   * Read for the moves it has already, for its name in the library's title, and to work out the
   * name that a new animation would get.
   */
  node: BoardNode;
  onAdd(move: string): void;
  trigger: ComponentProps<typeof Popover>["trigger"];
};

/** Chooses the move of a new animation: from the built-in ones, or from the whole library where the user has own moves. */
export function AddMoveMenu({ node, onAdd, trigger }: AddMoveMenuProps) {
  const { available } = useMotionLibrary();
  // Own moves that are found meanwhile don't take an open menu from under the pointer.
  const [open, setOpen] = useState<"grid" | "library">();
  // The popover and the library can't be open together, as one state holds either "grid" or
  // "library".
  const inLibrary = open === "library";
  // biome-ignore lint/correctness/useExhaustiveDependencies: anew each time the library opens or closes
  useEffect(() => void loadMotionLibrary(), [inLibrary]);

  // Shared by the grid and the library. It closes whichever is open first, then passes the name
  // on.
  function add(move: string): void {
    setOpen(undefined);
    onAdd(move);
  }
  // Which control opens is settled at the moment of the press: with own moves available, the
  // popover's request to open sets "library" instead, so the popover stays shut and the dialog is
  // mounted beside it. The trigger would then look closed to assistive technology, which is why
  // inLibrary is joined into its aria-expanded.
  return (
    <>
      <Popover
        open={open === "grid"}
        onOpenChange={(isOpen) => setOpen(isOpen ? (available ? "library" : "grid") : undefined)}
        width={560}
        startsUnfocused
        trigger={(props, isOpen) => trigger({ ...props, "aria-expanded": isOpen || inLibrary }, isOpen || inLibrary)}
      >
        <AddMove node={node} onAdd={add} />
      </Popover>
      {inLibrary && (
        <MoveLibrary
          title={`Add a move to ${node.name}`}
          taken={movesTaken(node)}
          actionLabel={({ id }) => `Add as ${moveAnimationEdit(node, id).name.replaceAll("_", " ")}`}
          onPick={add}
          onClose={() => setOpen(undefined)}
        />
      )}
    </>
  );
}

/** The built-in moves, each played by the mannequin before it is added. */
function AddMove({ node, onAdd }: Omit<AddMoveMenuProps, "trigger">) {
  const taken = movesTaken(node);
  // Starts on the first move, in the order of the groups, that the object lacks: if idle came
  // first and was taken, the next free one is shown. With all of them taken it falls back to idle.
  // The function runs at mounting only, so a later change of the animations doesn't move the
  // preview.
  const [shown, setShown] = useState<string>(
    () => MOVE_GROUPS.flatMap(({ moves }) => moves).find((move) => !taken.has(move)) ?? "idle",
  );
  const { hovered, point } = usePointed();
  // Not at every drawing: where the pointer rests, the focus can lead on.
  useEffect(() => {
    // When the pointer leaves a button there is nothing hovered, and the last move stays on show
    // instead of the preview going blank.
    if (hovered) setShown(hovered);
  }, [hovered]);
  const played = motionMove(shown);
  return (
    <div className={styles.add}>
      <div className={styles.watched}>
        {played && <MannequinPreview move={played} className={styles.mannequin} />}
        <p>
          <strong>{moveLabel(shown)}</strong> · {played?.about}
        </p>
        <p>Drag it to turn it. It's made in your character's look, every way it faces.</p>
      </div>
      <div className={styles.groups}>
        {MOVE_GROUPS.map(({ label, moves }) => (
          <section key={label} aria-label={label}>
            <SectionLabel>{label}</SectionLabel>
            <div className={styles.moves}>
              {moves.map((move) => {
                const name = moveLabel(move);
                // A taken move keeps its place in the grid but is disabled, and its title says
                // why.
                const isTaken = taken.has(move);
                return (
                  <Button
                    key={move}
                    size="sm"
                    disabled={isTaken}
                    title={
                      isTaken
                        ? `It has ${name.toLowerCase()} already`
                        : `Add ${name.toLowerCase()} (free: it's made when it's animated)`
                    }
                    data-shown={move === shown || undefined}
                    onPointerEnter={() => point(move)}
                    onPointerLeave={() => point(undefined)}
                    onFocus={() => setShown(move)}
                    onClick={() => onAdd(move)}
                  >
                    {name}
                  </Button>
                );
              })}
            </div>
          </section>
        ))}
      </div>
    </div>
  );
}

/**
 * The select keeps no choice of its own: what it shows is worked out from the animation, so
 * onChange has to lead to a changed animation for the new move to appear.
 */
type MoveSelectProps = { animation: Animation; onChange(move: string): void; className?: string };

/** The move that an animation follows, and the way to another one. */
export function MoveSelect({ animation, onChange, className }: MoveSelectProps) {
  const { available } = useMotionLibrary();
  // "list" means that the native select has the focus, "library" that the dialog is open, and
  // undefined that neither is in use.
  const [open, setOpen] = useState<"list" | "library">();
  const readOnly = useReadOnly();
  const current = moveFor(animation)?.name;
  // An own move that the animation names but moveFor can't find. It is kept apart from having no
  // move, so that the control can still show its label and hold its value.
  const lost = !current && isOwnMove(animation.move) ? animation.move : undefined;
  // The note about the library waits until own moves have been looked for: before that, a move
  // that isn't found may just not be loaded yet.
  const label = current
    ? moveLabel(current)
    : lost
      ? `${moveLabel(lost)}${hasLookedForMoves() ? " (its library isn't reachable)" : ""}`
      : "None: made from its words";

  // The native select is drawn while it has the focus, or while there is no library and nothing is
  // open. If own moves are found during the choice, it stays until the blur and then gives way to
  // the button below. A lost or own move isn't among the built-in groups, so it gets an option of
  // its own; otherwise the select would have none to match its value. Picking the empty option or
  // the lost move again changes nothing.
  if (open === "list" || (!available && !open)) {
    return (
      <span className={classes(styles.select, className)}>
        <NativeSelect
          aria-label="Move"
          value={current ?? lost ?? ""}
          onFocus={() => setOpen("list")} // a list that is dropped down stays when own moves are found
          onBlur={() => setOpen(undefined)}
          onChange={({ target: { value } }) => value && value !== lost && onChange(value)}
        >
          {!current && <option value={lost ?? ""}>{label}</option>}
          {current && isOwnMove(current) && <option value={current}>{label}</option>}
          {MOVE_GROUPS.map((group) => (
            <optgroup key={group.label} label={group.label}>
              {group.moves.map((move) => (
                <option key={move} value={move}>
                  {moveLabel(move)}
                </option>
              ))}
            </optgroup>
          ))}
        </NativeSelect>
      </span>
    );
  }
  // The library gets an empty taken set here: a move that another animation follows may still be
  // picked, unlike in the menu for adding one.
  return (
    <>
      <button
        type="button"
        aria-label="Move"
        aria-haspopup="dialog"
        disabled={readOnly}
        title={current ? `${label}: pick another move` : label}
        className={classes(fieldCls, styles.field, className)}
        onClick={() => setOpen("library")}
      >
        <Words>{label}</Words>
        <ChevronDown />
      </button>
      {open === "library" && (
        <MoveLibrary
          title={`Pick a move for ${animation.name}`}
          taken={new Set()}
          current={current}
          actionLabel={() => "Use this move"}
          onPick={(move) => {
            setOpen(undefined);
            onChange(move);
          }}
          onClose={() => setOpen(undefined)}
        />
      )}
    </>
  );
}
