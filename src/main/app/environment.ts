import { globalAgent } from "node:http";
import { resolve } from "node:path";

/** The maker's server, which keeps accounts, credits and copies of games. */
const ACCOUNT_SERVER = "https://account.plumora.com";

/** Read at each use, so that a `.env.local` of the source tree counts too. */
export function accountServer(): string {
  return (process.env.PLUMORA_ACCOUNT_SERVER || ACCOUNT_SERVER).replace(/\/+$/, "");
}

/**
 * No proxy gets what stays on this computer: the question of a second start to the first, and what AI agents send to the
 * studio, with the key to every game. Some programs read one of the two names, some the other.
 */
export function reachThisComputerDirectly(): void {
  const { NO_PROXY = "", no_proxy = "" } = process.env;
  const named = `${NO_PROXY},${no_proxy}`.split(/[\s,]+/).filter((host) => host !== "");
  const spared = named.includes("*") ? "*" : [...new Set([...named, "localhost", "127.0.0.1"])].join(",");
  Object.assign(process.env, { NO_PROXY: spared, no_proxy: spared });
}

/** Whether this Node takes the proxies that the environment names. Older ones never do, whatever NODE_USE_ENV_PROXY says. */
export function followsProxy(): boolean {
  const { options } = globalAgent as { options?: { proxyEnv?: object } };
  return options?.proxyEnv !== undefined;
}

/** What to do about a server that can't be reached, where a proxy is named that the studio doesn't take. It ends a sentence. */
export function proxyAdvice(): string {
  const { HTTPS_PROXY, https_proxy, HTTP_PROXY, http_proxy } = process.env;
  return followsProxy() || !(HTTPS_PROXY || https_proxy || HTTP_PROXY || http_proxy)
    ? ""
    : ": to reach it through this network's proxy, start the studio with Node.js 24 and NODE_USE_ENV_PROXY=1";
}

function isOn(variable: string | undefined): boolean {
  return !["", "0", "false"].includes(variable ?? "");
}

/** No visible window, whether there is a display or not. */
export function isHeadless(): boolean {
  return isOn(process.env.PLUMORA_HEADLESS);
}

/** A plain file in place of the system's keychain: for tests, where no secret is real. */
export function hasMockKeychain(): boolean {
  return isOn(process.env.PLUMORA_MOCK_KEYCHAIN);
}

/** Off for scripts that drive the window: nobody is there to read what the studio needs on this computer. */
export function showsChecklist(): boolean {
  return process.env.PLUMORA_CHECKLIST !== "0";
}

/** A file that gets the addresses of the account's pages in place of a browser, for whoever tries the studio by a script. */
export function openUrlsFile(): string | null {
  return process.env.PLUMORA_OPEN_URLS || null;
}

/** A games folder that wins over the one the user picked, so that test runs never touch the user's games. */
export function projectsDirOverride(): string | null {
  const folder = process.env.PLUMORA_PROJECTS_DIR?.trim();
  return folder ? resolve(folder) : null;
}
