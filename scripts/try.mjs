// The whole studio without an account, an AI plan or a download: stand-ins play the account's server, the AI and the game
// engine. What is made is kept for the next time, apart from the real studio's data: npm run try, or npm run try -- --new
import { rmSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, prepare, root } from "./setup.mjs";

const build = await prepare();
const standIns = await buildProgram(["test/stand-ins.ts", "test/engine/godot.ts"]);
const folder = join(root, "vendor", "try");
if (process.argv.includes("--new")) rmSync(folder, { recursive: true, force: true });

const { startStandIns } = await import(pathToFileURL(join(standIns, "stand-ins.js")).href);
Object.assign(process.env, await startStandIns(folder, join(root, "test"), standIns));
console.log("Sign in as anybody. The AI makes one game, whatever you say, and tells you what to say next.");
if (process.platform !== "win32") console.log("Play it in the studio: the engine's stand-in opens no window.");
await import(pathToFileURL(join(build, "main", "main.js")).href);
