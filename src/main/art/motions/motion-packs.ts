/** What packs of the user's own moves say of themselves. They are made by hand and by other programs: what can't be used is left out. */
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isOwnMove } from "../../../shared/design/records/animation.ts";
import type { OwnMoveInfo } from "../../../shared/moves/library.ts";
import { isMotionKind } from "../../../shared/moves/names.ts";
import { round2 } from "../../../shared/numbers.ts";
import { isRecord, recordOf } from "../../../shared/record.ts";
import { MOTION_FPS } from "../../../shared/rig/mannequin/motion-clip.ts";

export const PACK_ID = /^[a-z0-9][a-z0-9-]{0,31}$/;

/** A move of a pack, and the file with its clip. */
export type PackMove = { info: OwnMoveInfo; file: string };
export type Pack = { listing: { id: string; title: string; about: string }; moves: PackMove[] };

/** What a pack's description holds; null when it is none. `name` is that of its folder. */
export function readPack(description: unknown, name: string): Pack | null {
  const { format = 1, id: given, title, about, moves } = recordOf(description);
  const derived = name
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, "-")
    .replace(/^-+/, "")
    .slice(0, 32);
  const id = typeof given === "string" && PACK_ID.test(given) ? given : derived;
  if (format !== 1 || !Array.isArray(moves) || !PACK_ID.test(id)) return null;
  const listing = { id, title: text(title, 60) ?? name, about: text(about, 300) ?? "" };
  return { listing, moves: moves.flatMap((move) => (isRecord(move) ? (readMove(move, listing) ?? []) : [])) };
}

function readMove(move: Record<string, unknown>, pack: Pack["listing"]): PackMove | null {
  const path = text(move.id, 200);
  const file = text(move.file, 300)?.replaceAll("\\", "/");
  const id = `${pack.id}:${path}`;
  if (!path || !file || !isOwnMove(id) || !isClipFile(file)) return null;
  const loop = move.loop === true;
  const fps = number(move.fps, 1, 120) ?? MOTION_FPS;
  const frames = number(move.frames, 1, 1_000_000) ?? 1;
  const seconds = number(move.seconds, 0, 3600) ?? frames / fps;
  const isCounted = fps === MOTION_FPS && Number.isInteger(move.frames) && frames === move.frames;
  const label = text(move.label, 120) ?? path.slice(path.lastIndexOf("/") + 1).replaceAll("_", " ");
  const detail = text(move.detail, 80);
  const bounds = boundsOf(move.bounds);
  const animation = text(move.animation, 200);
  return {
    file,
    info: {
      id,
      pack: pack.title,
      label,
      ...(detail && { detail }),
      about: text(move.about, 200) ?? label,
      kind: isMotionKind(move.kind) ? move.kind : "other",
      loop,
      fps: MOTION_FPS, // as it is read
      frames: isCounted ? frames : Math.max(1, Math.round(seconds * MOTION_FPS) + (loop ? 0 : 1)),
      seconds: round2(seconds),
      ...(animation && { animation }),
      ...(bounds && { bounds }),
    },
  };
}

/** A file inside the pack's own folder. */
function isClipFile(file: string): boolean {
  const isName = (part: string) => part !== "" && part !== "." && part !== ".." && !part.includes(":");
  return /\.glb$/i.test(file) && file.split("/").every(isName);
}

function text(value: unknown, most: number): string | undefined {
  return typeof value === "string" ? value.trim().slice(0, most) || undefined : undefined;
}

function number(value: unknown, least: number, most: number): number | undefined {
  return typeof value === "number" && value >= least && value <= most ? value : undefined;
}

function boundsOf(value: unknown): number[] | undefined {
  const isBounds =
    Array.isArray(value) && value.length === 6 && value.every((one) => number(one, -1000, 1000) !== undefined);
  return isBounds ? value : undefined;
}

/** The pack folders in a folder, by name, and what changes with them. */
export async function packFolders(dir: string): Promise<{ stamp: string; folders: string[] }> {
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => []); // most users have none
  const names = entries.flatMap((entry) =>
    !entry.name.startsWith(".") && (entry.isDirectory() || entry.isSymbolicLink()) ? [entry.name] : [],
  );
  const found = await Promise.all(
    names.toSorted().map(async (name) => {
      const file = await stat(join(dir, name, "pack.json")).catch(() => null);
      return file ? [{ name, stamp: `${name}:${file.mtimeMs}:${file.size}` }] : [];
    }),
  );
  const packs = found.flat();
  return { stamp: packs.map(({ stamp }) => stamp).join("|"), folders: packs.map(({ name }) => name) };
}
