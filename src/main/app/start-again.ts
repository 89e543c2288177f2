import { spawn } from "node:child_process";
import { handleErrors } from "../handle-errors.ts";

/** Starts the studio once more, by the way it was started: that leads to the newest version. */
export function startAgain(): void {
  handleErrors(spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: "ignore" })).unref();
}
