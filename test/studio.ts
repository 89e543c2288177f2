import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import puppeteer, { type Browser, type Page } from "puppeteer-core";
import { homeIn } from "./home.ts";

/** Tests and benches get the studio built before them: see scripts/setup.mjs. */
const program = join(process.env.STUDIO_BUILD ?? "", "main", "main.js");
const START_LIMIT_MS = 60_000;
/** What the page is asked for may be answered once art is made, which takes its time on a busy computer. */
const ANSWER_LIMIT_MS = 600_000;

export type Folders = { userData: string; projects: string };

/** What a test that failed half-way leaves behind, by its folder. */
const running = new Map<ChildProcess, string>();

/** Folders of a user who has never started the studio. */
export async function newUser(): Promise<Folders & AsyncDisposable> {
  const folder = await mkdtemp(join(tmpdir(), "studio-"));
  const userData = join(folder, "data");
  return {
    userData,
    projects: join(folder, "games"),
    async [Symbol.asyncDispose]() {
      for (const [child, owner] of running) if (owner === userData) child.kill("SIGKILL");
      await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
    },
  };
}

export type Studio = {
  page: Page;
  process: ChildProcess;
  /** What the studio has printed so far. */
  output(): string;
  /** Resolves with the exit code once the studio has ended. */
  ended: Promise<number | null>;
  /** Ends the studio as a user's system does, and waits for it. */
  quit(): Promise<number | null>;
};

/** The built studio, as a user starts it, with a hand in its window. */
export async function startStudio(folders: Folders, env: NodeJS.ProcessEnv = {}, installed = program): Promise<Studio> {
  await rm(join(folders.userData, "window", "DevToolsActivePort"), { force: true }); // of a window that was killed
  const studio = runStudio(folders, { PLUMORA_DEBUG_PORT: "0", ...env }, installed);
  const page = await studioPage(folders, studio);
  page.setDefaultTimeout(60_000); // sooner than the test's own limit, which doesn't say what was waited for
  await page.waitForSelector("#root > :not(.opening)");
  return { ...studio, page };
}

/** Only the program, for starts that may not come to a window. */
export function runStudio(
  { userData, projects }: Folders,
  env: NodeJS.ProcessEnv = {},
  installed = program,
): Omit<Studio, "page"> {
  const child = spawn(process.execPath, [installed], {
    env: {
      ...process.env,
      ...homeIn(userData),
      PLUMORA_HEADLESS: "1",
      PLUMORA_CHECKLIST: "0",
      PLUMORA_MOCK_KEYCHAIN: "1",
      PLUMORA_USER_DATA: userData,
      PLUMORA_PROJECTS_DIR: projects,
      PLUMORA_LIBRARY_DIR: join(userData, "library"),
      XDG_DATA_HOME: join(userData, "share"), // the trash, on Linux
      ...env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  running.set(child, userData);
  let output = "";
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (text) => (output += text));
  const ended = once(child, "close").then(() => {
    running.delete(child);
    return child.exitCode;
  });
  return {
    process: child,
    output: () => output,
    ended,
    quit() {
      child.kill("SIGTERM");
      return ended;
    },
  };
}

/** The window's page, once the studio's own has taken the place of the empty one that a new browser opens with. */
export async function studioPage(
  { userData }: Pick<Folders, "userData">,
  { process, output }: Pick<Studio, "process" | "output">,
  address = "http://studio.",
): Promise<Page> {
  const portFile = join(userData, "window", "DevToolsActivePort"); // the browser takes a port that is free, and notes it
  let browser: Browser | null = null;
  for (const since = Date.now(); Date.now() - since < START_LIMIT_MS && process.exitCode === null; await wait(20)) {
    if (!browser?.connected) {
      const [port] = (await readFile(portFile, "utf8").catch(() => "")).split("\n");
      if (!port) continue;
      browser = await puppeteer
        .connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null, protocolTimeout: ANSWER_LIMIT_MS })
        .catch(() => null); // not up yet
    }
    const target = browser?.targets().find((one) => one.type() === "page" && one.url().startsWith(address));
    const page = await target?.page();
    if (page) return page;
  }
  throw new Error(`the studio's window did not open: ${output()}`);
}
