/*
 * Builds small games for tests and plays out what jobs would do to them. `thing` and `person` give
 * loose fields, which `gameOf` (directly or through `board`) parses and settles into a full
 * design; `object` then finds a node in it by name. `drawn` turns a job into the edits it would
 * leave behind, and `applied` puts such edits into a new design, so a test should go on with the
 * returned one. `randomGame` makes whole designs from a `pick` function. Ids, sizes and times are
 * fixed or come from `pick`, which keeps results repeatable.
 */
import type { z } from "zod";
import { Design } from "../../design/design.ts";
import { settleDesign } from "../../design/frozen.ts";
import type { SpriteSheetRef } from "../../design/records/animation.ts";
import type { ImageRef } from "../../design/records/image.ts";
import type { BoardNode } from "../../design/records/node.ts";
import { applyEdit } from "../../edits/apply.ts";
import type { Edit } from "../../edits/edit.ts";
import type { Pick } from "../../testing/random.ts";
import { conceptInputs } from "../concepts.ts";
import { type EstimateJob, facingsOf, missingFacings } from "../estimate.ts";

type Fields = { [field: string]: unknown };

/** An object by its name: "Red fox" has the id n_red_fox and the key red_fox. */
export function thing(name: string, kind = "character", fields: Fields = {}): Fields {
  // Each run of other characters becomes one underscore, also at the end: "Red car (side view)"
  // gives red_car_side_view_. Names that differ only in case or punctuation get the same id.
  // `fields` is spread last and can replace any of these values.
  const key = name.toLowerCase().replace(/[^a-z0-9]+/g, "_");
  return { id: `n_${key}`, key, name, kind, ...fields };
}

/** A Story character by its name. */
export function person(name: string, fields: Fields = {}): Fields {
  // The same key rule as in `thing`, with another id prefix, so a person and an object of one name
  // share a key but not an id.
  const key = name.toLowerCase().replace(/[^a-z0-9]+/g, "_");
  return { id: `ch_${key}`, key, name, ...fields };
}

export function gameOf(fields: Fields): Design {
  // Parsing checks the loose fields and throws on a wrong one, so a mistake in a test's data shows
  // up here and not later.
  return settleDesign(Design.parse({ version: 3, ...fields }));
}

export function board(...objects: Fields[]): Design {
  return gameOf({ style: { camera: "side" }, board: objects });
}

export function object(design: Design, name: string): BoardNode {
  // The exact name is needed, and the first match wins when two objects share it.
  const found = design.board.find((node) => node.name === name);
  if (!found) throw new Error(`no object ${name}`);
  return found;
}

/** A picture that was cut out, and can be cut into parts and frames. */
export function cutPicture(id: string, fields: Partial<ImageRef> = {}): z.input<typeof ImageRef> {
  // The same 32 by 48 as the frames in `frames`, so pictures and sheets made here agree in size.
  const sprite = { width: 32, height: 48 };
  return { id, source: "generated", createdAt: "2026-03-01T10:00:00Z", sprite, ...fields };
}

export function frames(
  id: string,
  base?: string,
  fields: Partial<SpriteSheetRef> = {},
): z.input<typeof SpriteSheetRef> {
  return { id, frames: 6, frameWidth: 32, frameHeight: 48, createdAt: "2026-03-01T10:00:00Z", base, ...fields };
}

export function applied(design: Design, edits: Edit[]): Design {
  // One batch for all edits. A refused edit throws with the edits in the message, so a test can't
  // carry on with an unchanged design.
  const result = applyEdit(design, { type: "batch", edits });
  if (!result.ok) throw new Error(`${result.error}: ${JSON.stringify(edits)}`);
  return result.design;
}

/** What a paid job leaves behind when it goes well. */
export function drawn(design: Design, node: BoardNode, job: EstimateJob): Edit[] {
  if (job.kind === "concepts") {
    const size = { width: 32, height: 48 };
    // The inputs are taken from the design and node passed in, so pass the current ones: a node
    // from before an edit would record the old inputs. Both `side` and `up` are filled in, whether
    // or not the object needs them.
    const image = cutPicture("img_new", { inputs: conceptInputs(design, node), views: { side: size, up: size } });
    return [{ type: "node.update", id: node.id, patch: { image } }];
  }
  if (job.kind !== "frames") throw new Error(`nobody asked for ${job.kind} yet`);
  // Gives one edit for each chosen animation and facing: 2 animations with 3 facings make 6 edits.
  // With `missingOnly`, facings that already have frames are left out, and an animation with none
  // missing adds nothing.
  return node.animations.flatMap((animation) => {
    if (!job.animations.includes(animation.id)) return [];
    const facings = job.missingOnly ? missingFacings(design, node, animation) : facingsOf(design, node);
    const edit = { type: "animation.sheet", nodeId: node.id, id: animation.id } as const;
    // The frames take the node's present picture as their `base`, so after a new concept the node
    // must be looked up again before its frames are drawn.
    return facings.map((facing) => ({ ...edit, facing, sheet: frames(`new_${facing}`, node.image?.id) }));
  });
}

const NAMES = ["Mira", "Bo", "Wolf", "Red car", "Lamp"];
const STATES = ["Idle", "walk", "run", "fall", "death", "dig"];

/** A small game in which names, links and pictures meet in every way that a real one's can. */
export function randomGame(pick: Pick): Design {
  // Relies on `pick(n)` giving a whole number from 0 up to but not including n; anything else
  // would index past the list, which the cast hides.
  const one = <T>(list: readonly T[]): T => list[pick(list.length)] as T;
  // `most` is included: `some(4, …)` makes 0 to 4 entries, so empty lists occur too.
  const some = <T>(most: number, make: (index: number) => T) =>
    Array.from({ length: pick(most + 1) }, (_, i) => make(i));
  const maybe = <T>(make: () => T): T | undefined => (pick(2) ? make() : undefined);
  // n_gone belongs to no object, and n_3 is missing too when fewer than 4 objects are made. Links
  // drawn from here can therefore lead nowhere.
  const ids = ["n_0", "n_1", "n_2", "n_3", "n_gone"];
  // Characters and lore both count their keys from c_0, so a key alone is ambiguous and the `kind`
  // beside it has to decide. c_gone matches neither.
  const keys = ["c_0", "c_1", "c_2", "c_gone"];
  // The empty entry stands twice, so half of the names stay bare. The others add a view to a name
  // such as "Wolf", giving names that are alike but not equal.
  const views = ["", "", " (side view)", " - front"];
  const objects = some(4, (i) => {
    // A repeated entry is drawn more often: characters come up 2 times in 7.
    const kind = one(["character", "character", "creature", "vehicle", "item", "tile", "environment"]);
    const image = maybe(() =>
      cutPicture(`img_${pick(3)}`, { inputs: maybe(() => ({ v: 2, brief: "0", style: "0" })) }),
    );
    // A function and not a value, so that each call draws anew. The base may be undefined, or a
    // picture id that isn't the object's own.
    const sheet = () => maybe(() => frames(`sheet_${pick(5)}`, one([undefined, "img_0", "img_1"]), { video: true }));
    return {
      id: `n_${i}`,
      key: `o_${i}`,
      name: one(NAMES) + one(views),
      kind,
      image,
      held: maybe(() => "swing"),
      from: maybe(() => ({ kind: one(["character", "lore"]), key: one(keys) })),
      animations: [...new Set(some(3, () => one(STATES)))].map((name, at) => {
        // Three separate calls, so an animation can have any mix of facings, or none. The ids
        // restart at a_0 for each object and are unique within that object alone; repeated names
        // were already dropped by the Set.
        return { id: `a_${at}`, name, sheet: sheet(), side: sheet(), up: sheet() };
      }),
    };
  });
  // Several characters may name the same object or have the player role, and the style may name a
  // player object that doesn't exist. Code tested with this has to cope with all of that.
  return gameOf({
    style: {
      preset: one(["painted", "pixel-hd"]),
      camera: one([undefined, "side", "top-down", "front"]),
      scale: { player: { object: maybe(() => one(ids)) } },
    },
    board: objects,
    characters: some(3, (i) => ({
      id: `ch_${i}`,
      key: `c_${i}`,
      name: one(NAMES),
      role: one(["npc", "npc", "player", "narrator"]),
      object: maybe(() => one(ids)),
      storyOnly: maybe(() => true),
    })),
    lore: some(2, (i) => ({
      id: `lo_${i}`,
      key: `c_${i}`,
      name: one(NAMES),
      kind: one(["creature", "item", "location"]),
    })),
  });
}
