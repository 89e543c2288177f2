// Kills studios again and again and looks for what was lost. One that edits a game: npm run torture -- --kills 200
// And three computers that keep one game in step through the account: npm run torture -- --sync 200
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, installPackages } from "./setup.mjs";

await installPackages();
const given = (name) => Number(process.argv[process.argv.indexOf(name) + 1]) || 0;
const program = (folder, name) => import(pathToFileURL(join(folder, name)).href);

if (process.argv.includes("--sync")) {
  const folder = await buildProgram(["test/torture/sync.ts", "test/torture/computer.ts"]);
  const { tortureSync } = await program(folder, "sync.js");
  const { kills, steps, lost, differing } = await tortureSync(given("--sync") || 60, join(folder, "computer.js"));
  console.log(`kills ${kills} steps ${steps} lost ${lost} differing ${differing}`);
  process.exit(lost + differing === 0 ? 0 : 1);
}

const wanted = given("--kills") || 20;
const folder = await buildProgram(["test/torture/torture.ts", "test/torture/editor.ts"]);
const { torture } = await program(folder, "torture.js");
const { kills, lost, unreadable } = await torture(wanted, join(folder, "editor.js"));
console.log(`kills ${kills} lost ${lost} unreadable ${unreadable}`);
process.exit(kills === wanted && lost + unreadable === 0 ? 0 : 1);
