/** Who in the Story an object is: a character whom it plays, or an entry that it stands for. */
import { BookOpen, ChevronDown, Plus, UserRound, X } from "lucide-react";
import { useRef } from "react";
import { storyOf } from "../../shared/brief/story-links.ts";
import { objectOfCharacter } from "../../shared/design/cast.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId, byKey } from "../../shared/design/lookup.ts";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Character } from "../../shared/design/records/story.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { newCharacterEdits, playsEdits } from "../../shared/planning/character-edits.ts";
import { addToStory } from "../../shared/planning/join-story.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { useGoOnFrom } from "../kit/items.ts";
import { Words } from "../kit/labels.tsx";
import { MenuDivider, MenuItem } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import styles from "./brief.module.css";

/** The character whom an object plays. The player's object plays a hero who names no other. */
function playedBy(design: Design, { id }: BoardNode): Character | undefined {
  const { characters } = design;
  return (
    characters.find((character) => character.object === id) ??
    characters.find((one) => !one.object && one.role === "player" && objectOfCharacter(design, one)?.id === id)
  );
}

export function takesCharacter(design: Design, object: BoardNode): boolean {
  if (formatOf(object) !== "sprite") return false;
  const { kind, from } = object;
  return (
    kind === "character" || (kind === "creature" && from?.kind !== "lore") || playedBy(design, object) !== undefined
  );
}

export function takesStoryEntry(design: Design, object: BoardNode): boolean {
  return ["creature", "vehicle", "item"].includes(object.kind) && playedBy(design, object) === undefined;
}

export function PlaysPicker({ object }: { object: BoardNode }) {
  const { go, applyPlan } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const { id, name } = object;
  const current = playedBy(design, object);
  const area = useRef<HTMLSpanElement>(null);
  useGoOnFrom(area, current?.object);

  /** Lets the object play somebody; without a name, nobody. */
  const play = (characterId: string | null) =>
    applyPlan((newest) => {
      const live = byId(newest.board).get(id);
      const character = characterId === null ? null : byId(newest.characters).get(characterId);
      if (!live || character === undefined) return { error: "that's gone" };
      const plan = playsEdits(newest, live, characterId);
      if (!plan.ok) return plan;
      const other = character && byId(newest.board).get(character.object);
      if (!other || other.id === id) return { edits: plan.edits };
      const title = `Let ${character.name} play ${live.name}?`;
      return { edits: plan.edits, ask: { title, lines: plan.fallout, confirm: "Change" } };
    });
  const create = () =>
    applyPlan((newest) => {
      const live = byId(newest.board).get(id);
      const plan = live && newCharacterEdits(newest, live);
      if (!plan) return { error: "that's gone" };
      return plan.ok ? { edits: plan.edits } : plan;
    });

  const menu = (trigger: Parameters<typeof Popover>[0]["trigger"]) => (
    <Popover width={280} trigger={trigger}>
      {(close) => {
        const choose = (act: () => unknown) => () => {
          close();
          act();
        };
        return (
          <>
            {design.characters.map((character) => {
              const other = character.object !== id && byId(design.board).get(character.object);
              return (
                <MenuItem
                  key={character.id}
                  icon={UserRound}
                  label={character.name}
                  hint={other ? `Plays ${other.name} now` : character.role}
                  active={character === current}
                  onClick={choose(() => play(character.id))}
                />
              );
            })}
            {design.characters.length > 0 && <MenuDivider />}
            <MenuItem icon={Plus} label="New story character" hint={`Named ${name}, free`} onClick={choose(create)} />
          </>
        );
      }}
    </Popover>
  );

  if (!current) {
    if (readOnly) return <>nobody</>;
    return (
      <span ref={area}>
        {menu((props) => (
          <Button {...props} size="sm" icon={Plus}>
            Story character
          </Button>
        ))}
      </span>
    );
  }
  return (
    <span ref={area} className={styles.group}>
      <button
        type="button"
        title={`Open ${current.name} on the Story page`}
        className={styles.story}
        onClick={() => go({ view: "page", page: "story", id: current.id })}
      >
        <Words>{current.name}</Words>
      </button>
      {!readOnly && menu((props) => <IconButton {...props} icon={ChevronDown} label="Pick another story character" />)}
      {!readOnly && current.object === id && (
        <IconButton
          icon={X}
          title="Cut the link"
          label={`${current.name} stops playing ${name}`}
          onClick={() => void play(null)}
        />
      )}
    </span>
  );
}

export function StoryEntryChip({ object }: { object: BoardNode }) {
  const { go, apply } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const link = storyOf(design, object);
  const entry =
    link &&
    byKey<{ id: string; key: string; name: string }>(link.kind === "character" ? design.characters : design.lore).get(
      link.key,
    );
  const area = useRef<HTMLSpanElement>(null);
  useGoOnFrom(area, entry?.id);
  if (!entry && readOnly) return <>not yet</>;
  return (
    <span ref={area}>
      {entry ? (
        <button
          type="button"
          title={`Open ${entry.name} on the Story page`}
          className={styles.story}
          onClick={() => go({ view: "page", page: "story", id: entry.id })}
        >
          <BookOpen />
          <Words>{entry.name}</Words>
        </button>
      ) : (
        <Button
          size="sm"
          icon={Plus}
          title="Give it a Story entry, so the story and the game know it as one thing"
          onClick={() => void apply((newest): Edit[] => addToStory(newest, object.id))}
        >
          Add to Story
        </Button>
      )}
    </span>
  );
}
