import type { Edit } from "../../shared/edits/edit.ts";
import { ChatContext } from "../../shared/entities/chat-context.ts";
import type { Deps } from "../app/deps.ts";
import { openFolder } from "../desktop/system.ts";

/** What the window does with one open game. */
export function registerProject({ bridge, sessions }: Deps): void {
  bridge.handle("project:edit", async ([id, edit]) => {
    const session = await sessions.session(id);
    const result = await session.edit(edit as Edit); // whatever it is: applying it checks it
    const state = session.state();
    if (!result.ok) return { ok: false, error: result.error, state };
    return { ok: true, id: result.id, warnings: result.warnings, state };
  });

  bridge.handle("project:setContext", async ([id, given]) => {
    const session = await sessions.session(id);
    const context = ChatContext.safeParse(given);
    if (!context.success) throw new Error("expected a chat context");
    session.context = context.data;
  });

  bridge.handle("project:history", async ([id]) => (await sessions.session(id)).threads.history("main"));

  bridge.handle("project:reveal", async ([id]) => openFolder((await sessions.session(id)).dir));
}
