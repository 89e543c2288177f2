import { isRigged } from "../../../shared/brief/animation-methods.ts";
import type { Design } from "../../../shared/design/design.ts";
import { keptUnder } from "../../../shared/design/lookup.ts";
import { anchorOf, emptyHandedIn, formatOf, isDirectional } from "../../../shared/design/node-facts.ts";
import type { Animation } from "../../../shared/design/records/animation.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { FACINGS, type Facing } from "../../../shared/design/records/primitives.ts";
import { canonicalHash, frozenHash } from "../../../shared/entities/canonical.ts";
import { fitOf, fitShare, sceneLit } from "../../../shared/look/look-in-use.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import { isPixelObject } from "../../../shared/planning/stages.ts";
import { assetHeight, displayHeight } from "../../../shared/scale/sizes.ts";
import type { LabStats } from "../../imaging/light/look.ts";

/** Raise it when an object's files come out otherwise from the same design: those of every game are made anew then. */
const RECIPE = 1;

/** The colours that a game's art is moved towards, and how far. */
export type Look = { target: LabStats | null; fit: number };

/** All that an object's files follow from, beside its pictures. */
export type ArtOrder = Pick<BoardNode, "key" | "kind" | "rig" | "held" | "grip"> & {
  /** The game's folder. */
  game: string;
  image: Pick<ImageRef, "id" | "sprite" | "views">;
  animations: readonly Animation[];
  atlas: { id: string; tile: number } | null;
  format: ReturnType<typeof formatOf>;
  anchor: ReturnType<typeof anchorOf>;
  /** Its height in the game, and how many pixels its pictures have for a game pixel. */
  height: number;
  texels: number;
  /** The sides that it is drawn from. */
  facings: readonly Facing[];
  isPixelArt: boolean;
  isPixelGame: boolean;
  isLit: boolean;
  /** It moves by its rig. */
  isRigged: boolean;
  /** The game puts things into its hand. */
  isEmptyHanded: boolean;
  /** How far its colours move towards the game's look. */
  share: number;
};

export function artOrder(game: string, design: Design, node: BoardNode & { image: ImageRef }): ArtOrder {
  const { style } = design;
  const { key, kind, rig, held, grip, image, animations, terrain } = node;
  const format = formatOf(node);
  const height = displayHeight(style, node);
  return {
    ...{ game, key, kind, rig, held, grip, animations, format, height },
    image: { id: image.id, sprite: image.sprite, views: image.views },
    atlas: format === "tile" && terrain?.sheet ? { id: terrain.sheet.id, tile: terrain.sheet.tile } : null,
    anchor: anchorOf(node),
    texels: assetHeight(style, node) / height,
    facings: isDirectional(style, node) && image.views ? FACINGS : ["down"],
    isPixelArt: isPixelObject(design, node),
    isPixelGame: isPixelArt(style),
    isLit: format === "sprite" && sceneLit(node),
    isRigged: isRigged(design, node),
    isEmptyHanded: emptyHandedIn(design, node),
    share: format === "background" ? 0 : fitOf(style) * fitShare(node),
  };
}

/** The same for orders that give the same files. `look` tells the game's look from another. */
export function orderHash({ game: _, rig, animations, ...order }: ArtOrder, look: string): string {
  const moves = [rig && frozenHash(rig), ...animations.map((animation) => hashOfMoves(animation).hash)];
  return canonicalHash({ ...order, moves, look: order.share > 0 ? look : "", recipe: RECIPE });
}

/** Descriptions and earlier frames are no part of the game. */
const hashOfMoves = keptUnder(({ description: _, versions: _earlier, ...animation }: Animation) => ({
  hash: canonicalHash(animation),
}));
