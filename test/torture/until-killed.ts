import { spawn } from "node:child_process";
import { once } from "node:events";

/** What a program prints until it is killed, at some moment after its first word. */
export async function untilKilled(program: string, args: string[], withinMs: number): Promise<string> {
  const child = spawn(process.execPath, [program, ...args], { stdio: ["ignore", "pipe", "inherit"] });
  let output = "";
  child.stdout.on("data", (text) => {
    if (output === "") setTimeout(() => child.kill("SIGKILL"), Math.random() * withinMs);
    output += text;
  });
  await once(child, "close");
  if (child.signalCode !== "SIGKILL") throw new Error(`${program} ended by itself`);
  return output;
}
