import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import { handleErrors } from "./handle-errors.ts";

/**
 * Waits until its input ends, as it does when whoever holds the other end is gone, and then ends the program it is given, with
 * the process group that it leads.
 */
const GUARD = `
process.stdin.resume().on("end", () => {
  const [, pid, lastStepsMs] = process.argv;
  if (process.platform === "win32") {
    require("node:child_process").spawn("taskkill", ["/PID", pid, "/T", "/F"], { windowsHide: true });
    return;
  }
  const signal = (name) => {
    for (const target of [-pid, pid]) {
      try {
        return process.kill(target, name);
      } catch {} // it leads no group, or has ended
    }
  };
  if (lastStepsMs > 0) signal("SIGTERM");
  setTimeout(signal, lastStepsMs, "SIGKILL");
});`;

/**
 * A studio that is killed can end nothing any more, and a program that hangs would keep a processor busy for days. So a
 * small program beside it does that, whatever becomes of the studio. `lastStepsMs`: how long the program may take to put its
 * things in order first.
 */
export function endWithStudio(child: ChildProcess, { lastStepsMs = 0 } = {}): void {
  if (child.pid === undefined) return;
  const guard = handleErrors(
    spawn(process.execPath, ["-e", GUARD, `${child.pid}`, `${lastStepsMs}`], {
      detached: true, // what ends the studio with its whole group spares the guard
      stdio: ["pipe", "ignore", "ignore"],
      windowsHide: true,
    }),
  );
  guard.unref();
  (guard.stdin as Socket).unref();
  child.once("exit", () => guard.kill("SIGKILL")); // before another program can have the same number
}
