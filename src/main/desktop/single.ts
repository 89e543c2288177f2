import { randomBytes } from "node:crypto";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isRunning } from "./is-running.ts";

/** This process is the one studio of its user-data folder. */
export type OnlyStudio = {
  /** From now on a second start waits until this studio has ended, and then opens a window of its own. */
  ending(): void;
  release(): Promise<void>;
};

type State = "starting" | "running" | "ending";

const ASK_AGAIN_MS = 20;
const ANSWER_LIMIT_MS = 5000;

/**
 * Makes this process the one studio of a user-data folder. Where one runs already, that one shows its window
 * (`onSecondStart`), and the answer is null: this process should end.
 *
 * Every start listens on a port of its own, leaves a file that names it, and only then looks at the others' files. So of
 * two that start at once, at least one sees the other. A file whose process is gone or whose port doesn't answer was left
 * by a killed studio; no file name is used twice, so deleting it can't hit a studio that has just started.
 */
export async function becomeOnlyStudio(userData: string, onSecondStart: () => void): Promise<OnlyStudio | null> {
  const folder = join(userData, "running");
  const secret = randomBytes(16).toString("hex");
  let state: State = "starting";
  const server = createServer((request, response) => {
    response.setHeader("connection", "close");
    if (request.url !== `/${secret}`) return response.writeHead(404).end();
    if (state === "running") onSecondStart();
    response.end(state);
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(0, "127.0.0.1", resolve);
  });

  const mine = `${secret}-${(server.address() as AddressInfo).port}-${process.pid}`;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, mine), "");

  async function release(): Promise<void> {
    await rm(join(folder, mine), { force: true });
    server.close();
  }

  for (const other of await readdir(folder)) {
    if (other !== mine && (await goesFirst(other, mine))) {
      await release();
      return null;
    }
    if (other !== mine) await rm(join(folder, other), { force: true });
  }
  state = "running";
  server.unref(); // not before: a fetch alone doesn't keep Node running
  return {
    ending() {
      state = "ending";
    },
    release,
  };
}

/** Whether another start is the one studio, or will be. False once it has gone. */
async function goesFirst(other: string, mine: string): Promise<boolean> {
  for (;;) {
    const state = await askState(other);
    if (state === null) return false;
    // Of two that start at once, the smaller name wins. It waits here, since the other may have started unseen.
    if (state === "running" || (state === "starting" && other < mine)) return true;
    await wait(ASK_AGAIN_MS);
  }
}

async function askState(name: string): Promise<State | null> {
  const [secret, port, pid] = name.split("-");
  if (!isRunning(Number(pid))) return null; // another program may have its port by now, and never answer
  try {
    const answer = await fetch(`http://127.0.0.1:${port}/${secret}`, { signal: AbortSignal.timeout(ANSWER_LIMIT_MS) });
    return answer.ok ? ((await answer.text()) as State) : null;
  } catch (error) {
    // A studio too busy to answer still writes its games. A port that refuses has lost its studio.
    return (error as Error).name === "TimeoutError" ? "running" : null;
  }
}
