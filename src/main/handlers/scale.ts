/** How large things are and how the player moves, and the models that the art is made with. */
import { byId } from "../../shared/design/lookup.ts";
import { isPixelArt } from "../../shared/look/styles.ts";
import { artModelId, artModelKey, artModelName, type ModelRole } from "../../shared/paid-models.ts";
import { aboutPrice, DEFAULT_IMAGE_CENTS, IMAGE_CENTS, videoCents } from "../../shared/planning/prices.ts";
import { scaleReport, scaleWarnings } from "../../shared/scale/report.ts";
import { byName, toolError, toolOk } from "../../shared/tools/tool.ts";
import { tellSettings } from "../bridge/settings.ts";
import { lineupLayout, pieceArt } from "../imaging/lineup/lineup-plan.ts";
import { applied } from "./call/edit-game.ts";
import type { ToolHandlers } from "./handler.ts";
import { writeRender } from "./object-pictures.ts";

export const ART_HANDLERS: Pick<ToolHandlers, "set_scale" | "view_scale" | "set_art_models"> = {
  async set_scale({ view, viewRows, player, abilities, ...movement }, { game }) {
    const { board } = game.design;
    const named = player?.object;
    // An id is tried before a name, so an object whose id matches wins over another that is merely
    // called so.
    const object = named === undefined ? undefined : (byId(board).get(named) ?? byName(board, named));
    if (named !== undefined && !object) {
      return toolError(`No object "${named}" to be the player. get_design lists every object with its id.`);
    }
    // The blanks come first and are overridden by what was given. No abilities at all stays
    // undefined, which is not the same as an empty list.
    const listed = abilities?.map((ability) => ({ name: "", unlock: "", ...ability }));
    // The player's object is stored by the id that was found, even if it was given by name.
    // Whatever arguments aren't picked out by name above count as movement.
    const patch = {
      view,
      viewRows,
      ...(player && { player: { ...player, object: object?.id } }),
      movement: { ...movement, abilities: listed },
    };
    const output = await applied(game, { type: "style.scale", patch }, (design) => {
      return `Scale set.\n\n${scaleReport(design, scaleWarnings(design))}`;
    });
    if (!output.ok) return output;
    // Read again from the game after the edit, so the warnings are about the new scale and join
    // those that the edit itself gave.
    const warnings = [...(output.warnings ?? []), ...scaleWarnings(game.design).map(({ text }) => text)];
    return { ...output, ...(warnings.length > 0 && { warnings }) };
  },

  async view_scale(_, { deps, game }) {
    const { design } = game;
    // The same art serves the layout and the drawing, so both speak of the same pieces.
    const art = await pieceArt(game.dir, design);
    const picture = await deps.pictures.run("renderLineup", lineupLayout(design, art), art);
    const path = await writeRender(game, "scale-lineup.png", picture);
    const shows =
      "The picture: every sprite at its game height on one ground line (player first), the screen's frame and a cell grid.";
    return {
      ...toolOk(`${scaleReport(design, scaleWarnings(design))}\n\n${shows}`),
      images: [{ path, label: "size lineup", pixel: isPixelArt(design.style), max: 1600 }],
    };
  },

  async set_art_models({ artist, painter, animator }, { deps }) {
    const { settings } = deps;
    // Read ahead of setModels: the comparison and the sentence about what was before need the old
    // choice.
    const before = settings.models;
    const picked = [artist, painter, animator].some(Boolean);
    if (!picked) return toolOk(modelsText(before), { models: keysOf(before) });
    // The order matters: artist sets image, painter sets painter and animator sets video. A role
    // that wasn't given stays empty.
    const [image, background, video] = [artist, painter, animator].map((model) => model && artModelId(model));
    await settings.setModels({ image, painter: background, video });
    await tellSettings(deps);
    const after = settings.models;
    const data = { before: keysOf(before), after: keysOf(after) };
    // Compared after the setting, so naming the models already in use is told as no change and not
    // as a switch.
    if (ART_ROLES.every((role) => before[role] === after[role])) {
      return toolOk(`Nothing changed. ${modelsText(after)}`, data);
    }
    const [drew, painted, filmed] = ART_ROLES.map((role) => artModelName(before[role]));
    const was = `Before: ${drew}, ${painted} and ${filmed}. Art already made keeps its look until it's made again.`;
    return toolOk(`Switched. ${modelsText(after)} ${was}`, data);
  },
};

type ArtModels = Record<ModelRole, string>;

/**
 * The names of the old models are taken apart in this order above; moving a role here would put
 * the wrong model in that sentence.
 */
const ART_ROLES = ["image", "painter", "video"] as const;

/**
 * Turns the stored roles into the words that the tool's own arguments use.
 */
function keysOf({ image, painter, video }: ArtModels) {
  return { artist: artModelKey(image), painter: artModelKey(painter), animator: artModelKey(video) };
}

function modelsText({ image, painter, video }: ArtModels): string {
  return `Pictures are drawn by ${artModelLine(image)}; backgrounds are painted by ${artModelLine(painter)}; video animations are made by ${videoModelLine(video)}.`;
}

/** A model that draws, and what it takes for a picture. */
export function artModelLine(model: string): string {
  // A model without a price of its own is told at the default one.
  const { key } = IMAGE_CENTS[model] ?? DEFAULT_IMAGE_CENTS;
  return `${artModelName(model)} (${aboutPrice(key)} an image)`;
}

/**
 * The price is for one clip, and each animation takes one for each direction: 2 animations in 3
 * directions are 6 clips.
 */
export function videoModelLine(model: string): string {
  return `${artModelName(model)} (${aboutPrice(videoCents(model))} a clip, a clip an animation a direction)`;
}
