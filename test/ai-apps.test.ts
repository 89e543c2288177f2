/*
 * Follows one AI app through its whole life with a real studio: it connects over HTTP, writes into
 * a new game that appears on the user's page, and ends its session. A second connection is then
 * left open while the studio quits, to see that its next call fails. The address and token come
 * from a file that exists only once the studio is listening.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { expect, test, vi } from "vitest";
import { press, waitFor } from "./hands.ts";
import { newUser, startStudio } from "./studio.ts";

test("an AI app makes a game while the user watches, and is told so when the studio ends", async () => {
  await using user = await newUser();
  await mkdir(user.userData, { recursive: true });
  // Has to be written before the studio starts, so that it finds the connection for AI apps
  // already switched on.
  await writeFile(join(user.userData, "settings.json"), JSON.stringify({ mcp: { enabled: true } }));
  const { page, quit } = await startStudio(user);
  const file = join(user.userData, "mcp", "connection.json");
  // The read is tried again until it succeeds, because the file may not be there yet when
  // startStudio returns.
  const { url, token } = JSON.parse(await vi.waitFor(() => readFile(file, "utf8")));

  const requestInit = { headers: { Authorization: `Bearer ${token}` } };
  const connect = async () => {
    // The settings page is expected to show "Codex" for this client name, so the two change
    // together.
    const client = new Client({ name: "codex-mcp-client", version: "1" });
    const transport = new StreamableHTTPClientTransport(new URL(url), { requestInit });
    await client.connect(transport as Parameters<Client["connect"]>[0]);
    return { client, transport };
  };
  const { client, transport } = await connect();
  await client.callTool({ name: "new_game", arguments: { title: "Last Light" } });
  const section = { title: "Pitch", body: "A keeper stays when everyone leaves." };
  await client.callTool({ name: "write_concept_section", arguments: section });
  await waitFor(page, section.body);

  await press(page, "Control+,");
  await waitFor(page, "Connected: Codex.");
  await transport.terminateSession();
  await waitFor(page, "Nothing connected yet.");

  // A new client, since the first one's session was ended on purpose. It must be connected before
  // quit, or the last line would not test a connection that the studio itself broke off.
  const { client: later } = await connect();
  expect(await quit()).toBe(0);
  await expect(later.callTool({ name: "list_games" })).rejects.toThrow();
});
