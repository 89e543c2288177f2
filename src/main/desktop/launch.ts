import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { Browser } from "puppeteer-core";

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

/**
 * Starts a browser that this process alone steers, over a pipe: no port is open that another program could use. It ends
 * when this process does.
 */
export async function launchBrowser(browser: string, args: string[], headless: boolean): Promise<Browser> {
  const { default: puppeteer } = await import("puppeteer-core"); // a tenth of a second, which start-up can use better
  return puppeteer.launch({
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
}

function withUsual(args: string[], headless: boolean): string[] {
  return [
    ...QUIET,
    ...(headless ? ["--headless=new"] : []),
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []), // the sandbox refuses to run as root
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
