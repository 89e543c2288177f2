import type { Deps } from "../app/deps.ts";
import { text } from "./arguments.ts";

/** What passes between the user and the AI partner: for now the paid art that waits for a yes or no. */
export function registerChats({ bridge, approvals }: Deps): void {
  bridge.handle("approvals:list", [], () => approvals.list());
  bridge.handle("approvals:answer", [text("a request"), (yes) => yes === true], (id, yes) => approvals.answer(id, yes));
}
