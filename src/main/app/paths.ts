import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { projectsDirOverride } from "./environment.ts";

export const APP_NAME = "Plumora Engine";

export type AppPaths = {
  /** The files that are copied into every game's Godot project. */
  runtimeDir: string;
  godotBase: string;
  defaultProjectsDir: string;
  userData: string;
  /** A library for the engine on a Mac. It may be missing, as it is in this source: the engine then does without it. */
  background: string | null;
};

/** The build that this program belongs to: its own folder and the page's stand side by side in it. */
const buildFolder = dirname(dirname(fileURLToPath(import.meta.url)));
export const pageFolder = join(buildFolder, "page");
/** What a thread for pictures runs. */
export const pictureProgram = join(buildFolder, "main", "pictures.js");
/** The folder that holds the builds, the resources and the package. */
export const appFolder = dirname(dirname(buildFolder));

/** What this copy's package says of it. */
type OwnPackage = {
  version: string;
  publisher?: unknown;
  /** Written into releases alone. What lies around a studio tells nothing: people unpack one anywhere. */
  isRelease?: boolean;
};

export const ownPackage = readPackage();
export const isPackaged = ownPackage.isRelease === true;

function readPackage(): OwnPackage {
  try {
    return JSON.parse(readFileSync(join(appFolder, "package.json"), "utf8"));
  } catch {
    return { version: "" }; // a developer's tool, built in a folder of its own
  }
}

/** Where this system keeps its programs' data. */
export function applicationData(): string {
  const home = homedir();
  if (process.platform === "win32") return process.env.APPDATA || join(home, "AppData", "Roaming");
  if (process.platform === "darwin") return join(home, "Library", "Application Support");
  return process.env.XDG_CONFIG_HOME || join(home, ".config");
}

export function appPaths(userData: string): AppPaths {
  const paths = defaultAppPaths(userData);
  return { ...paths, defaultProjectsDir: projectsDirOverride() ?? paths.defaultProjectsDir };
}

function defaultAppPaths(userData: string): AppPaths {
  const resources = join(appFolder, "resources");
  return {
    runtimeDir: join(resources, "game"),
    godotBase: isPackaged ? join(userData, "godot") : join(appFolder, "vendor", "godot"),
    defaultProjectsDir: join(homedir(), `${APP_NAME} Projects`), // never in the source tree, which gets cleaned up
    userData,
    background: process.platform === "darwin" ? join(resources, "godot", "background.dylib") : null,
  };
}
