/*
 * Reads the bundle back with a ZIP reader that isn't the studio's own, so the archive's layout
 * isn't only checked against itself. A second archive then replaces the first in the same
 * temporary folder and tries odd names, empty content and the checksum.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import extract from "extract-zip"; // comes with the browser's driver
import { expect, test } from "vitest";
import { makeMcpb, zip } from "./mcpb.ts";

test("the bundle unpacks into a script and a manifest that names the tools", async () => {
  const folder = await mkdtemp(join(tmpdir(), "bundle-"));
  const archive = join(folder, "a.zip");
  const bundle = { bridge: Buffer.from("// é"), connectionFile: "/data/mcp/connection.json", version: "1.2.3" };
  await writeFile(archive, makeMcpb(bundle));
  await extract(archive, { dir: folder });
  expect(await readFile(join(folder, "server", "index.js"), "utf8")).toBe("// é");
  const { version, server, tools } = JSON.parse(await readFile(join(folder, "manifest.json"), "utf8"));
  expect([version, server.mcp_config.env]).toEqual(["1.2.3", { PLUMORA_MCP_INFO: "/data/mcp/connection.json" }]);
  const names = tools.map(({ name }: { name: string }) => name);
  expect(names).toContain("open_game");
  expect(names).not.toContain("ask_user");

  // The backslash has to become a folder, and an empty file has to survive. "check" is packed
  // alone further down, so its header begins at byte 0: a mark of four bytes and five fields of
  // two put the checksum at 14.
  const entries = [
    { name: "ä\\ö.txt", data: "" },
    { name: "check", data: "123456789" },
  ];
  await writeFile(archive, zip(entries));
  await extract(archive, { dir: folder });
  expect(await readFile(join(folder, "ä", "ö.txt"), "utf8")).toBe("");
  // The sum that every description of this checksum gives for these nine digits; the reader above doesn't look at it.
  expect(zip(entries.slice(1)).readUInt32LE(14)).toBe(0xcbf43926);
  await rm(folder, { recursive: true });
});
