import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

const shared = fileURLToPath(new URL(".", import.meta.url));

/** The rooms as ARCHITECTURE.md lists them, from the ground up. */
function floors(): string[] {
  const page = readFileSync(`${shared}../../ARCHITECTURE.md`, "utf8");
  const list = page.slice(page.indexOf("\n  shared/"), page.indexOf("\n  main/"));
  return Array.from(list.matchAll(/^ {4}(\w+)\//gm), ([, room]) => room as string);
}

test("every room stands on rooms that the list of them names before it", () => {
  const order = floors();
  const files = readdirSync(shared, { recursive: true, encoding: "utf8" }).map((file) => file.replaceAll("\\", "/"));
  const wrong = files.flatMap((file) => {
    const room = file.split("/")[0] as string;
    if (!/\/.*\.ts$/.test(file) || /\.test\.ts$|(^|\/)testing\//.test(file)) return [];
    if (!order.includes(room)) return [`${room}/ isn't in the list`];
    const text = readFileSync(shared + file, "utf8");
    const used = Array.from(text.matchAll(/from "(?:\.\.\/)+(\w+)\//g), ([, name]) => name as string);
    return used.filter((name) => order.indexOf(name) > order.indexOf(room)).map((name) => `${file} uses ${name}/`);
  });
  expect(wrong).toEqual([]);
});
