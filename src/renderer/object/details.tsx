/*
 * Draws two sections of an object's page: what it does in the game, and the folds with its
 * remaining settings. Both hand the object down to panels that do their own editing; the one edit
 * made here is the solid checkbox. The object's format, light and held settings decide which folds
 * are offered. Most folds keep their open state here, while the summary's belongs to the caller.
 */
import { type ReactNode, useState } from "react";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { ObjectView } from "../../shared/planning/object-view.ts";
import { Checkbox } from "../kit/fields/choices.tsx";
import { Hands, Held, HeldGrip } from "../tuning/hands.tsx";
import { Light, takesLight } from "../tuning/light.tsx";
import { PlayerExtras, PlayerMovement } from "../tuning/movement.tsx";
import { NumbersCard } from "../tuning/numbers.tsx";
import { Size } from "../tuning/size.tsx";
import { useUpdate } from "../tuning/use-object.ts";
import { Fold, StepFrame } from "./frames.tsx";
import { StyleBody } from "./own-style.tsx";
import { SummaryBody, Versions } from "./summary.tsx";

/** What the object does in the game, in numbers. */
export function MechanicsSection({ object, isPlayer }: { object: BoardNode; isPlayer: boolean }) {
  // Both branches use the id "mechanics", so the page treats them as the same section whoever the
  // object is. The numbers card is common to both; movement and extras are added for the player
  // alone.
  return isPlayer ? (
    <StepFrame
      id="mechanics"
      title="How it plays"
      blurb="The player: how it moves, its abilities, its numbers and its size."
    >
      <PlayerMovement object={object} />
      <NumbersCard object={object} />
      <PlayerExtras />
    </StepFrame>
  ) : (
    <StepFrame id="mechanics" title="What it does in the game" blurb="Its numbers, worked out from How it plays.">
      <NumbersCard object={object} />
    </StepFrame>
  );
}

/**
 * `showsSummary` and `onSummary` go together: the summary fold opens only when the caller answers
 * `onSummary` by passing a new value.
 */
type DetailsProps = { object: BoardNode; view: ObjectView; showsSummary: boolean; onSummary(shows: boolean): void };

export function DetailsSection({ object, view, showsSummary, onSummary }: DetailsProps) {
  // Holds the titles of the open folds, so titles must differ from one another. It starts empty,
  // with these folds closed, and several can be open at once.
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set());
  const { update } = useUpdate(object.id);
  const isSprite = formatOf(object) === "sprite";
  // A plain function, not a component: a component declared in here would be a new type on each
  // render, and React would remount its content and lose what was being typed. Each change builds
  // a new Set, because React skips the render when it gets the same one back. With "Versions"
  // open, opening "Its own style" gives both titles; closing "Versions" then leaves one.
  const fold = (title: string, hint: string, content: ReactNode) => (
    <Fold
      title={title}
      hint={hint}
      open={open.has(title)}
      onOpen={(opens) => setOpen((all) => new Set(opens ? [...all, title] : [...all].filter((one) => one !== title)))}
    >
      {content}
    </Fold>
  );
  // A background has no size fold. The light fold also appears for a held sprite that takes no
  // light, since its grip is set there; in that case the light panel itself is left out.
  return (
    <StepFrame
      id="details"
      title="Details"
      blurb="Its own style, size and placement, light, versions and what uses it."
    >
      {fold(
        "Its own style",
        object.style ? "drawn in a style of its own" : "drawn in the game's style",
        <StyleBody object={object} />,
      )}
      {formatOf(object) !== "background" &&
        fold(
          "Size and placement",
          isSprite ? "how big it is, whether it's solid, how it's held" : "how big it is, whether it's solid",
          <>
            <Size object={object} />
            <Checkbox
              label="Solid: blocks walking in levels"
              checked={object.solid === true}
              onChange={(solid) => void update({ solid })}
            />
            <Hands object={object} />
            <Held object={object} />
          </>,
        )}
      {(takesLight(object) || (isSprite && object.held)) &&
        fold(
          "Light and grip",
          "the light it gives off, and where a held item is gripped",
          <>
            {takesLight(object) && <Light object={object} />}
            <HeldGrip object={object} />
          </>,
        )}
      {fold("Versions", "every concept it had, with what it was drawn from", <Versions object={object} />)}
      <Fold
        title="Summary"
        hint="what needs attention, what uses it, where it's placed"
        open={showsSummary}
        onOpen={onSummary}
      >
        <SummaryBody object={object} view={view} />
      </Fold>
    </StepFrame>
  );
}
