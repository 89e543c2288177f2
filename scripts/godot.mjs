// For computers that can't have the game engine's editor: puts a stand-in where the studio looks for it. It imports,
// exports and plays games, in the engine's build for the web: npm run godot
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, installPackages, root } from "./setup.mjs";

await installPackages();
const folder = await buildProgram(["test/engine/install.ts", "test/engine/godot.ts"]);
const { installGodot } = await import(pathToFileURL(join(folder, "install.js")).href);
console.log(`The stand-in is ${await installGodot(join(root, "vendor", "godot"), undefined, folder)}`);
process.exit();
