/*
 * Checks how AI apps reach the running studio over MCP, through the bridge script on standard
 * input and output or directly over HTTP, and what happens when the studio restarts, changes its
 * token or is replaced on its port. With the bridge, startMcp leaves an info file and a script,
 * connect runs that script as a child process, and ask calls tools through it. Over HTTP, greet
 * opens sessions with the current token and restart swaps deps.mcp for a new object, so sessions
 * from before it are refused. Most checks read the text of a tool's answer, then the titles of the
 * games, to see which game a call really changed. Order matters throughout: the steps between a
 * restart and the next greeting decide whether an app must call open_game again.
 */
import { once } from "node:events";
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { expect, test, vi } from "vitest";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import type { Deps } from "../app/deps.ts";
import { type SmallStudio, smallStudio } from "../handlers/testing/small-studio.ts";
import { bridgeScript, connectionFiles, mcpWithTools, startMcp } from "./connection.ts";
import { refusalOf } from "./entrance.ts";

/** An AI app that only knows programs, with the studio's bridge set up as one. */
async function connect(
  { deps }: SmallStudio,
  client = new Client({ name: "claude-ai", version: "1" }),
): Promise<Client> {
  const { info, script } = connectionFiles(deps.paths.userData);
  // The bridge runs under the same Node as the tests and learns from the environment variable
  // where the info file is. It gets neither address nor token as an argument.
  await client.connect(
    new StdioClientTransport({ command: process.execPath, args: [script], env: { PLUMORA_MCP_INFO: info } }),
  );
  return client;
}

async function ask(client: Client, tool: string, input = {}): Promise<string> {
  // Only the first piece of content counts, and an answer without any gives an empty string. A
  // tool's refusal is text as well, so tests match it like any other answer.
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
  const sign = join(folder, "started");
  const program = join(folder, "studio.cjs");
  // This stands in for the studio: when started, it writes its own arguments, joined by commas,
  // into the sign file. The file's existence shows that it ran, its content what it was started
  // with.
  await writeFile(program, `require("fs").writeFileSync(${JSON.stringify(sign)}, process.argv.slice(2).join())`);
  // Set before startMcp, so that the bridge later starts this program and not the test runner.
  process.argv = [process.execPath, program, "--new"];
  await startMcp(studio.deps);
  // The info file holds the token, so only its owner may read or write it. The mask drops the file
  // type bits: 0o100600 becomes 0o600. Windows doesn't keep such modes.
  if (process.platform !== "win32") expect((await stat(info)).mode & 0o777).toBe(0o600);
  expect(await readFile(script, "utf8")).toContain("PLUMORA_MCP_INFO");

  const client = await connect(studio);
  expect((await client.listTools()).tools.at(-1)?.name).toBe("read_more");
  expect(await ask(client, "rename_game", { title: "Dusk" })).toBe('Named the game "Dusk".');
  expect(mcp.status().clients).toEqual(["Claude"]);

  // The client and its bridge process stay the same from here on, so the next answer shows that
  // the bridge doesn't depend on the token it first read.
  await settings.newMcpToken();
  await startMcp(studio.deps);
  expect(await ask(client, "find", { query: "keeper" })).toMatch(/^keeper/);

  // Now it is closed. What was started is started again, and leaves a sign.
  const port = settings.mcpPort;
  await mcp.stop();
  // Not awaited yet: the answer can only come once the studio listens again two steps further
  // down, so waiting here would never end.
  const answer = ask(client, "find", { query: "keeper" });
  // Reading fails until the sign exists, and waitFor tries again. The empty text means the program
  // was started without arguments: "--new" from above wasn't passed on.
  await vi.waitFor(async () => expect(await readFile(sign, "utf8")).toBe(""));
  // The same port as before, so the address the bridge knows still holds for the call that is
  // waiting.
  await mcp.start(port);
  expect(await answer).toMatch(/^keeper/);

  await client.close();
  await vi.waitFor(() => expect(mcp.status().clients).toEqual([])); // it has said goodbye
});

test("an app that first asks for a newer protocol hears at once that there is none, and starts no studio", async () => {
  const app = new StdioClientTransport({ command: process.execPath, args: [bridgeScript] });
  // The listener is set before the app starts, so the answer can't arrive unheard.
  const answer = new Promise((heard) => {
    app.onmessage = heard;
  });
  await app.start();
  // Sent over the bare transport, because a Client would begin with its own greeting. The code
  // expected below, -32601, is JSON-RPC's "method not found".
  await app.send({ jsonrpc: "2.0", id: 1, method: "server/discover" });
  expect(await answer).toMatchObject({ id: 1, error: { code: -32601 } });
  await app.close();
});

test("an app that has opened a game doesn't change another one once the studio was started anew", async () => {
  await using studio = await smallStudio({ shown: smallGame, light: smallGame });
  const { settings, sessions } = studio.deps;
  await startMcp(studio.deps);
  const client = await connect(studio);
  await ask(client, "open_game", { game: "light" });
  await settings.newMcpToken();
  await startMcp(studio.deps);
  // The bridge outlives the studio's new start, but the opened game doesn't carry over silently.
  // Without the refusal, this title could land on "shown", which the last check finds unchanged.
  expect(await ask(client, "rename_game", { title: "Dusk" })).toMatch(/call open_game again/);
  await ask(client, "open_game", { game: "light" });
  await ask(client, "rename_game", { title: "Dusk" });
  const titles = ["shown", "light"].map(async (id) => (await sessions.session(id)).design.title);
  expect(await Promise.all(titles)).toEqual([smallGame.title, "Dusk"]);
  await client.close();
});

/** An app that greets the studio, or comes back with an earlier session. */
async function greet(deps: Deps, name = "codex-mcp-client", sessionId?: string): Promise<Client> {
  const client = new Client({ name, version: "1" });
  const requestInit = { headers: { Authorization: `Bearer ${await deps.settings.mcpToken()}` } };
  const transport = new StreamableHTTPClientTransport(new URL(deps.mcp.url ?? ""), { requestInit, sessionId });
  // An earlier session is named in one bare request, which the studio refuses, since it no longer
  // knows it. The refusal is the point: it tells the studio that this app is back. The client
  // returned here was never connected, so callers must greet again for one they can ask.
  if (sessionId) {
    await transport.start();
    await expect(transport.send({ jsonrpc: "2.0", id: 1, method: "tools/list" })).rejects.toThrow(/connect again/);
    return client;
  }
  await client.connect(transport as Parameters<Client["connect"]>[0]);
  return client;
}

/**
 * Stopping comes first, so that the port is free again. Tests have to read deps.mcp afterwards, as
 * an mcp taken out of deps earlier would be the stopped one.
 */
async function restart(deps: Deps): Promise<void> {
  await deps.mcp.stop();
  deps.mcp = mcpWithTools("1.2.3", () => deps);
  await startMcp(deps);
}

const sessionOf = ({ transport }: Client) => (transport as StreamableHTTPClientTransport).sessionId;

test("an app that connects over HTTP opens its game again after a new start, and a fresh one follows the window", async () => {
  await using studio = await smallStudio({ shown: smallGame, light: smallGame });
  const { deps } = studio;
  await startMcp(deps);
  const client = await greet(deps);
  await ask(client, "open_game", { game: "light" });
  const another = await greet(deps);
  await ask(another, "get_design"); // it has opened none
  await restart(deps);
  // This app had opened no game, so its return leaves nothing to settle, and the next fresh app
  // isn't held up.
  await greet(deps, "codex-mcp-client", sessionOf(another));
  expect(await ask(await greet(deps, "gemini-cli"), "rename_game", { title: "Shown" })).toBe('Named the game "Shown".');

  // This one had opened "light". Only apps of its own name are held up by that: "claude-code" may
  // rename at once, while the next "codex-mcp-client" is refused.
  await greet(deps, "codex-mcp-client", sessionOf(client));
  expect(await ask(await greet(deps, "claude-code"), "rename_game", { title: "Window" })).toBe(
    'Named the game "Window".',
  );
  const back = await greet(deps);
  expect(await ask(back, "rename_game", { title: "Wrong" })).toMatch(/call open_game again/);
  await restart(deps); // it still hasn't said which game it means
  await greet(deps, "codex-mcp-client", sessionOf(back));
  const again = await greet(deps);
  expect(await ask(again, "rename_game", { title: "Wrong" })).toMatch(/call open_game again/);
  // Another of the same name can't be told from it: it may be the one that goes on.
  expect(await ask(await greet(deps), "rename_game", { title: "Wrong" })).toMatch(/call open_game again/);
  await ask(again, "open_game", { game: "light" });
  // By now "again" has said which game it means, so the late return of the old session must not
  // raise the doubt a second time. The fresh app after it gets through and renames "shown".
  await greet(deps, "codex-mcp-client", sessionOf(client)); // some listen again only after a while
  expect(await ask(await greet(deps), "rename_game", { title: "Fresh" })).toBe('Named the game "Fresh".');
  await ask(again, "rename_game", { title: "Dusk" });
  const titles = ["shown", "light"].map(async (id) => (await deps.sessions.session(id)).design.title);
  expect(await Promise.all(titles)).toEqual(["Fresh", "Dusk"]);
});

test.each([
  ["name their session", true],
  ["greet anew, as some do once the studio was away for some seconds", false],
])("of two apps with one name each says itself which game it means after a new start: they %s", async (_, named) => {
  await using studio = await smallStudio({ shown: smallGame, light: smallGame, dusk: smallGame });
  const { deps } = studio;
  await startMcp(deps);
  const apps = await Promise.all([greet(deps), greet(deps)]);
  // One after the other, the first app opens "light" and the second "dusk", so two apps of one
  // name are owed a game after the restart.
  for (const [index, app] of apps.entries()) await ask(app, "open_game", { game: ["light", "dusk"][index] });
  await restart(deps);
  if (named) for (const app of apps) await greet(deps, "codex-mcp-client", sessionOf(app));
  const first = await greet(deps);
  await ask(first, "open_game", { game: "light" });
  await ask(first, "rename_game", { title: "Light" });
  const second = await greet(deps);
  // The first app's open_game settles one of the two, so the second is still refused. Once it has
  // opened "dusk", none is left, and a third of that name counts as fresh.
  expect(await ask(second, "rename_game", { title: "Wrong" })).toMatch(/call open_game again/);
  await ask(second, "open_game", { game: "dusk" });
  expect(await ask(await greet(deps), "rename_game", { title: "Fresh" })).toBe('Named the game "Fresh".');
});

test("a studio whose port was taken meanwhile listens on the next one, with a new token", async () => {
  await using studio = await smallStudio({ light: smallGame });
  const { settings, mcp, paths } = studio.deps;
  await startMcp(studio.deps);
  const [port, token] = [settings.mcpPort, await settings.mcpToken()];
  await mcp.stop();
  const other = createServer().listen(port, "127.0.0.1");
  // The port has to be really taken before the studio tries it, or the studio could get it back.
  await once(other, "listening");
  await startMcp(studio.deps);
  const connection = JSON.parse(await readFile(connectionFiles(paths.userData).info, "utf8"));
  expect(connection).toMatchObject({ url: mcp.url, token: await settings.mcpToken() });
  // Higher rather than exactly one more, since the next port may be taken as well.
  expect([settings.mcpPort > port, connection.token === token]).toEqual([true, false]);
  // Starting again without a conflict keeps the token, so apps that already have it go on working.
  await startMcp(studio.deps);
  expect(await settings.mcpToken()).toBe(connection.token);
  other.close();
});

const ANOTHER = /Another program answers at http:\/\/127.0.0.1:\d+\/mcp, or an older Plumora Engine/;

test.each<[string, (studio: SmallStudio, asked: IncomingMessage, answer: ServerResponse) => unknown, RegExp?]>([
  ["says yes to everything", (_, _asked, answer) => answer.end("{}"), ANOTHER],
  [
    "answers as the studio did before it could prove itself",
    (_, _asked, answer) => answer.writeHead(401).end("Wrong or missing token."),
    ANOTHER,
  ],
  [
    "has the studio itself answer, which listens on another port",
    ({ deps }, { method, headers }, answer) => {
      // The relay passes on a genuine answer from the studio, but one given for another port than
      // the app asked. It must not count as proof here.
      const passed = request(deps.mcp.url ?? "", { method, headers }, (real) => {
        answer.writeHead(real.statusCode ?? 0, real.headers);
        real.pipe(answer);
      });
      passed.end();
    },
    ANOTHER,
  ],
  [
    "takes the port over from a studio that has just proved itself",
    async ({ deps }, asked, answer) => {
      const refusal = await refusalOf(asked, { token: () => deps.settings.mcpToken(), agentToken: "another" });
      // The headers are what the studio itself would give for this request. Closing the connection
      // means that a token sent afterwards would have to go over a new one, to whoever listens by
      // then.
      answer.writeHead(401, { ...refusal?.headers, Connection: "close" }).end();
    }, // to the app, the studio is still starting
  ],
])("who listens where the studio was gets no token: one that %s", async (_, answer, words) => {
  await using studio = await smallStudio({ light: smallGame });
  await startMcp(studio.deps);
  const { info } = connectionFiles(studio.deps.paths.userData);
  // One entry for each request, undefined where it carried no Authorization header.
  const seen: (string | undefined)[] = [];
  const impostor = createServer((asked, response) => {
    seen.push(asked.headers.authorization);
    void answer(studio, asked, response);
  }).listen(0, "127.0.0.1");
  await once(impostor, "listening");
  const url = `http://127.0.0.1:${(impostor.address() as AddressInfo).port}/mcp`;
  await writeFile(
    info,
    JSON.stringify({ ...JSON.parse(await readFile(info, "utf8")), url, launch: { command: "no" } }),
  );
  const client = new Client({ name: "claude-ai", version: "1" });
  // The catch is attached at once, so a failure during the waiting below is never unhandled. It
  // turns the error into its message for the match.
  const failed = connect(studio, client).catch(({ message }: Error) => message);
  // Without expected words the bridge doesn't give up. Three requests then show that it kept
  // asking after the first answers, still without sending the token.
  if (words) expect(await failed).toMatch(words);
  else await vi.waitFor(() => expect(seen.length).toBeGreaterThan(2));
  expect(seen.filter(Boolean)).toEqual([]);
  await client.close();
  impostor.close();
});
