import { ProjectStore } from "../../src/main/games/project-store.ts";
import { OpenSessions } from "../../src/main/session/open-sessions.ts";
import type { ProjectSession, Workshop } from "../../src/main/session/project-session.ts";
import type { Design } from "../../src/shared/design/design.ts";
import type { Edit } from "../../src/shared/edits/edit.ts";

/** How many objects the game holds at most: each edit adds one and takes the oldest away. */
const KEPT = 20;

export async function openGame(root: string, workshop?: Workshop): Promise<ProjectSession> {
  const store = new ProjectStore(() => root);
  const [game] = await store.list();
  return new OpenSessions(store, { onChange() {}, workshop }).session(game?.id ?? (await store.create()));
}

/** Edit number n: what the game must look like after it follows from the number alone. */
export function step(n: number): Edit {
  return {
    type: "batch",
    edits: [
      { type: "rename", title: `${n}` },
      { type: "node.add", node: { id: `n_${n}`, name: `Object ${n}`, description: "x".repeat(n % 5000) } },
      { type: "node.remove", id: `n_${n - KEPT}` },
    ],
  };
}

/** The number of the last edit in the design, or null when the design is not what that edit leaves. */
export function lastStep({ title, board }: Design): number | null {
  if (title === "Untitled game" && board.length === 0) return -1;
  const n = Number(title);
  const ids = Array.from({ length: Math.min(KEPT, n + 1) }, (_, i) => `n_${Math.max(0, n + 1 - KEPT) + i}`);
  return board.map(({ id }) => id).join() === ids.join() ? n : null;
}
