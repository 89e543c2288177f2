import { chmod, mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { EngineId } from "../../src/shared/engines.ts";

/** One thing that the agent does. Its turn ends with a text that doesn't go on, or with a failure. */
export type Step = {
  /** Before the rest of it, in milliseconds. */
  wait?: number;
  /** Nor is the rest done before this file is there. */
  until?: string;
} & (
  | {
      say: string;
      /** Milliseconds a word. */
      pace?: number;
      goesOn?: true;
      /** It says nothing else from then on. */
      stays?: true;
    }
  /** A tool of the studio, which the agent really calls: "ask_user" asks. */
  | {
      call: string;
      input?: object /** Then it only says that it called it, and that this came of it. */;
      gives?: string;
      /** What it does from then on when the studio refuses the call, in place of all that was planned. */
      refused?: Step[];
      /** An answer without these words is a refusal, too. */
      wants?: string;
    }
  | { fail: string }
  /** Ends at once with this exit code, and these words as its error output. */
  | { die: number; words?: string }
);

/** One message that an agent was given. */
type Heard = {
  agent: EngineId;
  /** In milliseconds since the epoch. */
  at: number;
  args: string[];
  /** What of its environment is the studio's. */
  environment: Record<string, string>;
  text: string;
  /** How many pictures it saw. */
  pictures: number;
  /** What it obeys beside the message. */
  orders: string;
  /** The conversation that it carried on. */
  resumed?: string;
};

export type Agents = {
  /** For the environment of whoever looks for agents: then it finds these. */
  env: { PATH: string; STAND_IN_AGENT: string };
  /** Lays out what the agents do next, whichever of them is asked. Without a plan they say "Hello.". */
  plan(...steps: Step[]): Promise<void>;
  heard(): Promise<Heard[]>;
  signOut(): Promise<void>;
};

/**
 * Claude Code, Codex and Gemini CLI as the studio finds them on a computer, all played by `agent.mjs`:
 *
 *     const agents = await installAgents(folder);
 *     Object.assign(process.env, agents.env); // or for a studio: startStudio(user, agents.env)
 *     await agents.plan({ call: "list_games" }, { say: "You have two." });
 */
export async function installAgents(folder: string, here = dirname(fileURLToPath(import.meta.url))): Promise<Agents> {
  const program = join(here, "agent.mjs");
  const bin = join(folder, "bin");
  await mkdir(bin, { recursive: true });
  await chmod(program, 0o755);
  for (const name of ["claude", "codex", "gemini"]) {
    if (process.platform === "win32") {
      // As npm installs Codex and Gemini CLI there: a launcher beside a script. Claude Code is no script on Windows.
      await writeFile(join(bin, `${name}.mjs`), `import ${JSON.stringify(pathToFileURL(program).href)};\n`);
      await writeFile(join(bin, `${name}.cmd`), `@node "%~dp0\\${name}.mjs" %*\r\n`);
      continue;
    }
    await rm(join(bin, name), { force: true });
    await symlink(program, join(bin, name));
  }
  return {
    env: { PATH: [bin, dirname(process.execPath), "/usr/bin", "/bin"].join(delimiter), STAND_IN_AGENT: folder },
    plan: (...steps) => writeFile(join(folder, "script.json"), JSON.stringify(steps)),
    async heard() {
      const lines = await readFile(join(folder, "heard.jsonl"), "utf8").catch(() => "");
      return lines.split("\n").flatMap((line) => (line ? [JSON.parse(line)] : []));
    },
    signOut: () => writeFile(join(folder, "signed-out"), ""),
  };
}
