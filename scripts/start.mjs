/*
 * Prepares the build first and then runs its main module within this same process.
 */
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { prepare } from "./setup.mjs";

const build = await prepare();
await import(pathToFileURL(join(build, "main", "main.js")).href);
