import { prepare } from "./setup.mjs";

await prepare();
await import("../build/main/main.js");
