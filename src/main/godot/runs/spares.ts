import { stat } from "node:fs/promises";
import { join } from "node:path";
import { filesUnder } from "../project/files.ts";
import type { EngineProcess } from "./process.ts";

/** An engine that has loaded a game already and waits to be told what to play. Only some builds of it can. */
type Spare = {
  engine: EngineProcess;
  args: readonly string[];
  /** The project as it was when it was loaded. */
  stamp: string;
  recording?: string;
  idle: NodeJS.Timeout;
};

const SPARE_IDLE_MS = 180_000;

const spares = new Map<string, Spare>();

/** One spare a game for each kind of run. */
export function spareKey(dir: string, kind: "headless" | "rendering"): string {
  return `${dir}\0${kind}`;
}

export function keepSpare(key: string, spare: Omit<Spare, "idle">): void {
  stopSpareAt(key);
  spares.set(key, { ...spare, idle: setTimeout(() => stopSpareAt(key), SPARE_IDLE_MS).unref() });
}

/** The spare for a run with these arguments, unless the project has changed since it was loaded. */
export function takeSpare(key: string, args: readonly string[], stamp: string): Spare | null {
  const spare = spares.get(key);
  if (spare?.engine.running && spare.stamp === stamp && spare.args.join("\0") === args.join("\0")) {
    clearTimeout(spare.idle);
    spares.delete(key);
    return spare;
  }
  stopSpareAt(key);
  return null;
}

function stopSpareAt(key: string): void {
  const spare = spares.get(key);
  if (!spare) return;
  clearTimeout(spare.idle);
  spares.delete(key);
  spare.engine.kill();
}

/** Those of one game, or all. */
export function stopSpares(dir?: string): void {
  for (const key of [...spares.keys()]) if (dir === undefined || key.startsWith(`${dir}\0`)) stopSpareAt(key);
}

/** Changes whenever a file of the project does. */
export async function projectStamp(dir: string): Promise<string> {
  const found = await filesUnder(dir, (folder) => /^(\.plumora|\.git|build|\.godot\/(?!imported$)[^/]+)$/.test(folder));
  const files = found.filter((path) => !/^\.godot\/[^/]+$/.test(path));
  const stats = await Promise.all(files.map((path) => stat(join(dir, path)).catch(() => null))); // it may vanish meanwhile
  const there = stats.filter((found) => found !== null);
  const size = there.reduce((sum, { size }) => sum + size, 0);
  return [there.length, size, there.reduce((latest, { mtimeMs }) => Math.max(latest, mtimeMs), 0)].join(":");
}
