/** What start-up needs so as to call the window's browser before anything else is loaded: that takes as long as the rest. */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { mkdir, readFile, readlink, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { handleErrors } from "../handle-errors.ts";
import { isRunning } from "../is-running.ts";
import { FIRST_ADDRESS, type Listening } from "./listen.ts";

/** What turns a browser into a quiet window: no first-run pages, prompts, sync or calls home, and no keychain of its own. */
const QUIET = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-search-engine-choice-screen",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-domain-reliability",
  "--disable-breakpad",
  "--disable-sync",
  "--disable-extensions",
  "--disable-default-apps",
  `--disable-features=${[
    ...["Translate", "MediaRouter", "OptimizationHints", "AutofillServerCommunication"],
    ...["WebUIOmniboxPopup", "WebUIOmniboxAimPopup"], // pages for the address bar, which there is none of
    "SpareRendererForSitePerProcess", // a process for the next website
  ]}`,
  "--hide-crash-restore-bubble",
  "--password-store=basic",
  "--use-mock-keychain",
  "--metrics-recording-only",
  "--no-pings",
  "--test-type", // or the window says at each start that it was given flags which users don't give
];

// On Linux an empty window has the colour of the desktop's theme: white, for a moment, before the dark page.
export const browserEnvironment = () => ({ ...process.env, GTK_THEME: "Adwaita:dark" });

/** The sandbox refuses to run as root. */
export const AS_ROOT = process.getuid?.() === 0 ? ["--no-sandbox"] : [];

export function withUsual(args: string[], headless: boolean): string[] {
  return [
    ...QUIET,
    ...(headless ? ["--headless=new"] : []),
    ...AS_ROOT,
    // Started by an administrator, it would start itself once more without these rights, and out of the studio's hands.
    ...(process.platform === "win32" ? ["--do-not-de-elevate"] : []),
    ...args,
  ];
}

const LAST_WORDS_MS = 3000;
/** What browsers say at every start on a system without a message bus, and what their helpers say once they are gone. */
const BESIDE_THE_POINT = /^\[[^\]]*:ERROR:(dbus|content\/zygote)\//;

/**
 * Why a browser ends as soon as it has begun, or null when it doesn't: no display, a library that is missing. One that is
 * steered breaks off without a word to its steersman, so it is started once more, by itself.
 */
async function lastWords(browser: string, args: string[], headless: boolean): Promise<string | null> {
  try {
    await promisify(execFile)(browser, withUsual(args, headless), { timeout: LAST_WORDS_MS, killSignal: "SIGKILL" });
    return null;
  } catch (error) {
    const { killed, stderr } = error as { killed?: boolean; stderr?: string };
    if (killed || !stderr) return null;
    const lines = stderr.split("\n").filter((line) => line.trim() !== "" && !BESIDE_THE_POINT.test(line));
    return (
      lines
        .slice(-2)
        .map((line) => line.replace(/^\[[^\]]*\] */, ""))
        .join(" ") || null
    );
  }
}

/** Linux alone can have no display: a server, a container, a session over SSH. */
export function hasDisplay(): boolean {
  return process.platform !== "linux" || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** Until the browser remembers how the user left the window. */
const SIZE = "1480,920";
const LEFTOVER_LIMIT_MS = 10_000;

export type CalledWindow = {
  program: ChildProcess;
  headless: boolean;
  /** Starts the browser once more: the first has ended at once. */
  again(): ChildProcess;
  lastWords(): Promise<string | null>;
};

type WindowCall = {
  /** The browser's program, from `findBrowser`. */
  browser: string;
  /** The folder in which this window's browser keeps its data. */
  profile: string;
  /** Where it finds the studio's page and the games. */
  listening: Pick<Listening, "port" | "expect">;
  headless: boolean;
  /** Lets other programs steer the window through this port. */
  debugPort?: string;
};

/**
 * Starts the window's browser, which loads the studio's page by itself. `openWindow` takes it in hand, over a pipe: no port is
 * open that another program could use. It ends when this process does.
 */
export async function callWindow({
  browser,
  profile,
  listening,
  debugPort,
  ...options
}: WindowCall): Promise<CalledWindow> {
  const headless = options.headless || !hasDisplay();
  const hasPlace = await prepareProfile(profile);
  const args = [
    `--app=${FIRST_ADDRESS}`,
    `--user-data-dir=${profile}`,
    ...(headless || !hasPlace ? [`--window-size=${SIZE}`] : []),
    // The page's preferences belong to its origin, which a port that is another one each time would change.
    `--host-resolver-rules=${["localhost", "*.localhost"].map((host) => `MAP ${host}:80 127.0.0.1:${listening.port}`)}`,
    // Its pages come from this computer alone. It saves a process, and time. Other systems' browsers keep theirs apart more.
    ...(process.platform === "linux" ? ["--enable-features=NetworkServiceInProcess2"] : []),
    "--force-dark-mode",
    "--enable-unsafe-swiftshader", // games need WebGL, also where there is no graphics driver
    "--autoplay-policy=no-user-gesture-required", // a game in the preview has its sound from the start
    // What stands unsent in a chat is in the page's storage alone, which a browser else writes down once a minute.
    "--enable-aggressive-domstorage-flushing",
    ...(debugPort ? [`--remote-debugging-port=${debugPort}`] : []),
  ];
  const call = () => {
    listening.expect();
    return start(browser, ["--remote-debugging-pipe", ...withUsual(args, headless)]);
  };
  return { program: call(), headless, again: call, lastWords: () => lastWords(browser, args, headless) };
}

/** The browser is in a group of its own, or Ctrl+C in the studio's terminal would end it before the page has saved. */
const hasGroup = () => process.platform !== "win32";

function start(browser: string, args: string[]): ChildProcess {
  const stdio = ["ignore", "ignore", "ignore", "pipe", "pipe"] as const;
  const program = handleErrors(
    spawn(browser, args, { stdio: [...stdio], detached: hasGroup(), env: browserEnvironment() }),
  );
  for (const pipe of program.stdio.slice(3)) if (pipe) handleErrors(pipe);
  const end = () => endBrowser(program);
  process.once("exit", end);
  program.once("exit", () => process.off("exit", end));
  return program;
}

export function endBrowser({ pid }: ChildProcess): void {
  try {
    if (pid !== undefined) process.kill(hasGroup() ? -pid : pid, "SIGKILL");
  } catch {
    // It has ended.
  }
}

/**
 * A killed studio leaves a browser that is about to end, and locks that would hand this window over to it. True when the
 * browser remembers a place for the window.
 */
async function prepareProfile(profile: string): Promise<boolean> {
  const owner = await readlink(join(profile, "SingletonLock")).catch(() => null); // Windows has none
  if (owner !== null) {
    const pid = Number(owner.split("-").at(-1));
    for (const since = Date.now(); isRunning(pid) && Date.now() - since < LEFTOVER_LIMIT_MS; ) await wait(20);
    for (const name of ["Lock", "Socket", "Cookie"]) await rm(join(profile, `Singleton${name}`), { force: true });
  }
  // Read at the browser's first start only; after that it writes its own.
  const preferences = { credentials_enable_service: false, autofill: { profile_enabled: false } };
  const file = join(profile, "Default", "Preferences");
  await mkdir(join(profile, "Default"), { recursive: true, mode: 0o700 });
  await writeFile(file, JSON.stringify(preferences), { flag: "wx" }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EEXIST") throw error;
  });
  const kept = await readFile(file, "utf8").catch(() => ""); // the browser makes a new one
  return kept.includes(`${new URL(FIRST_ADDRESS).pathname}":`);
}
