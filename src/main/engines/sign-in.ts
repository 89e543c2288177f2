/** Signs the user in to their AI with its own program, which finishes in the browser or in a terminal window. */
import { spawn } from "node:child_process";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ENGINES, type EngineId, type SignInResult } from "../../shared/engines.ts";
import { openFile } from "../desktop/system.ts";
import { writeText } from "../games/files.ts";
import { handleErrors } from "../handle-errors.ts";
import { AGENTS, engineStatus, findEngine } from "./agents.ts";
import { cliCommand, lastLines, streamCli } from "./command.ts";

const GEMINI_CHOICE = "choose Use Gemini API Key, or Sign in with Google for a company licence";

const OUTPUT_CHARS = 2000;

/** The sign-in under way: a newer one takes its place. */
let current: AbortController | null = null;

export function cancelSignIn(): void {
  current?.abort();
  current = null;
}

/** Over once the program has ended. `connected`: the studio's connection for AIs is on. */
export async function signIn(engine: EngineId, connected: () => boolean, userData: string): Promise<SignInResult> {
  const { app } = ENGINES[engine];
  const exe = findEngine(engine);
  const args = AGENTS[engine].login;
  const status = () => engineStatus(engine, connected());
  if (exe === null) return { ok: false, error: `${app} isn't installed yet.`, status: await status() };
  if (!args) {
    const error = await openGeminiSignIn(exe, userData);
    return { ok: error === undefined, terminal: true, ...(error && { error }), status: await status() };
  }
  cancelSignIn();
  const own = new AbortController();
  current = own;
  let output = "";
  const { code, aborted, startError, stderr } = await streamCli(
    { ...cliCommand(exe, args), endsAlone: true },
    {
      cwd: userData,
      onLine: (line) => {
        output = `${output}\n${line}`.slice(-OUTPUT_CHARS);
      },
      abortSignal: own.signal,
    },
  );
  if (current === own) current = null;
  const after = await status();
  if (after.signedIn ?? code === 0) return { ok: true, status: after };
  if (aborted) return { ok: false, status: after };
  const error =
    startError === undefined
      ? lastLines(stderr) || lastLines(output) || "Signing in didn't finish."
      : `Couldn't start ${app}: ${startError}`;
  return { ok: false, error, status: after };
}

/** Gemini CLI signs in only where one can talk to it. Gives what the user has to do when that can't be opened. */
async function openGeminiSignIn(exe: string, userData: string): Promise<string | undefined> {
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
