/**
 * The objects that a game is built from, sorted into categories: what an AI is told to look for, the form in which it
 * answers, and the new objects that come of the answer.
 */
import { z } from "zod";
import { norm } from "../../shared/brief/story-links.ts";
import { cutText } from "../../shared/cut-text.ts";
import { playerNode } from "../../shared/design/cast.ts";
import type { Design } from "../../shared/design/design.ts";
import { formatOf, isFloorTile, isMarking, isTile } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { BackdropDepth } from "../../shared/design/records/traits.ts";
import { clamp, round1 } from "../../shared/numbers.ts";
import { scaleOf } from "../../shared/scale/resolve.ts";
import { formatCells, gameResolution, playerCells, tileSize } from "../../shared/scale/sizes.ts";
import { loopsUnasked } from "../prompts/clips.ts";

/**
 * Bare fields rather than a schema, so that each entry shape can spread them in. planToNodes
 * relies on all entries having them: looks becomes the node's imagePrompt and purpose its
 * description.
 */
const PLAN_PIECE = {
  name: z.string().describe("Short, specific name, e.g. 'Snow floor', 'Pine tree', 'Dialogue box'."),
  looks: z.string().describe("What it looks like on its own, in one or two plain sentences: shape, material, colours."),
  purpose: z
    .string()
    .describe(
      "How it plays: what it is and does in the game, in one or two plain sentences (for a character or creature how it moves and fights, for an item what using it does).",
    ),
};
const solid = z.boolean().describe("Blocks walking.");
/**
 * Whole cells only: a side of 0, 1.5 or 9 makes the answer fail validation.
 */
const cells = z.int().min(1).max(8);
const PLAN_TILE = z.object({
  ...PLAN_PIECE,
  footprint: z.object({ w: cells, h: cells }).describe("The grid cells it covers."),
  solid,
});

/**
 * Advice for the model, not a check: what validation enforces is the range of 0.25 to 12 on
 * height.
 */
const CELLS_NORMS =
  "How tall it is on screen, in grid cells (one cell is one ground tile): the player is usually 2 to 3 in side view and 1.5 to 2 top-down; items 1 or less; props by what they are (a crate 1, a door 2 to 3, a tree 3 to 6); enemies relative to the player.";
/**
 * Any fraction in the range passes here, and sized() rounds it later.
 */
const PLAN_THING = z.object({ ...PLAN_PIECE, height: z.number().min(0.25).max(12).describe(CELLS_NORMS), solid });
const PLAN_ACTOR = PLAN_THING.extend({
  animations: z.array(z.string()).max(8).describe("The animations its mechanics need, e.g. idle, walk, attack, hurt."),
});
/**
 * UI is measured against the screen instead of the grid, so it has neither height in cells nor
 * solid; planToNodes turns the percentage into pixels.
 */
const PLAN_UI = z.object({
  ...PLAN_PIECE,
  screen: z
    .number()
    .min(2)
    .max(100)
    .describe(
      "How tall it is, in % of the screen height: a dialogue box about 25, a button 8, a health bar or icon 4 to 6.",
    ),
});
const PLAN_BACKDROP = z.object({
  ...PLAN_PIECE,
  depth: BackdropDepth.describe(
    "Its layer: sky, far, mid or near behind a side-view level; under beneath a top-down map; stage behind a front-view scene.",
  ),
});

/**
 * The wording of a category serves both planSchema, where it describes a list to the model, and
 * objectChecklist, where it becomes a line of text. A change to it alters both prompts.
 */
type Category = {
  label: string;
  /** What its objects become on the board. */
  as: string;
  what: string;
  /** The fewest that a game needs in which one walks through a world, and that every game needs. */
  least?: number;
  /**
   * Takes precedence over least and holds for front-view games too.
   */
  always?: number;
  entry: z.ZodType;
};

/**
 * The order of the keys is the order of the schema's lists and of the checklist. "as const
 * satisfies" checks each category yet keeps the exact type of its entry, from which ObjectPlan is
 * derived. The minimum counts are only words in a prompt: an empty list still validates.
 */
const CATEGORIES = {
  floors: {
    label: "Floors",
    as: "tile, tiling floor",
    what: "Ground textures that fill and repeat: the main floor of every area, variants, paths. Each usually covers 2x2 cells, so its repeat shows less.",
    least: 3,
    entry: PLAN_TILE,
  },
  walls: {
    label: "Walls",
    as: "tile, tiling piece, usually solid",
    what: "Walls and edges. Top-down: for each area a back wall section seen face-on (1 wide, 2 or 3 tall) and a wall top seen from above (1x1); cliffs, fences, hedges. Side view: ground blocks, platforms.",
    least: 2,
    entry: PLAN_TILE,
  },
  exits: {
    label: "Exits",
    as: "tile, tiling piece",
    what: "Doorways, stairs, gates, bridges, ladders.",
    least: 1,
    entry: PLAN_TILE,
  },
  props: {
    label: "Props",
    as: "prop",
    what: "Things standing in the world that dress each area and shape movement: trees, rocks, furniture, pillars, crates, lamps, plants.",
    least: 8,
    entry: PLAN_THING,
  },
  interactables: {
    label: "Interactables",
    as: "prop",
    what: "Things the player uses, from the mechanics: signs, save points, switches, chests, puzzle pieces.",
    least: 2,
    entry: PLAN_THING,
  },
  characters: {
    label: "Characters",
    as: "character, with animations",
    what: "The player and the other people.",
    entry: PLAN_ACTOR,
  },
  creatures: {
    label: "Creatures",
    as: "creature, with animations",
    what: "Enemies and animals.",
    entry: PLAN_ACTOR,
  },
  items: {
    label: "Items",
    as: "item",
    what: "Pickups, and things carried or used, from the mechanics.",
    entry: PLAN_THING,
  },
  ui: {
    label: "UI",
    as: "ui",
    what: "Every on-screen element the mechanics need: dialogue box, menus, buttons, bars, icons, portraits.",
    always: 2,
    entry: PLAN_UI,
  },
  effects: {
    label: "Effects",
    as: "effect",
    what: "Projectiles, bullets, hits, sparkles and particles the mechanics need.",
    entry: PLAN_THING,
  },
  backdrops: {
    label: "Backdrops",
    as: "environment, format background, with a backdrop depth",
    what: "Background layers with no ground, platforms or props in them (the level draws its own ground). Side view: for each area a sky, a far and a mid layer. Top-down: a layer seen from above under the map (depth under), when the map has edges. Front view: one stage painting per scene.",
    entry: PLAN_BACKDROP,
  },
} as const satisfies Record<string, Category>;

type CategoryKey = keyof typeof CATEGORIES;
/**
 * Follows CATEGORIES by itself: floors get entries with a footprint, ui entries with screen.
 * planToNodes doesn't follow: a new category needs a loop of its own there, or its entries are
 * dropped without a type error.
 */
export type ObjectPlan = { [Key in CategoryKey]: z.infer<(typeof CATEGORIES)[Key]["entry"]>[] };

const KEYS = Object.keys(CATEGORIES) as CategoryKey[];

/** Whether one walks through the game's world, and so needs ground under every area of it. */
export function isSpatial({ style }: Pick<Design, "style">): boolean {
  // A camera that isn't set counts as spatial, so such a game is asked for floors and walls as
  // well.
  return style.camera !== "front";
}

function describeCategory({ what, always, least }: Category, spatial: boolean): string {
  // For example, ui asks for at least 2 in any game, while exits asks for at least 1 in a spatial
  // game and gives no number in a front-view one.
  const count = always ?? (spatial ? least : undefined);
  return count ? `${what} At least ${count}.` : what;
}

/**
 * Every list is required but may be empty: a plan without floors fails, one with floors as []
 * passes.
 */
export function planSchema(spatial: boolean): z.ZodType<ObjectPlan> {
  const lists = KEYS.map((key) => {
    // Widened to Category, because the literal types of some entries have no least or always to
    // read.
    const category: Category = CATEGORIES[key];
    return [key, z.array(category.entry).describe(describeCategory(category, spatial))];
  });
  // Object.fromEntries forgets which key has which schema, so the compiler can't check this cast.
  // It holds because both the lists and ObjectPlan come from CATEGORIES.
  return z.object(Object.fromEntries(lists)) as unknown as z.ZodType<ObjectPlan>;
}

/**
 * Kinds left out here, such as environment, have no category unless an earlier test in categoryOf
 * catches them.
 */
const OF_KIND: Readonly<Partial<Record<BoardNode["kind"], CategoryKey>>> = {
  prop: "props",
  character: "characters",
  creature: "creatures",
  item: "items",
  ui: "ui",
  effect: "effects",
};

/** Props that the player uses count as props: nothing on the board tells them apart. */
function categoryOf(object: BoardNode): CategoryKey | undefined {
  // The first match wins, so markings have to be sorted out before the tile test.
  if (isMarking(object)) return "props";
  // Solidity alone parts walls from exits, as both are tiles that aren't floors: a gate that
  // blocks walking is listed under walls.
  if (isTile(object)) return isFloorTile(object) ? "floors" : object.solid ? "walls" : "exits";
  return formatOf(object) === "background" ? "backdrops" : OF_KIND[object.kind];
}

/** What an AI goes through to add the objects that a game lacks. */
export function objectChecklist(design: Design): string {
  const { view } = scaleOf(design);
  // Without a key this finds the objects for which categoryOf has no answer; they are listed at
  // the end, so that the AI doesn't add them again.
  const names = (key?: CategoryKey) =>
    design.board
      .filter((object) => categoryOf(object) === key)
      .map(({ name }) => name)
      .join(", ");
  const others = names(undefined);
  return [
    `Break "${design.title}" down into every piece it's built from, like lego: go through the concept and the mechanics category by category and add what's missing with add_objects.`,
    `Tiles need a footprint in cells and tiling (floor or piece, or marking for paint on the floor: bay lines, arrows, crossings). Everything else gets cells: its on-screen height in grid cells (one grid cell is ${tileSize(design.style)} px and the screen shows ${round1(view.cols)} × ${round1(view.rows)} cells; the player is ${formatCells(playerCells(design))} cells tall, which set_scale changes; items 1 or less, enemies relative to the player). UI is sized in screen px (size), not cells. Backgrounds get a backdrop depth. Break things down as far as they can be reused: one wall section, not a wall; a tree, not a forest; a door, not a room. Plain names, no duplicates. Give each its Looks like (imagePrompt) and How it plays (description: what it is and does in the game).`,
    "",
    ...KEYS.flatMap((key) => {
      const category: Category = CATEGORIES[key];
      // categoryOf never returns interactables, so looking them up would report "nothing yet" even
      // in a game full of chests and signs.
      const there = key === "interactables" ? "(listed with the props)" : names(key) || "nothing yet";
      return [
        `- **${category.label}** (${category.as}): ${describeCategory(category, isSpatial(design))}`,
        `  In the game: ${there}`,
      ];
    }),
    ...(others ? [`- Other objects in the game: ${others}`] : []),
  ].join("\n");
}

/** An object to be added, which gets its id and its key then. */
export type NewObject = Partial<Omit<BoardNode, "animations">> & {
  name: string;
  animations?: Pick<BoardNode["animations"][number], "name" | "loop">[];
};

/** The planned objects that the game doesn't have yet. */
export function planToNodes(plan: ObjectPlan, design: Design): NewObject[] {
  const screen = gameResolution(design.style).height;
  // Starts with the names on the board and grows with each object added, so a plan can't repeat
  // itself either: after "Sand" among the floors, "sand " among the walls is dropped. The loops
  // below thus decide which category keeps a shared name.
  const taken = new Set(design.board.map(({ name }) => norm(name)));
  const added: NewObject[] = [];
  const add = (entry: z.infer<z.ZodObject<typeof PLAN_PIECE>>, fields: Omit<NewObject, "name">): boolean => {
    // Trimmed again after the cut, which may leave a space at the end.
    const name = cutText(entry.name.trim(), 60).trim();
    // The caller is told whether the entry was added, which the choice of the player below depends
    // on.
    if (!name || taken.has(norm(name))) return false;
    taken.add(norm(name));
    added.push({ name, description: entry.purpose.trim(), imagePrompt: entry.looks.trim(), ...fields });
    return true;
  };

  for (const entry of plan.floors) add(entry, { kind: "tile", tiling: "floor", ...pick(entry) });
  for (const entry of [...plan.walls, ...plan.exits]) add(entry, { kind: "tile", tiling: "piece", ...pick(entry) });
  // Interactables become ordinary props here, and the board keeps no trace of the difference.
  for (const entry of [...plan.props, ...plan.interactables]) add(entry, { kind: "prop", ...sized(entry) });
  for (const entry of plan.items) add(entry, { kind: "item", ...sized(entry) });

  // In a game without a player, the first character added takes that part and gets no cells of its
  // own. With Mira and Olin both planned at 3.33, Mira has no height and Olin gets 3.35. If there
  // is a player already, each new character keeps its planned height.
  let lacksPlayer = !playerNode(design);
  for (const entry of plan.characters) {
    const { cells: height, ...fields } = sized(entry);
    const isAdded = add(entry, {
      kind: "character",
      ...fields,
      ...(!lacksPlayer && { cells: height }), // the player is as tall as the game's scale says
      animations: entry.animations.map(plannedAnimation),
    });
    // A character skipped for a blank or known name doesn't use up the player's part; the next one
    // gets it.
    if (isAdded) lacksPlayer = false;
  }
  for (const entry of plan.creatures) {
    add(entry, { kind: "creature", ...sized(entry), animations: entry.animations.map(plannedAnimation) });
  }
  for (const entry of plan.ui) {
    // On a screen 720 px high, a dialogue box of 25% becomes 180 px.
    add(entry, { kind: "ui", size: clamp(Math.round((entry.screen / 100) * screen), 4, 2048) });
  }
  // Only the height is taken over: the plan's solid is left out for effects.
  for (const entry of plan.effects) add(entry, { kind: "effect", cells: sized(entry).cells });
  for (const entry of plan.backdrops) {
    add(entry, { kind: "environment", format: "background", backdrop: { depth: entry.depth } });
  }
  return added;
}

/**
 * Passes on these two fields alone, since the whole entry would bring looks, purpose and an
 * untrimmed name into the node.
 */
function pick({ footprint, solid }: z.infer<typeof PLAN_TILE>) {
  return { footprint, solid };
}

/** Heights come in steps of a twentieth of a cell. */
function sized({ height, solid }: z.infer<typeof PLAN_THING>) {
  // 3.33 × 20 is 66.6, rounded to 67, which gives 3.35; 0.26 comes down to 0.25.
  return { cells: clamp(Math.round(height * 20) / 20, 0.25, 24), solid };
}

/**
 * The plan carries bare names, so whether a clip loops is decided from the name: walk does, attack
 * doesn't.
 */
function plannedAnimation(name: string) {
  return { name, loop: loopsUnasked({ name }) };
}
