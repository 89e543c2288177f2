// Starts a release: it is the "start.mjs" in its folder.
import "./node-version.mjs";
import { spawnSync } from "node:child_process";
import { fileURLToPath } from "node:url";

if (process.platform === "darwin") {
  // macOS marks all that a browser has downloaded, and loads no library that bears the mark.
  const packages = fileURLToPath(new URL("node_modules", import.meta.url));
  const mark = "com.apple.quarantine";
  const isMarked = spawnSync("xattr", ["-p", mark, packages]).status === 0;
  if (isMarked) spawnSync("xattr", ["-dr", mark, packages]);
}

await import("./build/studio/main/main.js");
