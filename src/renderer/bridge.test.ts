import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { afterAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { WindowBridge } from "../main/bridge/window-bridge.ts";
import type { WindowSettings } from "../shared/window-settings.ts";
import { connectBridge } from "./bridge.ts";

vi.stubGlobal("WebSocket", WebSocket);
const main = new WindowBridge();
main.handle("projects:reveal", [String], () => {
  throw new Error("invalid project id");
});
main.handle("projects:list", [() => undefined], () => new Promise(() => {}));
main.push("settings:changed", {} as WindowSettings); // nobody is there yet
let connection: Duplex;
const server = createServer().on("upgrade", (request, socket, head) => {
  connection = socket;
  main.accept(request, socket, head);
});
await once(server.listen(0, "127.0.0.1"), "listening");
const page = connectBridge(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/`, "linux");
afterAll(() => void server.close());

test("a refusal arrives in its words", async () => {
  await expect(page.projects.reveal("?")).rejects.toThrow(
    /^Error invoking remote method 'projects:reveal': Error: invalid project id$/,
  );
});

test("each listener hears of every push until it is detached itself", async () => {
  const listener = vi.fn();
  const detach = page.onSettingsChanged(listener);
  const detachOther = page.onSettingsChanged(listener);
  const push = async (engine: string) => {
    listener.mockClear();
    main.push("settings:changed", { ai: { engine } } as WindowSettings);
    await page.projects.reveal("?").catch(() => {}); // its answer follows the push
    return listener.mock.calls.map(([settings]) => settings.ai.engine);
  };
  expect(await push("codex")).toEqual(["codex", "codex"]);
  detach();
  detach();
  expect(await push("gemini")).toEqual(["gemini"]);
  detachOther();
  expect(await push("claude")).toEqual([]);
});

test("what is too large fails alone, and the calls under way get their answers", async () => {
  const other = page.projects.reveal("?");
  await expect(page.projects.reveal("é".repeat(35_000_000))).rejects.toThrow("This is too large");
  await expect(other).rejects.toThrow("invalid project id");
});

test("a call that is lost with the connection fails, and the next one goes through", async () => {
  const lost = page.projects.list();
  await page.projects.reveal("?").catch(() => {}); // by now the first is on its way too
  connection.destroy();
  await expect(lost).rejects.toThrow("The studio stopped answering.");
  await expect(page.projects.reveal("?")).rejects.toThrow("invalid project id");
});
