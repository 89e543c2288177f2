// Brings whatever the studio needs and doesn't have: its packages, its build, a browser for its window.
// Plain JavaScript on Node alone, since it runs before anything is installed. Quiet when nothing is missing.
import "./node-version.mjs";
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath, pathToFileURL } from "node:url";
import { buildPrograms } from "./build.mjs";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const BUILT_FROM = ["src", "resources", "package.json", "package-lock.json", "vite.config.ts", "scripts/build.mjs"];
const buildFolder = join(root, "build");
const lockFile = join(buildFolder, "lock");
const installed = join(root, "node_modules", ".package-lock.json");

const BEAT_MS = 1000;
/** A lock that nobody has touched for so long was left by a start that was killed. */
const LOCK_LEFT_MS = 10_000;
/** A build that nobody uses stays for so long: another start may be about to use it. */
const BUILD_LEFT_MS = 60_000;
/** On Windows a folder can't be renamed while a virus scanner reads the files that were just written there. */
const SCANNED_MS = 30_000;
/** A build takes less, and the packages more. */
const BUILD_BYTES = 50_000_000;
const isWindows = process.platform === "win32";
const REFUSED = new Set(["EACCES", "EPERM", "EROFS", "EBUSY"]);
const DISK_FULL = "The disk is full. Make room, then start again.";

/** Makes the studio ready to start, and gives the folder of its build. */
export async function prepare() {
  try {
    await installPackages();
    const build = await studioBuild();
    await installBrowser(build);
    return build;
  } catch (error) {
    if (error.code === "ENOSPC") stop(DISK_FULL);
    // A read-only disk is told as a folder that isn't there.
    if (REFUSED.has(error.code) || error.syscall === "mkdir")
      stop(
        `Plumora Engine can't be made ready in "${root}" (${error.message}). Copy it to a folder that you may write to, then start again.`,
      );
    throw error;
  }
}

/**
 * For tests and benches: all that a run starts is the same studio, whatever happens to its source meanwhile. Vitest calls
 * it by this name.
 */
export async function setup() {
  process.env.STUDIO_BUILD ??= await prepare();
}

/** Runs a command in the project's folder, its output shown, and gives its exit code. */
function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: "inherit", ...options });
  if (error) console.error(error.message);
  return status ?? 1;
}

export async function installPackages() {
  if (packagesAreThere()) return;
  const unlock = await lock();
  if (!packagesAreThere()) {
    if (isWindows && hasPackageInUse()) stop("Close Plumora Engine, then start again: its packages are to be renewed.");
    console.log("Installing the studio's packages…");
    const { code, said } = await npmInstall();
    if (/ENOSPC/.test(said) || (code !== 0 && isDiskFull())) {
      rmSync(installed, { force: true }); // npm calls it done, and has left empty files
      stop(DISK_FULL);
    }
    if (code?.code === "ENOENT") {
      stop(
        "npm is missing, which Node.js from https://nodejs.org brings along. Debian has it in a package of its own: npm.",
      );
    }
    if (code !== 0) stop("The packages could not be installed. Why stands above.");
  }
  unlock();
}

async function npmInstall() {
  // Those for building are needed too, whatever NODE_ENV says. Of npm's warnings one is a failure; the others are no news.
  const args = ["ci", "--include=dev", "--no-audit", "--no-fund", "--loglevel=warn"];
  const options = { cwd: root, stdio: ["inherit", "inherit", "pipe"] };
  // Windows starts a ".cmd" by its shell only, for which Node wants one text.
  const npm = isWindows ? spawn(`npm.cmd ${args.join(" ")}`, { ...options, shell: true }) : spawn("npm", args, options);
  let said = "";
  createInterface({ input: npm.stderr }).on("line", (line) => {
    said += `${line}\n`;
    if (!/^npm warn/i.test(line)) console.error(line);
  });
  // Left to itself npm clears up for half a minute, into which the next start would install.
  const giveUp = () => {
    if (isWindows) spawnSync("taskkill", ["/pid", `${npm.pid}`, "/t", "/f"]);
    else npm.kill("SIGKILL");
    process.exit(130);
  };
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"];
  for (const signal of signals) process.on(signal, giveUp);
  const code = await new Promise((ended) => npm.on("error", ended).on("close", ended));
  for (const signal of signals) process.off(signal, giveUp);
  return { code, said };
}

/** Windows deletes no library that a program has loaded: npm would remove the other packages and then fail. */
function hasPackageInUse() {
  const packages = join(root, "node_modules");
  const files = existsSync(packages) ? readdirSync(packages, { recursive: true }) : [];
  return files.some((file) => /\.(node|dll)$/.test(file) && isBusy(join(packages, file)));
}

function isBusy(file) {
  try {
    closeSync(openSync(file, "r+"));
    return false;
  } catch (error) {
    return error.code === "EBUSY";
  }
}

/** npm notes what it installed beside the packages; the lock says what belongs there. */
function packagesAreThere() {
  const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
  let there;
  try {
    there = JSON.parse(readFileSync(installed, "utf8")).packages;
  } catch {
    return false; // nothing was installed yet, or not to its end
  }
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => path === "" || optional || there[path]?.version === version,
  );
}

/** Two starts at once would install into each other's files: the second waits here until the first is done. */
async function lock() {
  mkdirSync(buildFolder, { recursive: true });
  for (let told = false; ; await wait(200)) {
    try {
      writeFileSync(lockFile, "", { flag: "wx" });
      break;
    } catch (error) {
      if (error.code !== "EEXIST") throw error;
    }
    const touched = statSync(lockFile, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - touched > LOCK_LEFT_MS) rmSync(lockFile, { force: true });
    else if (!told) console.log("Waiting for another start, which is installing the studio's packages…");
    told = true;
  }
  const beat = setInterval(() => utimesSync(lockFile, new Date(), new Date()), BEAT_MS);
  const unlock = () => {
    clearInterval(beat);
    rmSync(lockFile, { force: true });
  };
  process.once("exit", unlock);
  return () => {
    process.off("exit", unlock);
    unlock();
  };
}

/**
 * The folder of a build from the source as it is now. Every state of the source has one of its own, which never changes:
 * a studio that runs keeps its files, whatever is built beside it.
 */
async function studioBuild() {
  const folder = join(buildFolder, sourceStamp());
  if (!existsSync(folder)) {
    console.log("Building the studio…");
    const made = newFolder("studio");
    if (/[#?]/.test(root)) stop(`The studio can't be built in "${root}": the folder's path has a "#" or "?" in it.`);
    // By itself: in the environment of the tests, React would come with all its checks for developers.
    const env = { ...process.env, NODE_ENV: "production" };
    const code = run(process.execPath, [join(root, "scripts", "build.mjs"), made], { env });
    if (code !== 0) stop(isDiskFull() ? DISK_FULL : "The studio couldn't be built. Why stands above.");
    try {
      await moveFolder(made, folder); // only now, so that a build cut short is made again
    } catch (error) {
      if (!existsSync(folder)) throw error;
      rmSync(made, { recursive: true }); // another start was faster
    }
  }
  use(folder);
  return folder;
}

/** Whoever builds tells it by a crash alone, and npm not always. */
function isDiskFull() {
  const { bavail, bsize } = statfsSync(buildFolder);
  return bavail * bsize < BUILD_BYTES;
}

async function moveFolder(from, to) {
  for (const start = Date.now(); ; await wait(200)) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!isWindows || !REFUSED.has(error.code) || Date.now() - start > SCANNED_MS) throw error;
    }
  }
}

/** Builds TypeScript files into programs for Node and gives the folder they are in, which is this process's own. */
export async function buildProgram(files) {
  const folder = newFolder("program");
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  await buildPrograms(files, folder);
  return folder;
}

function newFolder(name) {
  removeOldBuilds();
  const folder = mkdtempSync(join(buildFolder, `${name}-`));
  chmodSync(folder, 0o755); // who prepares the studio needn't be who uses it
  mkdirSync(join(folder, "users"));
  use(folder);
  return folder;
}

/** Notes in a folder of the build that this process needs it, for as long as it runs. */
function use(folder) {
  try {
    writeFileSync(join(folder, "users", `${process.pid}`), "");
  } catch {
    // Another user's build, or a full disk: the studio starts all the same.
  }
}

function removeOldBuilds() {
  mkdirSync(buildFolder, { recursive: true });
  for (const entry of readdirSync(buildFolder, { withFileTypes: true })) {
    const folder = join(buildFolder, entry.name);
    if (!entry.isDirectory() || isUsed(folder)) continue;
    const old = `${folder}-old`;
    try {
      renameSync(folder, old); // first, or a start that is killed here leaves half a build that looks like a whole one
      rmSync(old, { recursive: true });
    } catch {
      // Somebody uses it after all, or removes it too. It isn't worth a start that fails.
    }
  }
}

function isUsed(folder) {
  const users = join(folder, "users");
  const pids = existsSync(users) ? readdirSync(users) : [];
  const times = [folder, ...pids.map((pid) => join(users, pid))].map(
    (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0,
  );
  return Date.now() - Math.max(...times) < BUILD_LEFT_MS || pids.some(isRunning);
}

function isRunning(pid) {
  try {
    return process.kill(Number(pid), 0);
  } catch (error) {
    return error.code === "EPERM"; // it runs, as another user
  }
}

function sourceStamp() {
  const hash = createHash("sha256");
  const add = (path) => {
    const file = statSync(join(root, path));
    if (file.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) add(`${path}/${name}`);
    else hash.update(`${path}:${file.size}:${file.mtimeMs}\n`);
  };
  for (const path of BUILT_FROM) add(path);
  return hash.digest("hex").slice(0, 16);
}

async function installBrowser(build) {
  const { findBrowser, noBrowser } = await import(pathToFileURL(join(build, "main", "browser.js")).href);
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
