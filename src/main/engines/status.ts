/** Whether the user's AI is there and signed in, as its own program or its settings say. */
import { homedir } from "node:os";
import { join } from "node:path";
import type { EngineId, EngineStatus } from "../../shared/engines.ts";
import { recordOf } from "../../shared/record.ts";
import { readText } from "../games/files.ts";
import { parseJsonc } from "./apps/app-settings.ts";
import { cliCommand, runCli } from "./command.ts";
import { findEngine } from "./find-engine.ts";
import { eventOf, textOf } from "./run.ts";

const ASK_MS = 20_000;

type SignedIn = Pick<EngineStatus, "signedIn" | "who">;

/** `connected`: the studio's connection for AIs is on. */
export async function engineStatus(engine: EngineId, connected: boolean): Promise<EngineStatus> {
  const exe = findEngine(engine);
  if (exe === null) return { engine, installed: false, signedIn: null, connected };
  const asked = { claude: claudeSignedIn, codex: codexSignedIn, gemini: () => geminiSignedIn() };
  return { engine, installed: true, ...(await asked[engine](exe)), connected };
}

async function claudeSignedIn(exe: string): Promise<SignedIn> {
  const { stdout } = await runCli(cliCommand(exe, ["auth", "status", "--json"]), { timeoutMs: ASK_MS });
  const loggedIn = eventOf(stdout)?.loggedIn;
  return { signedIn: typeof loggedIn === "boolean" ? loggedIn : null };
}

async function codexSignedIn(exe: string): Promise<SignedIn> {
  const { code, stdout, stderr } = await runCli(cliCommand(exe, ["login", "status"]), { timeoutMs: ASK_MS });
  const text = `${stdout}\n${stderr}`;
  const who = /chatgpt/i.test(text) ? "ChatGPT" : /api key/i.test(text) ? "an API key" : undefined;
  if (/not logged in/i.test(text)) return { signedIn: false };
  return who || /logged in/i.test(text) || code === 0 ? { signedIn: true, ...(who && { who }) } : { signedIn: null };
}

/** Gemini CLI has no command that tells. */
export async function geminiSignedIn(env = process.env, home = homedir()): Promise<SignedIn> {
  if (env.GEMINI_API_KEY?.trim()) return { signedIn: true, who: "an API key" };
  const read = async (name: string) =>
    recordOf(parseJsonc((await readText(join(home, ".gemini", name)).catch(() => null)) ?? ""));
  const { security, selectedAuthType } = await read("settings.json");
  const type = textOf(recordOf(recordOf(security).auth).selectedType ?? selectedAuthType);
  if (type === undefined) return { signedIn: false };
  const who = type === "gemini-api-key" ? "an API key" : undefined;
  const account = type === "oauth-personal" ? textOf((await read("google_accounts.json")).active) : who;
  return { signedIn: true, ...(account && { who: account }) };
}
