/*
 * Draws the part of an object's page where its name, kind, format and two free texts are edited.
 * The values shown come from the `object` prop and the design in the blueprint state; nothing is
 * kept here, so an edit shows once it has come back through those. Picks from the menus go out
 * through `update`, typed text through `save`, both bound to the object's id. Kind and role also
 * decide which links stand beside the menus and what the play text suggests.
 */
import { useEffect } from "react";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { AssetFormat, NodeKind } from "../../shared/design/records/primitives.ts";
import { objectRole, type RoleId } from "../../shared/planning/roles.ts";
import { Select } from "../kit/fields/choices.tsx";
import { Field, InlineText, TextBox } from "../kit/fields/text-fields.tsx";
import { releaseKeys } from "../library/new-menu.tsx";
import { useBlueprintState } from "../state/blueprint.ts";
import { useUpdate } from "../tuning/use-object.ts";
import styles from "./brief.module.css";
import { StepFrame } from "./frames.tsx";
import { PlaysPicker, StoryEntryChip, takesCharacter, takesStoryEntry } from "./story-link.tsx";

/**
 * Typed by NodeKind, so a new kind fails to compile until it has a label here. The order of the
 * entries is the order in the menu.
 */
const KIND_LABEL: Readonly<Record<NodeKind, string>> = {
  character: "Character",
  creature: "Creature",
  item: "Item",
  prop: "Prop",
  tile: "Tile",
  environment: "Environment",
  vehicle: "Vehicle",
  ui: "UI",
  effect: "Effect",
  other: "Other",
};
const FORMAT_LABEL: Readonly<Record<AssetFormat, string>> = {
  sprite: "Sprite",
  tile: "Tile",
  background: "Background",
};

/**
 * Turns `{ tile: "Tile" }` into `[{ value: "tile", label: "Tile" }]`. The values widen to plain
 * strings on the way, which is why the menus parse a pick back into its enum before storing it.
 */
const optionsOf = (labels: Readonly<Record<string, string>>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));
const KINDS = optionsOf(KIND_LABEL);
const FORMATS = optionsOf(FORMAT_LABEL);

/**
 * Partial on purpose: character and vehicle are answered before this table is read, and kinds
 * without an entry get the general wording.
 */
const PLAYS_HINT: Readonly<Partial<Record<NodeKind, string>>> = {
  creature: "How it moves and fights",
  item: "What picking it up or using it does",
  prop: "What happens when the player touches or uses it",
  tile: "Is it solid, a hazard, breakable…?",
};

/**
 * The role goes before the kind: a prop that is the player gets the movement wording, not the
 * prop's hint. A kind of "ui" has no hint and ends at "What it does in the game".
 */
function playsPlaceholder(role: RoleId, kind: NodeKind): string {
  if (role === "player" || kind === "character" || kind === "vehicle") return "How it moves, attacks and is controlled";
  return PLAYS_HINT[kind] ?? "What it does in the game";
}

/**
 * `isFresh` preselects the name so that typing replaces it; `hasSheet` changes nothing but the
 * wording of a hint.
 */
type BriefProps = { object: BoardNode; isFresh: boolean; hasSheet: boolean };

/** What the object is, in the user's own words: its pictures and its numbers follow from them. */
export function BriefSection({ object, isFresh, hasSheet }: BriefProps) {
  const design = useBlueprintState(({ project }) => project.design);
  const { id, name, kind, imagePrompt, description } = object;
  // The long texts hand `save` a function, so `joined` works on the text that is stored when the
  // save is made, not on the one this render saw.
  const { update, save } = useUpdate(id);
  // Waits for the effect phase, when the name field is already in the page, and does nothing for
  // an object that isn't fresh.
  useEffect(() => {
    if (isFresh) releaseKeys();
  }, [isFresh]);
  return (
    <StepFrame id="brief">
      <div className={styles.line}>
        <h1 className={styles.name}>
          <InlineText
            oneLine
            aria-label="Name"
            maxLength={60}
            startsSelected={isFresh}
            value={name}
            onSave={(text) => save({ name: text })}
          />
        </h1>
        <span className={styles.choice}>
          <Select
            aria-label="What it is"
            title="What it is"
            value={kind}
            options={KINDS}
            onChange={(picked) => void update({ kind: NodeKind.parse(picked) })}
          />
        </span>
        <span className={styles.choice}>
          <Select
            aria-label="What it becomes in the game"
            title="What it becomes in the game"
            value={formatOf(object)}
            options={FORMATS}
            onChange={(picked) => void update({ format: AssetFormat.parse(picked) })}
          />
        </span>
        {takesCharacter(design, object) && (
          <span className={styles.link}>
            Plays <PlaysPicker object={object} />
          </span>
        )}
        {takesStoryEntry(design, object) && (
          <span className={styles.link}>
            In the Story <StoryEntryChip object={object} />
          </span>
        )}
      </div>
      <div className={styles.texts}>
        <Field
          label="What it looks like"
          hint={`Its ${hasSheet ? "concept sheet and sprite are" : "picture is"} drawn from these words and the game's look.`}
        >
          <TextBox
            value={imagePrompt}
            placeholder="What its concept shows: shape, colours, clothes, mood"
            onSave={(_, joined) => save((live) => ({ imagePrompt: joined(live.imagePrompt) }))}
          />
        </Field>
        <Field label="How it plays" hint="What it does in the game, in words: its mechanics are worked out from them.">
          <TextBox
            value={description}
            placeholder={playsPlaceholder(objectRole(design, object), kind)}
            onSave={(_, joined) => save((live) => ({ description: joined(live.description) }))}
          />
        </Field>
      </div>
    </StepFrame>
  );
}
