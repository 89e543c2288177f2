import type { Design } from "../../shared/design/design.ts";
import { type ImageRef, kept } from "../../shared/design/records/image.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Style } from "../../shared/design/records/style.ts";
import { patched } from "../../shared/design/write.ts";
import { keepSize } from "../../shared/edits/scale.ts";
import { type Collection, collectionOf } from "../../shared/entities/collections.ts";
import { type Fields, isRecord, recordOf } from "../../shared/record.ts";
import { entityHash } from "./diff.ts";
import { type Recuts, uncut } from "./recuts.ts";

/*
 * Some changes have two sides: a new style carries the objects' sizes along, and one picture is both an object's concept
 * sheet and its Story entry's concept art. This is what an undo of one side does for the sake of the other, which stays.
 */

/** Where the kinds that share pictures keep theirs. */
const PICTURES: Readonly<Record<string, { shown: string; earlier: string } | undefined>> = {
  node: { shown: "sheet", earlier: "sheetVersions" },
  character: { shown: "concept", earlier: "concepts" },
  lore: { shown: "concept", earlier: "concepts" },
};

function picturesOf(kind: string, entity: unknown): { shown?: ImageRef; earlier: ImageRef[] } {
  const fields = PICTURES[kind];
  if (!fields) return { earlier: [] };
  const { [fields.shown]: shown, [fields.earlier]: earlier = [] } = recordOf(entity);
  return { shown: shown as ImageRef | undefined, earlier: earlier as ImageRef[] };
}

/**
 * An entity without a picture gets this one among its earlier ones, as when the user takes it off. Else opening the game
 * would take it for one that never had the other side's picture, and give it that.
 */
function setApart(kind: string, entity: Fields, picture: ImageRef | undefined): Fields {
  const fields = PICTURES[kind];
  const { shown, earlier } = picturesOf(kind, entity);
  return fields && picture && !shown ? { ...entity, [fields.earlier]: kept(picture, earlier) } : entity;
}

/** An object's value that stood in one style, as large in another. */
function sized(kind: string, entity: Fields, from: unknown, to: Style): Fields {
  if (kind !== "node" || !from) return entity;
  return keepSize(entity as BoardNode, { style: from as Style }, { style: to }) as Fields;
}

type Side = {
  live: Design;
  /** The entity as a step left it, and as the step found it. For a redo it is the other way round. */
  left: unknown;
  found: unknown;
  /** The style that `left` stood in, when the step changed it. */
  style: unknown;
  recuts: Recuts;
};

/** Whether an entity is what a step left, but for its cut art and what the undo of one side has made of it since. */
export function isLeftOneSided(collection: Collection, now: unknown, side: Side): boolean {
  const { live, left, found, style, recuts } = side;
  if (!isRecord(now) || !isRecord(left)) return false;
  const { kind } = collection;
  const { cells = null, size = null } = recordOf(found);
  const sizes = kind === "node" && style ? [patched(left, { cells, size }), sized(kind, left, style, live.style)] : [];
  const hashOf = (value: unknown) => uncut(recuts, entityHash(collection, value));
  const hash = hashOf(now);
  return [left, ...sizes].some(
    (value) => hashOf(value) === hash || hashOf(setApart(kind, value, picturesOf(kind, now).earlier[0])) === hash,
  );
}

/**
 * The value that an entity goes back to, in a design where some of the step's changes stay. `style` is the one that the
 * value stood in, when the step changed it and that stays.
 */
export function besideStaying(
  value: unknown,
  { kind, id }: { kind: string; id: string },
  { live, staying, style }: { live: Design; staying: readonly { kind: string; id: string }[]; style: unknown },
): unknown {
  const now = collectionOf(kind)?.get(live, id);
  if (!isRecord(value) || !isRecord(now)) return value;
  const { shown, earlier } = picturesOf(kind, now);
  const isShared = staying.some((other) => {
    const picture = picturesOf(other.kind, collectionOf(other.kind)?.get(live, other.id)).shown;
    return picture !== undefined && picture.id === (shown ?? earlier[0])?.id;
  });
  return setApart(kind, sized(kind, value, style, live.style), isShared ? (shown ?? earlier[0]) : undefined);
}
