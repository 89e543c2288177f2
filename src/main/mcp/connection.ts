/** Turns the connection for AI agents on, and tells their programs where it is. */
import { copyFile, mkdir } from "node:fs/promises";
import { join } from "node:path";
import { servedTools } from "../../shared/tools/served.ts";
import type { Deps } from "../app/deps.ts";
import { appFolder } from "../app/paths.ts";
import { writeText } from "../games/files.ts";
import { callTool } from "../handlers/call/tool-call.ts";
import { McpHost } from "./host.ts";
import { toCallToolResult } from "./tool-result.ts";

/** The script through which apps reach the studio that only know programs, as it is shipped. */
export const bridgeScript = join(appFolder, "resources", "mcp", "plumora-mcp.js");

/** In the user-data folder, what AI apps' settings point to, and which apps had opened a game. */
export function connectionFiles(userData: string) {
  const folder = join(userData, "mcp");
  return {
    folder,
    info: join(folder, "connection.json"),
    script: join(folder, "plumora-mcp"),
    apps: join(folder, "apps.json"),
  };
}

/** The endpoint with the studio's tools. It belongs to what they are given, and asks for that once one is called. */
export function mcpWithTools(version: string, deps: () => Deps): McpHost {
  return new McpHost({
    version,
    token: () => deps().settings.mcpToken(),
    appsFile: () => connectionFiles(deps().paths.userData).apps,
    tools: servedTools,
    call: async (tool, args, caller, signal) => toCallToolResult(await callTool(deps(), tool, args, caller, signal)),
    onStatus: (status) => deps().bridge.push("mcp:status", status),
    onActivity: (activity) => deps().bridge.push("mcp:activity", activity),
  });
}

/** Fails when no port is free: the host's status then says why. */
export async function startMcp({ mcp, settings, paths: { userData } }: Deps): Promise<void> {
  const port = await mcp.start(settings.mcpPort);
  if (port !== settings.mcpPort) {
    // Another program sits where AI apps with the old address send their token. They must be set up anew in any case.
    await settings.newMcpToken();
    await settings.setMcpPort(port);
  }
  const { folder, info, script } = connectionFiles(userData);
  const connection = { url: mcp.url, token: await settings.mcpToken(), launch: launchCommand() };
  await mkdir(folder, { recursive: true });
  await writeText(info, `${JSON.stringify(connection, null, 2)}\n`, { mode: 0o600 }); // it holds the key to every game
  await copyFile(bridgeScript, script).catch(() => {}); // the copy of an earlier start does as well
}

/** How the studio is started when an AI app asks for it: as it was itself, but for what it was told to do just once. */
function launchCommand(): { command: string; args: string[]; env?: { PLUMORA_USER_DATA: string } } {
  const { PLUMORA_USER_DATA } = process.env;
  return {
    command: process.execPath,
    args: process.argv.slice(1, 2),
    ...(PLUMORA_USER_DATA && { env: { PLUMORA_USER_DATA } }),
  };
}
