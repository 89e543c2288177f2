import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, test, vi } from "vitest";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { type SmallStudio, smallStudio } from "../handlers/testing/small-studio.ts";
import { connectionFiles, startMcp } from "./connection.ts";

/** An AI app that only knows programs, with the studio's bridge set up as one. */
async function connect({ deps }: SmallStudio, name = "claude-ai"): Promise<Client> {
  const { info, script } = connectionFiles(deps.paths.userData);
  const client = new Client({ name, version: "1" });
  await client.connect(
    new StdioClientTransport({ command: process.execPath, args: [script], env: { PLUMORA_MCP_INFO: info } }),
  );
  return client;
}

async function ask(client: Client, tool: string, input = {}): Promise<string> {
  const { content } = await client.callTool({ name: tool, arguments: input });
  return (content as { text: string }[])[0]?.text ?? "";
}

test("apps reach the studio through a program too, also after a new token, a new start, and when it isn't running", async () => {
  await using studio = await smallStudio({ light: smallGame });
  const { settings, mcp, paths } = studio.deps;
  const { info, script, folder } = connectionFiles(paths.userData);
  // Whatever the folders around it say of modules, the copy runs.
  await mkdir(folder);
  await writeFile(join(paths.userData, "package.json"), '{"type":"module"}');
  await startMcp(studio.deps);
  if (process.platform !== "win32") expect((await stat(info)).mode & 0o777).toBe(0o600);
  expect(await readFile(script, "utf8")).toContain("PLUMORA_MCP_INFO");

  const client = await connect(studio);
  expect((await client.listTools()).tools.at(-1)?.name).toBe("read_more");
  expect(await ask(client, "rename_game", { title: "Dusk" })).toBe('Named the game "Dusk".');
  expect(mcp.status().clients).toEqual(["Claude"]);

  await settings.newMcpToken();
  await startMcp(studio.deps);
  expect(await ask(client, "find", { query: "keeper" })).toMatch(/^keeper/);

  // Now it is closed. What is told to start it leaves a sign.
  const port = settings.mcpPort;
  await mcp.stop();
  const sign = join(folder, "started");
  const launch = {
    command: process.execPath,
    args: ["-e", `require("fs").writeFileSync(${JSON.stringify(sign)}, "")`],
  };
  await writeFile(info, JSON.stringify({ ...JSON.parse(await readFile(info, "utf8")), launch }));
  const answer = ask(client, "find", { query: "keeper" });
  await vi.waitFor(() => stat(sign), { timeout: 5000 });
  await mcp.start(port);
  expect(await answer).toMatch(/^keeper/);

  await client.close();
  await vi.waitFor(() => expect(mcp.status().clients).toEqual([]), { timeout: 5000 }); // it has said goodbye
});
