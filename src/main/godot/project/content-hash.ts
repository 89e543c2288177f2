import type { Design, Mechanic } from "../../../shared/design/design.ts";
import { keptUnder } from "../../../shared/design/lookup.ts";
import type { Animation } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { canonicalHash, canonicalJson, frozenHash, hashText } from "../../../shared/entities/canonical.ts";
import { fitOf, lookFrame } from "../../../shared/look/look-in-use.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import { isRecord } from "../../../shared/record.ts";

/**
 * Changes with everything in a design that reaches the game, and with nothing else: not with an object's words, its earlier
 * pictures, or what its art was drawn from. Asked after every edit, so each part of the design is hashed once.
 */
export function contentHash(design: Design): string {
  return hashOfDesign(design).hash;
}

const hashOfDesign = keptUnder((design: Design) => {
  const { title, characters, sounds, mechanics, board, style } = design;
  const { preset, camera, palette, scale, ui } = style;
  const fit = fitOf(style); // every picture is drawn nearer to the look's frame by it
  return {
    hash: canonicalHash({
      title, // the game's window has it
      characters: characters.map(frozenHash),
      sounds: sounds.map(frozenHash),
      mechanics: mechanics.map((mechanic) => hashOfMechanic(mechanic).hash),
      board: board.map((node) => hashOfObject(node).hash),
      style: { preset, camera, palette, scale, ui, fit, frame: fit > 0 ? lookFrame(style)?.id : undefined },
    }),
  };
});

/** The canonical hash of a whole design. Most of its entries stay from one change to the next, and so does their text. */
export const designHash = keptUnder((design: Design): string => {
  const fields = Object.entries(design).flatMap(([name, value]) => {
    const text = Array.isArray(value) ? `[${value.map((entry) => textOf(entry)).join(",")}]` : canonicalJson(value);
    return value === undefined ? [] : [`${JSON.stringify(name)}:${text}`];
  });
  return hashText(`{${fields.sort().join(",")}}`);
});

const textOf = (entry: unknown) => (isRecord(entry) ? textOfRecord(entry).text : canonicalJson(entry));
const textOfRecord = keptUnder((entry: object) => ({ text: canonicalJson(entry) }));

const hashOfMechanic = keptUnder(({ name, numbers }: Mechanic) => ({
  hash: canonicalHash({ name, numbers: numbers.map(({ key, value }) => ({ key, value })) }),
}));

const hashOfObject = keptUnder((node: BoardNode) => ({
  hash: canonicalHash({
    ...node,
    description: undefined,
    imagePrompt: undefined,
    versions: undefined,
    style: node.style?.preset && isPixelArt(node.style), // pixel art keeps the light that is painted into it
    image: node.image && { ...node.image, inputs: undefined },
    rig: node.rig && { ...node.rig, sheet: node.rig.sheet && { ...node.rig.sheet, from: undefined } },
    animations: node.animations.map(withoutBases),
  }),
}));

function withoutBases(animation: Animation): object {
  const views = (["sheet", "side", "up"] as const).flatMap((view) => {
    const frames = animation[view];
    return frames ? [[view, { ...frames, base: undefined }]] : [];
  });
  return { ...animation, ...Object.fromEntries(views) };
}
