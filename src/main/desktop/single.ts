import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { handleErrors } from "../handle-errors.ts";
import { isRunning } from "../is-running.ts";

/** This process is the one studio of its user-data folder. */
export type OnlyStudio = {
  /** What a second start has this studio do. It tells whether there is a window to be seen. */
  onSecondStart(showWindow: () => Promise<boolean>): void;
  /** From now on a second start waits until this studio has ended, and then opens a window of its own. */
  ending(): void;
  /** It doesn't end after all. */
  staying(): void;
  release(): Promise<void>;
};

/** Another studio has the folder. The message is for whoever started this one. */
export type OtherStudio = { answers: boolean; message: string };

const STATES = ["starting", "running", "ending"] as const;
type Answer = { state: (typeof STATES)[number]; shown: boolean };

const ASK_AGAIN_MS = 20;
const ANSWER_LIMIT_MS = 3000;
const BEAT_MS = 20_000;
/** A mark from another computer that is older than this was left by a studio that is gone. */
const BEAT_LIMIT_MS = 60_000;

/**
 * Makes this process the one studio of a user-data folder. Where one runs already, that one shows its window, and this
 * process should end.
 *
 * Every start listens on a port of its own, leaves a file that names it, and only then looks at the others' files. So of
 * two that start at once, at least one sees the other. A file whose process is gone or whose port doesn't answer was left
 * by a killed studio; no file name is used twice, so deleting it can't hit a studio that has just started. A studio on
 * another computer or in another container can't be asked, so every studio writes its file anew now and then.
 */
export async function becomeOnlyStudio(userData: string): Promise<OnlyStudio | OtherStudio> {
  const folder = join(userData, "running");
  const secret = randomBytes(16).toString("hex");
  let state: Answer["state"] = "starting";
  let showWindow = async () => true; // one that is still opening comes to the front by itself
  const server = handleErrors(createServer(), (error) =>
    console.warn(`a second start can't be heard: ${error.message}`),
  );
  server.on("request", async (request, response) => {
    response.setHeader("connection", "close");
    if (request.url !== `/${secret}`) return response.writeHead(404).end();
    const asked = state;
    const shown = asked === "running" && (await showWindow().catch(() => false)); // it is about to close
    response.end(JSON.stringify({ state: asked, shown } satisfies Answer));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");

  const { port } = server.address() as AddressInfo;
  const mine = [secret, port, process.pid, hostname().replace(/[^\w.]/g, "_")].join("-");
  const leaveMark = () => writeFile(join(folder, mine), "studio");
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await leaveMark();
  const beat = setInterval(() => leaveMark().catch(() => {}), BEAT_MS).unref(); // a full disk is told where it matters

  async function release(): Promise<void> {
    clearInterval(beat);
    await rm(join(folder, mine), { force: true });
    server.close();
  }

  for (const other of await readdir(folder)) {
    if (other === mine) continue;
    const studio = await goesFirst(folder, other, mine);
    if (studio) {
      await release();
      return studio;
    }
    await rm(join(folder, other), { force: true });
  }
  state = "running";
  server.unref(); // not before: a fetch alone doesn't keep Node running
  return {
    onSecondStart(show) {
      showWindow = show;
    },
    ending() {
      state = "ending";
    },
    staying() {
      state = "running";
    },
    release,
  };
}

/** The other start, if it is the one studio or will be. Null once it has gone. */
async function goesFirst(folder: string, other: string, mine: string): Promise<OtherStudio | null> {
  const [, , pid, host] = other.split("-");
  for (;;) {
    const answer = await ask(other, isHere(other, mine));
    if (answer === null) {
      if (isHere(other, mine) || !(await isFresh(folder, other, mine))) return null;
      const message = `The studio is running on "${host}" with the same data folder. Close it there, then start again.`;
      return { answers: false, message };
    }
    if (answer === "silent") {
      const message = `The studio is running already (process ${pid}), but doesn't answer. End it, then start again.`;
      return { answers: false, message };
    }
    if (answer.state === "running") {
      const message = answer.shown
        ? "The studio is open already: its window is in front now."
        : `The studio is running already (process ${pid}), but has no window to show.`;
      return { answers: true, message };
    }
    // Of two that start at once, the smaller name wins. It waits here, since the other may have started unseen.
    if (answer.state === "starting" && other < mine)
      return { answers: true, message: "The studio is starting already." };
    await wait(ASK_AGAIN_MS);
  }
}

/** Whether two marks are of the same computer. */
function isHere(other: string, mine: string): boolean {
  return other.split("-")[3] === mine.split("-")[3];
}

/** Whether a mark is nearly as new as this start's own. Both times are the disk's: no two computers' clocks agree. */
async function isFresh(folder: string, other: string, mine: string): Promise<boolean> {
  const [theirs, ours] = await Promise.all([other, mine].map((name) => stat(join(folder, name)).catch(() => null)));
  return !!theirs && !!ours && ours.mtimeMs - theirs.mtimeMs < BEAT_LIMIT_MS;
}

/** Null when no studio is there; "silent" when one is that doesn't answer: it hangs or was suspended. */
async function ask(name: string, isHere: boolean, isSecond = false): Promise<Answer | "silent" | null> {
  const [secret, port, pid] = name.split("-");
  if (isHere && !isRunning(Number(pid))) return null; // another program may have its port by now, and never answer
  try {
    const answer = await fetch(`http://127.0.0.1:${port}/${secret}`, { signal: AbortSignal.timeout(ANSWER_LIMIT_MS) });
    const said = (await answer.json()) as Answer | null;
    return said && STATES.includes(said.state) ? said : null; // another program has the port
  } catch (error) {
    if (!isHere || (error as Error).name !== "TimeoutError") return null;
    return isSecond ? "silent" : ask(name, isHere, true); // this computer itself may have stood still
  }
}
