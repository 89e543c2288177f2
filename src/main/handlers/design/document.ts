/** What the game is: its title, its concept document, its look and its mechanics. */
import type { MechanicNumber } from "../../../shared/design/design.ts";
import { tuningKeys } from "../../../shared/design/keys.ts";
import { SCALE_OWNED_KEYS } from "../../../shared/design/records/scale-contract.ts";
import { uiThemeText } from "../../../shared/design/records/ui-theme.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import type { ToolInput } from "../../../shared/tools/catalog.ts";
import { byName, toolError } from "../../../shared/tools/tool.ts";
import { applied } from "../call/edit-game.ts";
import { ownerOf } from "../call/find-object.ts";
import type { ToolHandlers } from "../handler.ts";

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

  write_concept_section: ({ title, body, after }, { game }) =>
    applied(game, { type: "section.upsert", title, body, after }, `Wrote the "${title}" section.`),

  remove_concept_section({ title }, { game }) {
    const section = byName(game.design.concept, title);
    if (!section) return toolError(`no section titled "${title}"`);
    return applied(game, { type: "section.remove", id: section.id }, `Removed the "${section.title}" section.`);
  },

  set_style({ notes, line, shading, proportions, ui, ...fields }, { game }) {
    const rules = [line, shading, proportions].some((rule) => rule !== undefined);
    const edit: Edit = {
      type: "style.set",
      ...fields,
      direction: notes,
      ...(rules && { bible: { line, shading, proportions } }),
      ...(ui && { ui: uiPatch(ui) }),
    };
    return applied(game, edit, ({ style }) => {
      const look = uiThemeText(style.ui) || "the plain default (the engine's font, flat panels)";
      return ui ? `Style updated. UI look: ${look}.` : "Style updated.";
    });
  },

  write_mechanic({ name, description, numbers, object }, { game }) {
    const told = numbers && mechanicNumbers(numbers);
    if (typeof told === "string") return toolError(told);
    let owner: ReturnType<typeof ownerOf> = null;
    try {
      owner = object === undefined ? null : ownerOf(game.design, object);
    } catch (error) {
      return toolError(`object: ${(error as Error).message}`);
    }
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

/** The numbers as a mechanic holds them, or why they can't be written. */
function mechanicNumbers(rows: NonNullable<ToolInput<"write_mechanic">["numbers"]>): MechanicNumber[] | string {
  const numbers: MechanicNumber[] = [];
  for (const { key, number, text, flag, unit = "", note = "" } of rows) {
    const [value, another] = [number, text, flag].filter((given) => given !== undefined);
    if (value === undefined || another !== undefined)
      return `numbers: "${key}" needs exactly one of number, text or flag.`;
    if (SCALE_OWNED_KEYS.includes(key)) {
      return `numbers: "${key}" belongs to the scale contract; set it with set_scale.`;
    }
    numbers.push({ key, value, unit, note });
  }
  return numbers;
}
