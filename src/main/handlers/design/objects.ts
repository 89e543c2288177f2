/** Making, changing and removing objects. The player is as tall as the scale says, so sizing them changes the scale. */

import { animationMethods } from "../../../shared/brief/animation-methods.ts";
import { playerNode } from "../../../shared/design/cast.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { Grip } from "../../../shared/design/records/traits.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import type { NewNode, NodePatch } from "../../../shared/edits/nodes.ts";
import { round4 } from "../../../shared/numbers.ts";
import { deleteObjectEdits } from "../../../shared/planning/character-edits.ts";
import { linkToStory } from "../../../shared/planning/join-story.ts";
import { scaleOf } from "../../../shared/scale/resolve.ts";
import { followsPlayerHeight, formatCells } from "../../../shared/scale/sizes.ts";
import type { ToolInput } from "../../../shared/tools/catalog.ts";
import { toolError, toolOk } from "../../../shared/tools/tool.ts";
import { counted } from "../../../shared/words.ts";
import { objectChecklist } from "../../models/object-plan.ts";
import { loopsUnasked } from "../../prompts/clips.ts";
import { oneStep } from "../call/edit-game.ts";
import { noObject } from "../call/find-object.ts";
import { type Join, noteTexts, rewrite } from "../call/texts-read.ts";
import type { ToolHandlers } from "../handler.ts";
import { wordProblems } from "./animations.ts";

/** The heights in cells that the scale takes for the player. */
const PLAYER_H = { min: 0.25, max: 12 };

/** Of these fields only what is given changes. */
const NESTED = ["terrain", "light", "backdrop", "grip", "style"] as const;

type Added = ToolInput<"add_objects">["objects"][number];
type Changed = Omit<ToolInput<"update_object">, "id" | "clear">;

export const OBJECTS_HANDLERS: Pick<
  ToolHandlers,
  "break_down_game" | "add_objects" | "update_object" | "remove_objects"
> = {
  break_down_game: (_, { game }) => toolOk(objectChecklist(game.design)),

  async add_objects({ objects }, { game, caller }) {
    const problems = objects.flatMap(problemsOf);
    if (problems.length > 0) {
      const all = `Fix all of these, then send all ${objects.length} objects again in one call.`;
      return toolError([...problems, ...(problems.length > 1 ? [all] : [])].join("\n\n"));
    }
    let player = "";
    const added: { name: string; id: string; key?: string }[] = [];
    for (const object of objects) {
      const { cells, size, ...fields } = object;
      const result = await game.edit((live) => {
        const height = newPlayerHeight(live, object);
        if (height === null) {
          return { type: "node.add", node: newObject({ ...fields, ...(cells === undefined ? { size } : { cells }) }) };
        }
        const { h } = live.style.scale.player;
        player =
          h === undefined
            ? ` The player's height (the scale's player.h) is now ${formatCells(height)} cells.`
            : ` ${object.name} is the player, so it is drawn at the scale's player height (${formatCells(h)} cells); set_scale changes it.`;
        const add: Edit = { type: "node.add", node: newObject(fields) };
        return oneStep([...(h === undefined ? [playerHeightEdit(round4(height))] : []), add]);
      });
      if (!result.ok) {
        const before = added.map(({ name }) => name).join(", ");
        return toolError(`${object.name}: ${result.error}${before && ` (added before it: ${before})`}`);
      }
      const { id = "" } = result;
      const made = byId(result.design.board).get(id);
      if (made) await noteTexts(game, caller, [made]);
      added.push({ name: object.name, id, key: made?.key });
    }
    // The Story has written them under the same names, and their art is drawn from what it says. The window offers to tie
    // what can't be tied here.
    for (const { id } of added) {
      const links = linkToStory(game.design, id);
      if (links.length > 0) await game.edit(oneStep(links));
    }
    return toolOk(`Added ${counted(added.length, "object")}.${player}`, { added });
  },

  async update_object({ id, clear = [], ...fields }, call) {
    let player = "";
    const find = ({ board }: Design) => byId(board).get(id);
    const edit = (design: Design, join: Join): Edit | Failure => {
      const object = find(design);
      if (!object) return fail(noObject(id));
      const { name } = object;
      const methods = animationMethods();
      if (fields.animateBy && !methods.includes(fields.animateBy)) {
        const offered = `the app animates objects only by ${methods.join(" or ")} for the time being`;
        return fail(`${name} can't animate by ${fields.animateBy} now: ${offered}.`);
      }

      const patch: NodePatch = objectFields(join(fields, fields));
      for (const field of NESTED) {
        if (patch[field] && object[field]) Object.assign(patch, { [field]: { ...object[field], ...patch[field] } });
      }
      if (fields.cells !== undefined && fields.size === undefined) patch.size = null;
      if (fields.size !== undefined && fields.cells === undefined && object.cells !== undefined) patch.cells = null;
      for (const field of clear) if (patch[field] === undefined) patch[field] = null;

      const staysPlayer = followsPlayerHeight(design, object) && (patch.kind ?? "character") === "character";
      const height = staysPlayer ? askedHeight(design, patch) : undefined;
      if (height === undefined) return { type: "node.update", id, patch };
      if (height !== null && !isPlayerHeight(height)) {
        const limits = `${PLAYER_H.min} to ${PLAYER_H.max} cells (${formatCells(height)} asked)`;
        return fail(`${name} is the player: its height is the scale's player height, ${limits}.`);
      }
      player = name;
      const { cells, size, ...rest } = patch;
      const update: Edit = { type: "node.update", id, patch: rest };
      return oneStep([...(Object.keys(rest).length > 0 ? [update] : []), playerHeightEdit(height)]);
    };
    const answer = (after: Design) => {
      if (!player) return "Object updated.";
      const now = formatCells(scaleOf(after).player.h);
      return `Object updated. ${player} is the player, so its height is the scale's player height: now ${now} cells.`;
    };
    const output = await rewrite(call, { find, edit, answer, reader: "get_entity", isAlwaysMade: true });
    return output.ok ? { ...output, data: { id } } : output;
  },

  async remove_objects({ ids }, { game }) {
    const removed: { id: string; text: string }[] = [];
    const failures: string[] = [];
    for (const id of ids) {
      const object = byId(game.design.board).get(id);
      if (!object) {
        failures.push(`${id}: no object with that id`);
        continue;
      }
      const plan = deleteObjectEdits(game.design, object);
      const result = plan.ok ? await game.edit(oneStep(plan.edits)) : plan;
      const fallout = plan.ok && plan.fallout.length > 0 ? ` (with it: ${plan.fallout.join("; ")})` : "";
      if (result.ok) removed.push({ id, text: object.name + fallout });
      else failures.push(`${object.name}: ${result.error}`);
    }
    const done = removed.length > 0 ? `Removed ${removed.map(({ text }) => text).join(", ")}` : "";
    if (failures.length > 0) return toolError(`${done && `${done}; `}${failures.join("\n")}`);
    return toolOk(`${done}.`, { ids: removed.map(({ id }) => id) });
  },
};

/** What speaks against adding an object as it is described. */
function problemsOf({ name, kind, humanoid, animations = [] }: Added): string[] {
  const wording = wordProblems(animations);
  const body =
    "say whether it's humanoid (humanoid true: a person's shape, upright on two legs with two arms; false: any other body). Its animations are made from mocap moves when it is, from video clips when it isn't.";
  return [
    ...(wording ? [`${name}: ${wording}`] : []),
    ...(kind === "creature" && humanoid === undefined ? [`${name}: ${body}`] : []),
  ];
}

/** What an AI sent of an object, as the design has it. */
function objectFields({ grip, ...fields }: Changed): Partial<Omit<NewNode, "animations">> {
  return {
    ...Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)),
    ...(grip && { grip: { ...grip, source: "user" } as Grip }), // may lack a side, which validation then names
  };
}

function newObject({ animations = [], ...fields }: Added): NewNode {
  const asked = animations.map(({ userWording, ...animation }) => ({ loop: loopsUnasked(animation), ...animation }));
  return { ...objectFields(fields), name: fields.name, animations: asked };
}

/** The height in cells that a new object gives the player, whom the game didn't have; null when it is just an object. */
function newPlayerHeight(design: Design, { kind, format = "sprite", cells, size = Number.NaN }: Added): number | null {
  if (kind !== "character" || format !== "sprite" || playerNode(design)) return null;
  const height = cells ?? size / scaleOf(design).tile;
  return isPlayerHeight(height) ? height : null;
}

/** The height that a change of the player's object gives them: null for the camera's own, nothing when it stays. */
function askedHeight(design: Design, { cells, size }: NodePatch): number | null | undefined {
  if (typeof cells === "number") return cells;
  if (typeof size === "number") return round4(size / scaleOf(design).tile);
  return cells === null || size === null ? null : undefined;
}

function isPlayerHeight(cells: number): boolean {
  return cells >= PLAYER_H.min && cells <= PLAYER_H.max;
}

function playerHeightEdit(cells: number | null): Edit {
  return { type: "style.scale", patch: { player: { h: cells } } };
}
