import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import { handleErrors } from "./handle-errors.ts";

/**
 * Both wait until their input ends, as it does when whoever holds the other end is gone, and then end the program with this
 * number, and all that it has started. A shell takes a fiftieth of the time and room that Node does.
 */
const GUARD = `
while read -r _; do :; done
end() { { [ -z "$alone" ] && kill -s "$1" -- "-$pid" 2>/dev/null; } || kill -s "$1" "$pid" 2>/dev/null; } # it may lead no group
pid=$1 alone=$3
if [ "$2" != 0 ]; then end TERM; sleep "$2"; fi
end KILL`;
const WINDOWS_GUARD = `
process.stdin.resume().on("end", () => {
  require("node:child_process").spawn("taskkill", process.argv.slice(1), { windowsHide: true });
});`;

export function taskkillArgs(pid: number, isAlone: boolean): string[] {
  return ["/pid", `${pid}`, ...(isAlone ? [] : ["/t"]), "/f"];
}

/**
 * A studio that is killed can end nothing any more, and a program that hangs would keep a processor busy for days. So a
 * small program beside it does that, whatever becomes of the studio. `lastStepsMs`: how long the program may take to put its
 * things in order first. `isAlone`: what it has started is the user's, and stays.
 */
export function endWithStudio(child: ChildProcess, { lastStepsMs = 0, isAlone = false } = {}): void {
  if (child.pid === undefined) return;
  const [program, ...args]: [string, ...string[]] =
    process.platform === "win32"
      ? [process.execPath, "-e", WINDOWS_GUARD, ...taskkillArgs(child.pid, isAlone)]
      : ["/bin/sh", "-c", GUARD, "guard", `${child.pid}`, `${lastStepsMs / 1000}`, isAlone ? "alone" : ""];
  const guard = handleErrors(
    spawn(program, args, {
      detached: true, // what ends the studio with its whole group spares the guard
      stdio: ["pipe", "ignore", "ignore"],
      windowsHide: true,
    }),
  );
  guard.unref();
  (guard.stdin as Socket).unref();
  child.once("exit", () => guard.kill("SIGKILL")); // before another program can have the same number
}
