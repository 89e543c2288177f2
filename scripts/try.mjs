// The whole studio without an account, an AI plan or a download: stand-ins play the account's server, the AI and the game
// engine. What is made is kept for the next time, apart from the real studio's data: npm run try, or npm run try -- --new
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, prepare, root } from "./setup.mjs";

const build = await prepare();
const standIns = await buildProgram(["test/stand-ins.ts", "test/engine/godot.ts"]);
const { startStandIns } = await import(pathToFileURL(join(standIns, "stand-ins.js")).href);
const started = await startStandIns({
  folder: join(root, "vendor", "try"),
  anew: process.argv.includes("--new"),
  tests: join(root, "test"),
  built: standIns,
});
if ("message" in started) {
  console.log(started.message);
  process.exit(started.answers ? 0 : 1);
}
const { findBrowser } = await import(pathToFileURL(join(build, "main", "browser.js")).href);
Object.assign(process.env, started.env, { GODOT_BROWSER: findBrowser() });
console.log("Sign in as anybody. The AI makes one game, whatever you say, and tells you what to say next.");
await import(pathToFileURL(join(build, "main", "main.js")).href);
