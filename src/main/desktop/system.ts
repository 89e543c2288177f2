import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { handleErrors } from "../handle-errors.ts";
import { hasDisplay } from "./call-window.ts";

const run = promisify(execFile);
const OPENED_MS = 5000;

/** Opens a web page in the system's browser. Any other kind of address could start a program, and is dropped. */
export async function openLink(address: string): Promise<void> {
  if (URL.canParse(address) && new URL(address).protocol === "https:") await openWithSystem(new URL(address).href);
}

/** As `openLink`, for an address of the account server: a developer's own may run without encryption. */
export async function openPage(address: string): Promise<void> {
  if (!/^https?:\/\//.test(address)) throw new Error(`"${address}" is no address of a web page.`);
  await openFile(new URL(address).href);
}

export async function openFolder(path: string): Promise<void> {
  await openWithSystem(path);
}

/** Opens a file or a page with the program that the system has for it. Fails when there is none. */
export async function openFile(pathOrAddress: string): Promise<void> {
  const { default: open } = await import("open");
  const opener = await open(pathOrAddress);
  // Some openers stay for as long as the program runs: then it has opened.
  const ended = once(opener, "exit").then(([code]) => code);
  const code = opener.exitCode ?? (await Promise.race([ended, wait(OPENED_MS, 0, { ref: false })]));
  if (code !== 0) throw new Error("no program for it was found");
}

/** Shows a file or folder selected in the system's file manager. */
export async function showInFolder(path: string): Promise<void> {
  if (process.platform === "darwin") {
    await run("open", ["-R", path]);
  } else if (process.platform === "win32") {
    // Explorer reads its own command line: the quotes belong around the path alone, which can't hold any itself.
    const explorer = spawn("explorer.exe", [`/select,"${path}"`], { windowsVerbatimArguments: true, stdio: "ignore" });
    handleErrors(explorer).unref();
  } else {
    // A comma would part the list of files.
    const file = pathToFileURL(path).href.replaceAll(",", "%2C");
    const fileManager = ["--dest=org.freedesktop.FileManager1", "/org/freedesktop/FileManager1"];
    const question = ["org.freedesktop.FileManager1.ShowItems", `array:string:${file}`, "string:"];
    await run("dbus-send", ["--session", "--print-reply", ...fileManager, ...question]).catch(
      () => openFolder(dirname(path)), // not every file manager can select
    );
  }
}

/** The folder that the user picks or makes, or null when they cancel. Begins at `from`, or the nearest folder above. */
export async function chooseFolder({ title, from }: { title: string; from: string }): Promise<string | null> {
  if (!hasDisplay()) throw new Error("A folder can't be chosen here: the studio runs without a display.");
  let start = from;
  while (!existsSync(start) && dirname(start) !== start) start = dirname(start);
  for (const dialog of folderDialogs(title, start)) {
    try {
      const { stdout } = await run(dialog.program, dialog.args, { env: { ...process.env, ...dialog.env } });
      return stdout.replace(/\r?\n$/, "") || null;
    } catch (error) {
      const { code } = error as { code?: string | number };
      if (code === 1) return null; // cancelled
      if (code !== "ENOENT") throw error;
    }
  }
  throw new Error("No folder dialog was found. Install zenity or kdialog, then try again.");
}

/** Moves a file or folder to the system's trash, from where the user can take it back. */
export async function moveToTrash(path: string): Promise<void> {
  const { default: trash } = await import("trash");
  await trash(path, { glob: false });
}

async function openWithSystem(target: string): Promise<void> {
  const { default: open } = await import("open");
  await open(target);
}

type Dialog = { program: string; args: string[]; env?: NodeJS.ProcessEnv };

const MAC_DIALOG = `on run argv
  POSIX path of (choose folder with prompt (item 1 of argv) default location (POSIX file (item 2 of argv)))
end run`;

/** The owner window keeps the dialog in front of the studio's. */
const WINDOWS_DIALOG = `
  Add-Type -AssemblyName System.Windows.Forms
  [Console]::OutputEncoding = [Text.Encoding]::UTF8
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.Description = $env:PLUMORA_DIALOG_TITLE
  $dialog.SelectedPath = $env:PLUMORA_DIALOG_FROM
  $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
  if ($dialog.ShowDialog($owner) -ne 'OK') { exit 1 }
  $dialog.SelectedPath`;

/** The programs that can show a folder dialog here, best first. What they are given never passes through a shell. */
function folderDialogs(title: string, from: string): Dialog[] {
  if (process.platform === "darwin") return [{ program: "osascript", args: ["-e", MAC_DIALOG, title, from] }];
  if (process.platform === "win32") {
    const args = ["-NoProfile", "-STA", "-Command", WINDOWS_DIALOG];
    return [{ program: "powershell.exe", args, env: { PLUMORA_DIALOG_TITLE: title, PLUMORA_DIALOG_FROM: from } }];
  }
  const zenity = {
    program: "zenity",
    args: ["--file-selection", "--directory", `--title=${title}`, `--filename=${join(from, "/")}`],
  };
  const kdialog = { program: "kdialog", args: ["--title", title, "--getexistingdirectory", from] };
  return process.env.XDG_CURRENT_DESKTOP?.includes("KDE") ? [kdialog, zenity] : [zenity, kdialog];
}
