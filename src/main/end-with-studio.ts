import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import { handleErrors } from "./handle-errors.ts";

/** Waits until its input ends, as it does when whoever holds the other end is gone, and then ends the program it is given. */
const GUARD = `
process.stdin.resume().on("end", () => {
  const pid = process.argv[1];
  if (process.platform !== "win32") process.kill(pid, "SIGKILL");
  else require("node:child_process").spawn("taskkill", ["/PID", pid, "/T", "/F"], { windowsHide: true });
});`;

/**
 * A studio that is killed can end nothing any more, and a program that hangs would keep a processor busy for days. So a
 * small program beside it does that, whatever becomes of the studio.
 */
export function endWithStudio(child: ChildProcess): void {
  if (child.pid === undefined) return;
  const guard = handleErrors(
    spawn(process.execPath, ["-e", GUARD, `${child.pid}`], {
      detached: true, // what ends the studio with its whole group spares the guard
      stdio: ["pipe", "ignore", "ignore"],
      windowsHide: true,
    }),
  );
  guard.unref();
  (guard.stdin as Socket).unref();
  child.once("exit", () => guard.kill("SIGKILL")); // before another program can have the same number
}
