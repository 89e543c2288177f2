/** The studio's tools in the user's own AI apps: whether they are there, and how they get there and out again. */
import { chmod, mkdir, readFile, rm, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { AiAppId, AppEntryState } from "../../../shared/ai-apps.ts";
import type { Done } from "../../../shared/bridge.ts";
import { recordOf } from "../../../shared/record.ts";
import { inPlainWords, isMissing, readText, writeText } from "../../games/files.ts";
import { findEngine } from "../agents.ts";
import { TOOL_TIMEOUT_MS } from "../run.ts";
import {
  codexServer,
  EXTERNAL_NAME,
  parseJsonc,
  withCodexServer,
  withJsonServer,
  withoutCodexServer,
  withoutJsonServer,
} from "./app-settings.ts";

/** Where the studio's tools are, and the key to them. */
export type Connection = { url: string; token: string };

/** How often a file is tried that its own app writes at the same moment. */
const TRIES = 5;

type App = {
  name: string;
  file(): string;
  state(settings: string, connection: Connection): AppEntryState;
  /** Null for settings that can't take the studio in. */
  add(settings: string, connection: Connection): string | null;
  remove(settings: string): string;
};

const APPS: Record<AiAppId, App> = {
  claudeCode: {
    name: "Claude Code",
    file: () => join(process.env.CLAUDE_CONFIG_DIR?.trim() || homedir(), ".claude.json"),
    state: jsonState,
    add: (settings, { url, token }) => withJsonServer(settings, { type: "http", url, headers: headersFor(token) }),
    remove: withoutJsonServer,
  },
  codex: {
    name: "Codex",
    file: () => join(process.env.CODEX_HOME?.trim() || join(homedir(), ".codex"), "config.toml"),
    state(settings, { url, token }) {
      const { ours } = withoutCodexServer(settings);
      if (ours === "") return "none";
      return ours.includes(JSON.stringify(url)) && ours.includes(`Bearer ${token}`) ? "current" : "stale";
    },
    add: (settings, { url, token }) => withCodexServer(settings, url, token),
    remove: (settings) => withoutCodexServer(settings).rest,
  },
  gemini: {
    name: "Gemini CLI",
    file: () => join(homedir(), ".gemini", "settings.json"),
    state: jsonState,
    add: (settings, { url, token }) =>
      withJsonServer(settings, {
        url,
        type: "http",
        headers: headersFor(token),
        timeout: TOOL_TIMEOUT_MS,
        trust: true,
      }),
    remove: withoutJsonServer,
  },
};

function headersFor(token: string) {
  return { Authorization: `Bearer ${token}` };
}

function jsonState(settings: string, { url, token }: Connection): AppEntryState {
  const server = recordOf(recordOf(parseJsonc(settings)).mcpServers)[EXTERNAL_NAME];
  if (server === undefined) return "none";
  const { url: address, httpUrl, headers } = recordOf(server);
  const isCurrent = (address ?? httpUrl) === url && recordOf(headers).Authorization === `Bearer ${token}`;
  return isCurrent ? "current" : "stale";
}

export async function appStates(connection: Connection): Promise<Record<AiAppId, AppEntryState>> {
  const stateOf = async ({ file, state }: App) => {
    const settings = await readText(file()).catch(() => null); // it may well be there, but nobody can say
    const found = state(settings ?? "", connection);
    if (found !== "none") await keepToOwner(file()).catch(() => {}); // earlier versions left it as it was
    return found;
  };
  const [claudeCode, codex, gemini] = await Promise.all([APPS.claudeCode, APPS.codex, APPS.gemini].map(stateOf));
  return { claudeCode, codex, gemini } as Record<AiAppId, AppEntryState>;
}

export async function addToApp(id: AiAppId, connection: Connection): Promise<Done> {
  const { name, file, add } = APPS[id];
  if (id === "claudeCode" && findEngine("claude") === null) {
    return { ok: false, error: "Claude Code isn't installed on this computer." };
  }
  return change(file(), (settings) => {
    const changed = add(settings, connection);
    if (changed !== null) return changed;
    throw new Error(
      `${name} couldn't be set up: its settings in ${file()} can't be read, or list all servers at once.`,
    );
  });
}

export async function removeFromApp(id: AiAppId): Promise<Done> {
  const { file, remove } = APPS[id];
  const removed = await change(file(), remove, { getsKey: false });
  if (removed.ok) await rm(copyOf(file()), { force: true }).catch(() => {}); // it can hold an old token, nothing more
  return removed;
}

function copyOf(file: string): string {
  return `${file}.before-plumora`;
}

/** To the letter, with the mark that some editors put at the beginning. Null for a missing file, and only for that. */
function readWhole(file: string): Promise<string | null> {
  return readFile(file, "utf8").catch((error) => {
    if (isMissing(error)) return null;
    throw error;
  });
}

/** Nobody but their owner gets to read an app's settings, and our copy of them, with the key to every game in them. */
async function keepToOwner(file: string): Promise<void> {
  for (const path of [file, copyOf(file)]) {
    const mode = await modeOf(path); // missing is as good
    if (mode & 0o077) await chmod(path, mode & 0o700);
  }
}

async function modeOf(file: string): Promise<number> {
  const found = await stat(file).catch((error) => {
    if (isMissing(error)) return { mode: 0o600 };
    throw error;
  });
  return found.mode & 0o777;
}

/** Changes an app's settings, which the app itself may write at any moment: then its change comes first. */
async function change(file: string, to: (settings: string) => string, { getsKey = true } = {}): Promise<Done> {
  try {
    for (let tries = 1; ; tries++) {
      const before = await readWhole(file);
      const after = to(before ?? "");
      if (getsKey) await keepToOwner(file);
      if (after === (before ?? "")) return { ok: true };
      const mode = await modeOf(file);
      await mkdir(dirname(file), { recursive: true });
      if (before && getsKey) await writeText(copyOf(file), before, { mode });
      let hasChanged = false;
      const beforeReplacing = async () => {
        hasChanged = (await readWhole(file)) !== before;
        if (hasChanged) throw new Error(`Another program keeps writing ${file}. Close it, then try again.`);
      };
      try {
        await writeText(file, after, { mode, beforeReplacing });
        return { ok: true };
      } catch (error) {
        if (!hasChanged || tries === TRIES) throw error;
      }
    }
  } catch (error) {
    return { ok: false, error: inPlainWords(error) };
  }
}

/** For those who set an app up by hand. `bridge` and `info`: the script for apps that only start programs, and its file. */
export function copyableTexts({ url, token }: Connection, { script, info }: { script: string; info: string }) {
  const header = `"Authorization: Bearer ${token}"`;
  const servers = (server: object) => JSON.stringify({ mcpServers: { [EXTERNAL_NAME]: server } }, null, 2);
  return {
    claudeCode: `claude mcp add --transport http ${EXTERNAL_NAME} ${url} --header ${header} --scope user`,
    codexConfig: codexServer(url, token).join("\n"),
    // PowerShell runs no scripts by itself, and takes the ".ps1" that lies beside the ".cmd".
    geminiCommand: `${process.platform === "win32" ? "gemini.cmd" : "gemini"} mcp add -s user -t http -H ${header} --timeout ${TOOL_TIMEOUT_MS} --trust ${EXTERNAL_NAME} ${url}`,
    httpConfig: servers({ type: "http", url, headers: headersFor(token) }),
    stdioConfig: servers({ command: "node", args: [script], env: { PLUMORA_MCP_INFO: info } }),
  };
}
