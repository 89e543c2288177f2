// Kills an editing studio again and again and looks for what was lost: npm run torture -- --kills 200
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, installPackages } from "./setup.mjs";

await installPackages();
const kills = Number(process.argv[process.argv.indexOf("--kills") + 1]) || 20;
const folder = await buildProgram(["test/torture/torture.ts", "test/torture/editor.ts"]);
const { torture } = await import(pathToFileURL(join(folder, "torture.js")).href);
const { kills: done, lost, unreadable } = await torture(kills, join(folder, "editor.js"));
console.log(`kills ${done} lost ${lost} unreadable ${unreadable}`);
process.exit(done === kills && lost + unreadable === 0 ? 0 : 1);
