import type { Deps } from "../app/deps.ts";

/** The paid art that waits for the user's answer. */
export function registerApprovals({ bridge, approvals }: Deps): void {
  bridge.handle("approvals:list", () => approvals.list());

  bridge.handle("approvals:answer", ([id, approved]) => {
    if (typeof id === "string") approvals.answer(id, approved === true);
  });
}
