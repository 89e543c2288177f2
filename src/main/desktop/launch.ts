import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { Browser, Target } from "puppeteer-core";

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
  "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication",
  "--hide-crash-restore-bubble",
  "--password-store=basic",
  "--use-mock-keychain",
  "--metrics-recording-only",
  "--no-pings",
  "--test-type", // or the window says at each start that it was given flags which users don't give
];

/** The sandbox refuses to run as root. */
export const AS_ROOT = process.getuid?.() === 0 ? ["--no-sandbox"] : [];

/**
 * Starts a browser that this process alone steers, over a pipe: no port is open that another program could use. It ends
 * when this process does.
 */
export async function launchBrowser(browser: string, args: string[], headless: boolean): Promise<Browser> {
  const { default: puppeteer } = await import("puppeteer-core"); // a tenth of a second, which start-up can use better
  const started = await puppeteer.launch({
    executablePath: browser,
    pipe: true,
    defaultViewport: null,
    // Its own defaults are for tests: they say "controlled by automated test software" and keep hidden pages busy.
    ignoreDefaultArgs: true,
    args: ["--remote-debugging-pipe", ...withUsual(args, headless)],
    // On Linux an empty window has the colour of the desktop's theme: white, for a moment, before the dark page.
    env: { ...process.env, GTK_THEME: "Adwaita:dark" },
    handleSIGINT: false, // the studio saves first
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
  const app = process.platform === "darwin" && /^.+?\.app(?=\/)/.exec(browser)?.[0];
  if (app) started.on("targetcreated", (target) => void handOn(target, app));
  return started;
}

/**
 * macOS brings a link from another program to whichever browser runs, and that can be one of the studio's. Its page opens in
 * the user's own: started as "new", the app doesn't ask for one that runs already.
 */
async function handOn(target: Target, app: string): Promise<void> {
  if (target.type() !== "page" || target.opener() || !/^https?:/.test(target.url())) return;
  const opening = promisify(execFile)("open", ["-n", "-a", app, "--args", new URL(target.url()).href]);
  await opening.catch((error: Error) => console.warn(`couldn't open ${target.url()} with ${app}: ${error.message}`));
  await closePage(target);
}

export async function closePage(target: Target): Promise<void> {
  const page = await target.page().catch(() => null);
  await page?.close().catch(() => {}); // it has closed by itself
}

function withUsual(args: string[], headless: boolean): string[] {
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
export async function lastWords(browser: string, args: string[], headless: boolean): Promise<string | null> {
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
