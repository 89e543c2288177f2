import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { performance } from "node:perf_hooks";
import { ProjectStore } from "../../src/main/games/project-store.ts";
import { OpenSessions } from "../../src/main/session/open-sessions.ts";
import { encode, LiveMemory } from "../../src/shared/wire/message.ts";
import { addGame, generatedGame } from "./generated-game.ts";
import { median, middle, type Report } from "./measure.ts";

const CHANGESETS = 400;

/** An edit on its whole way through an open game, and opening one with a long history. */
export async function bench(report: Report): Promise<void> {
  const root = await mkdtemp(join(tmpdir(), "bench-"));
  try {
    for (const objects of [100, 1000, 10_000]) await benchGame(report, root, objects);
  } finally {
    await rm(root, { recursive: true });
  }
}

async function benchGame(report: Report, root: string, objects: number): Promise<void> {
  const id = `game-${objects}`;
  const design = generatedGame(objects);
  await addGame({ projects: root }, id, design);
  const memory = new LiveMemory();
  const sessions = new OpenSessions(new ProjectStore(() => root), {
    onChange: (state) => void encode({ kind: "push", channel: "project:changed", value: state }, memory),
  });

  const session = await sessions.session(id);
  const clone = await median(() => structuredClone(design));
  const edit = async (round: number) => {
    const patch = { description: `Written in round ${round}.` };
    const result = await session.edit({ type: "node.update", id: `n_${round % objects}`, patch });
    if (!result.ok) throw new Error(result.error);
    await new Promise(setImmediate); // the push to the window
  };
  await edit(0);
  const busy = await busyMedian(edit);
  report(`session.edit.${objects}`, busy, "ms");
  report(`session.edit.${objects}.per-clone`, busy / clone, "x");
  report(`session.answer.${objects}`, await median(edit), "ms");

  if (objects === 1000) {
    for (let n = session.changes.list(CHANGESETS).length; n < CHANGESETS; n++) await edit(n);
    await sessions.closeAll();
    report("session.open.1000", await median(() => sessions.session(id).then(() => sessions.closeAll())), "ms");
  }
  await sessions.closeAll();
}

/** The median time for which a job keeps this thread busy: all but the wait for the disk. */
async function busyMedian(job: (round: number) => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 1; round <= 60; round++) {
    const before = performance.eventLoopUtilization();
    await job(round);
    await new Promise((wake) => setTimeout(wake, 1)); // the loop's own account is kept once a turn
    times.push(performance.eventLoopUtilization(before).active);
  }
  return middle(times);
}
