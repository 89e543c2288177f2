// Makes the README's picture anew: the studio as it looks now, with a game that its stand-ins have made.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, root, setup } from "./setup.mjs";

await setup();
const built = await buildProgram(["test/picture.ts", "test/engine/godot.ts"]);
const { takePicture } = await import(pathToFileURL(join(built, "picture.js")).href);
writeFileSync(join(root, "docs", "studio.webp"), await takePicture(join(root, "test"), built));
process.exit();
