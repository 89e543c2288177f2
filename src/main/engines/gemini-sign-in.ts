/** Gemini CLI signs in only where one can talk to it: in a terminal window. */
import { spawn } from "node:child_process";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ENGINES } from "../../shared/engines.ts";
import { openFile } from "../desktop/system.ts";
import { writeText } from "../games/files.ts";
import { handleErrors } from "../handle-errors.ts";
import { cliCommand } from "./command.ts";

const GEMINI_CHOICE = `choose ${ENGINES.gemini.inTerminal}`;

/** Gives what the user has to do when no terminal can be opened. */
export async function openGeminiSignIn(exe: string, userData: string): Promise<string | undefined> {
  const byHand = `pen a terminal, run ${exe}, and ${GEMINI_CHOICE}.`;
  if (process.platform === "win32") {
    const { file, args, env } = cliCommand(exe, []);
    // "cmd /k" takes off the outermost quotes, and keeps the window open.
    const program = [file, ...args].map((part) => `"${part}"`).join(" ");
    const line = ["/d", "/c", "start", '"Gemini CLI"', "cmd", "/d", "/k", `"${program}"`];
    const options = { env, windowsVerbatimArguments: true, detached: true, stdio: "ignore" } as const;
    handleErrors(spawn("cmd.exe", line, options)).unref();
    return undefined;
  }
  if (process.platform !== "darwin") return `O${byHand}`;
  const script = join(userData, "ai", "Sign in to Gemini.command");
  await mkdir(dirname(script), { recursive: true });
  await writeText(script, geminiSignInScript(exe), { mode: 0o755 });
  try {
    await openFile(script);
    return undefined;
  } catch (error) {
    return `Couldn't open Terminal (${(error as Error).message}). O${byHand}`;
  }
}

export function geminiSignInScript(exe: string): string {
  const quoted = (text = "") => `'${text.replaceAll("'", `'\\''`)}'`; // nothing in these quotes means anything to a shell
  const { file, args, env } = cliCommand(exe, []);
  return [
    "#!/bin/sh",
    `export PATH=${quoted(env.PATH)}`,
    "clear",
    `echo "Sign in to Gemini CLI for Plumora Engine: ${GEMINI_CHOICE}."`,
    'echo "Then close this window and go back to Plumora Engine."',
    "echo",
    `exec ${[file, ...args].map(quoted).join(" ")}`,
    "",
  ].join("\n");
}
