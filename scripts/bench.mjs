// One line a measure: name, value, unit. Arguments choose by the beginning of a bench's file name: npm run bench -- edits
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { prepare, root } from "./setup.mjs";

await prepare();
const vite = await import("vite");
const wanted = process.argv.slice(2);
const names = readdirSync(join(root, "test", "bench"))
  .filter((name) => name.endsWith(".bench.ts"))
  .filter((name) => wanted.length === 0 || wanted.some((start) => name.startsWith(start)));
const outDir = join(root, "build", "bench");
await vite.build({
  root,
  configFile: join(root, "vite.config.ts"),
  logLevel: "warn",
  build: { outDir, ssr: true, rollupOptions: { input: names.map((name) => join(root, "test", "bench", name)) } },
});
for (const name of names) {
  const { bench } = await import(pathToFileURL(join(outDir, name.replace(/\.ts$/, ".js"))).href);
  await bench((measure, value, unit) => console.log(`${measure} ${Number(value.toPrecision(3))} ${unit}`));
}
process.exit(0);
