/** What the game is: its title, its concept document, its look and its mechanics. */
import { goesOnFrom, mergeText } from "../../../shared/brief/merge-text.ts";
import { playerNode } from "../../../shared/design/cast.ts";
import type { Design, MechanicNumber } from "../../../shared/design/design.ts";
import { tuningKeys } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { SCALE_OWNED_KEYS } from "../../../shared/design/records/scale-contract.ts";
import { uiThemeText } from "../../../shared/design/records/ui-theme.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { followedReference, referenceLookAt } from "../../../shared/references/references.ts";
import type { ToolInput } from "../../../shared/tools/catalog.ts";
import { byName, toolError } from "../../../shared/tools/tool.ts";
import { applied } from "../call/edit-game.ts";
import { ownerOf } from "../call/find-object.ts";
import { noteSections, sectionsRead } from "../call/sections-read.ts";
import type { ToolHandlers } from "../handler.ts";

const KEPT_OTHERS =
  "Somebody had written in it since you read it: their lines are kept beside yours. get_design shows it as it is now.";
const CHANGED =
  "nothing was written: somebody has changed this section since you read it. Read it with get_design (its section overview has the whole document), then write what it is to say now.";

export const DESIGN_HANDLERS: Pick<
  ToolHandlers,
  | "rename_game"
  | "write_concept_section"
  | "remove_concept_section"
  | "set_style"
  | "write_mechanic"
  | "remove_mechanic"
> = {
  rename_game: ({ title }, { game }) => applied(game, { type: "rename", title }, `Named the game "${title}".`),

  /** What others have written in other lines since the AI read the section, it can't have meant to take away. */
  async write_concept_section({ title, body, after }, { game, caller }) {
    const bodyRead = await sectionsRead(game, caller);
    let text = body;
    const edit = ({ concept }: Design): Edit | Failure => {
      const section = byName(concept, title);
      const now = section?.body.trim() ?? "";
      const read = section && bodyRead(section.id)?.trim();
      if (read !== undefined && body.trim() !== now && !goesOnFrom(now, read)) return fail(CHANGED);
      text = read === undefined || read === now ? body : mergeText(read, body, now);
      return { type: "section.upsert", title, body: text, after };
    };
    const told = () =>
      [`Wrote the "${title}" section.`, ...(text.trim() === body.trim() ? [] : [KEPT_OTHERS])].join(" ");
    const output = await applied(game, edit, told);
    const written = byName(game.design.concept, title);
    if (output.ok && written) await noteSections(game, caller, [{ id: written.id, body }]);
    return output;
  },

  remove_concept_section({ title }, { game }) {
    const section = byName(game.design.concept, title);
    if (!section) return toolError(`no section titled "${title}"`);
    return applied(game, { type: "section.remove", id: section.id }, `Removed the "${section.title}" section.`);
  },

  async set_style({ notes, line, shading, proportions, ui, reference, ...fields }, { game }) {
    const rules = [line, shading, proportions].some((rule) => rule !== undefined);
    const ends = reference !== undefined;
    const edit = ({ style }: Design): Edit => ({
      type: "style.set",
      ...fields,
      direction: notes ?? (ends ? ownNotes(style) : undefined),
      ...(ends && { reference: null }),
      ...(rules && { bible: { line, shading, proportions } }),
      ...(ui && { ui: uiPatch(ui) }),
    });
    const output = await applied(game, edit, ({ style }) => {
      const look = uiThemeText(style.ui) || "the plain default (the engine's font, flat panels)";
      return ui ? `Style updated. UI look: ${look}.` : "Style updated.";
    });
    const followed = notes === undefined ? undefined : followedReference(game.design.style);
    if (!followed || !output.ok) return output;
    const warning = `The game still follows ${followed.name}, whose look goes into every picture beside these notes. To end that, set_style with reference "".`;
    return { ...output, warnings: [...(output.warnings ?? []), warning] };
  },

  async write_mechanic({ name, description, numbers, object }, { game }) {
    const { design } = game;
    let owner: ReturnType<typeof ownerOf> = null;
    try {
      owner = object === undefined ? null : ownerOf(design, object);
    } catch (error) {
      return toolError(`object: ${(error as Error).message}`);
    }
    const stored = object === undefined ? byName(design.mechanics, name)?.object : undefined;
    const whose = owner ?? byId(design.board).get(stored ?? "");
    const told = numbers && mechanicNumbers(numbers, whose === playerNode(design) ? undefined : whose);
    if (typeof told === "string") return toolError(told);
    const tie = object === undefined ? {} : { object: owner?.id ?? null };
    const holds = owner ? ` It holds ${owner.name}'s own numbers.` : "";
    const edit: Edit = { type: "mechanic.upsert", name, description, numbers: told, ...tie };
    return applied(game, edit, ({ mechanics }) => {
      const key = tuningKeys(mechanics).get(byName(mechanics, name)?.id ?? "");
      return `Wrote the "${name}" mechanic.${holds} Its tuning key is ${key}.`;
    });
  },

  remove_mechanic({ name }, { game }) {
    const mechanic = byName(game.design.mechanics, name);
    if (!mechanic) return toolError(`no mechanic named "${name}"`);
    return applied(game, { type: "mechanic.remove", id: mechanic.id }, `Removed the "${mechanic.name}" mechanic.`);
  },
};

/** The changes of the UI look: what is cleared and not given is taken away. */
function uiPatch({ clear = [], ...given }: NonNullable<ToolInput<"set_style">["ui"]>): object {
  const cleared = Object.fromEntries(clear.map((field) => [field, null]));
  return { ...cleared, ...given, ...(given.frame && { frame: given.frame.toLowerCase() }) };
}

/** The notes on the look without what a reference has added to them. */
function ownNotes(style: Design["style"]): string | undefined {
  const followed = followedReference(style);
  const at = followed ? referenceLookAt(style.direction, followed) : -1;
  return at < 0 ? undefined : style.direction.slice(0, at).trimEnd();
}

/** The numbers as a mechanic holds them, or why they can't be written. `other` is whose they are when it isn't the player. */
function mechanicNumbers(
  rows: NonNullable<ToolInput<"write_mechanic">["numbers"]>,
  other?: BoardNode,
): MechanicNumber[] | string {
  const numbers: MechanicNumber[] = [];
  for (const { key, number, text, flag, unit = "", note = "" } of rows) {
    const [value, another] = [number, text, flag].filter((given) => given !== undefined);
    if (value === undefined || another !== undefined)
      return `numbers: "${key}" needs exactly one of number, text or flag.`;
    if (SCALE_OWNED_KEYS.includes(key)) {
      if (other) return `numbers: "${key}" is the player's own; give ${other.name} a key of its own, such as "speed".`;
      return /^(gravity|jump_velocity)$/.test(key)
        ? `numbers: "${key}" follows from the jump; set jumpHeight and timeToApex with set_scale.`
        : `numbers: "${key}" belongs to the scale contract; set it with set_scale.`;
    }
    numbers.push({ key, value, unit, note });
  }
  return numbers;
}
