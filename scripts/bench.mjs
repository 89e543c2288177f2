// One line a measure: name, value, unit. Arguments choose by the beginning of a bench's file name: npm run bench -- edits
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, root, setup } from "./setup.mjs";

await setup();
const wanted = process.argv.slice(2);
const names = readdirSync(join(root, "test", "bench"))
  .filter((name) => name.endsWith(".bench.ts"))
  .filter((name) => wanted.length === 0 || wanted.some((start) => name.startsWith(start)));
const folder = await buildProgram(names.map((name) => `test/bench/${name}`));
for (const name of names) {
  const { bench } = await import(pathToFileURL(join(folder, name.replace(/\.ts$/, ".js"))).href);
  await bench((measure, value, unit) => console.log(`${measure} ${Number(value.toPrecision(3))} ${unit}`));
}
