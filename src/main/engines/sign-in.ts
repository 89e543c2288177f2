/** Signs the user in to their AI with its own program, which finishes in the browser or in a terminal window. */
import { ENGINES, type EngineId, type SignInResult } from "../../shared/engines.ts";
import { ENGINE_AGENTS, engineStatus, findEngine } from "./agents.ts";
import { cliCommand, lastLines, streamCli } from "./command.ts";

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
  const { login } = ENGINE_AGENTS[engine];
  const status = () => engineStatus(engine, connected());
  if (exe === null) return { ok: false, error: `${app} isn't installed yet.`, status: await status() };
  if (typeof login === "function") {
    const error = await login(exe, userData);
    return { ok: error === undefined, terminal: true, ...(error && { error }), status: await status() };
  }
  cancelSignIn();
  const own = new AbortController();
  current = own;
  let output = "";
  const { code, aborted, startError, stderr } = await streamCli(
    { ...cliCommand(exe, login), endsAlone: true },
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
