// Brings whatever the studio needs and doesn't have: its packages, its build, a browser for its window.
// Plain JavaScript on Node alone, since it runs before anything is installed. Quiet when nothing is missing.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const BUILT_FROM = ["src", "resources", "package.json", "package-lock.json", "vite.config.ts", "scripts/setup.mjs"];
const buildFolder = join(root, "build");
const stampFile = join(buildFolder, "stamp");
const lockFile = join(buildFolder, "lock");
const configFile = join(root, "vite.config.ts");

export async function prepare() {
  if (!packagesAreThere() || !isBuilt()) {
    await lock();
    installPackages();
    await build();
    rmSync(lockFile);
  }
  await installBrowser();
}

/** Vitest calls it by this name: a build in the middle of the tests would take the studio's files away under them. */
export const setup = prepare;

/** Two starts at once would install and build into each other's files: the second waits until the first is done. */
async function lock() {
  mkdirSync(buildFolder, { recursive: true });
  for (let told = false; ; ) {
    try {
      return writeFileSync(lockFile, `${process.pid}`, { flag: "wx" });
    } catch (error) {
      if (error.code !== "EEXIST") throw error;
    }
    if (isLocked()) {
      if (!told) console.log("Waiting for another start, which is preparing the studio…");
      told = true;
      await wait(200);
    } else {
      rmSync(lockFile, { force: true });
    }
  }
}

/** False when whoever locked is done, or was killed before it was. */
function isLocked() {
  try {
    return process.kill(Number(readFileSync(lockFile, "utf8")), 0);
  } catch {
    return false;
  }
}

/** Runs a command in the project's folder, its output shown, and gives its exit code. */
export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: "inherit", ...options });
  if (error) console.error(error.message);
  return status ?? 1;
}

/** A package's own command, without npm's half second in front of it. */
export function runPackage(name, bin, args, options) {
  return run(process.execPath, [join(root, "node_modules", name, bin), ...args], options);
}

function installPackages() {
  if (packagesAreThere()) return;
  console.log("Installing the studio's packages…");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  const code = run(npm, ["ci", "--no-audit", "--no-fund", "--loglevel=error"], { shell: process.platform === "win32" });
  if (code !== 0) stop("The packages could not be installed. Check the connection to the network, then try again.");
}

/** npm notes what it installed beside the packages; the lock says what belongs there. */
function packagesAreThere() {
  const noted = join(root, "node_modules", ".package-lock.json");
  if (!existsSync(noted)) return false;
  const installed = JSON.parse(readFileSync(noted, "utf8")).packages;
  const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => path === "" || optional || installed[path]?.version === version,
  );
}

function isBuilt() {
  if (!existsSync(join(root, "src"))) return true; // an installed studio comes built
  return existsSync(stampFile) && readFileSync(stampFile, "utf8") === sourceStamp();
}

async function build() {
  if (isBuilt()) return;
  console.log("Building the studio…");
  const stamp = sourceStamp();
  const vite = await import("vite");
  await vite.build({ configFile, logLevel: "warn" });
  await buildProgram("main", ["src/main/app/main.ts", "src/main/desktop/browser.ts"]);
  writeFileSync(stampFile, stamp); // last, so that a build cut short is made again
}

/** Builds TypeScript files into programs for Node and gives the folder they are in. */
export async function buildProgram(name, files) {
  const vite = await import("vite");
  const outDir = join(buildFolder, name);
  const rollupOptions = { input: files.map((file) => join(root, file)) };
  await vite.build({ configFile, logLevel: "warn", build: { ssr: true, outDir, rollupOptions } });
  return outDir;
}

function sourceStamp() {
  const hash = createHash("sha256");
  const add = (path) => {
    const file = statSync(join(root, path));
    if (file.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) add(`${path}/${name}`);
    else hash.update(`${path}:${file.size}:${file.mtimeMs}\n`);
  };
  for (const path of BUILT_FROM) add(path);
  return hash.digest("hex");
}

async function installBrowser() {
  const { findBrowser, noBrowser } = await import("../build/main/browser.js");
  if (findBrowser()) return;
  if (!process.env.PLUMORA_BROWSER && process.getuid?.() === 0 && existsSync("/etc/debian_version")) {
    console.log("Installing Chromium, which shows the studio's window…");
    const quiet = {
      stdio: ["ignore", "ignore", "inherit"],
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    };
    run("apt-get", ["update", "-qq"], quiet);
    run("apt-get", ["install", "-y", "-qq", "chromium"], quiet);
    if (findBrowser()) return;
  }
  stop(noBrowser());
}

function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
