import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../../kit/base.css";
import { emptyDesign } from "../../../shared/design/load.ts";
import type { ProjectState } from "../../../shared/games.ts";
import type { Author, PendingReview, UndoResult } from "../../../shared/history.ts";
import { BlueprintContext, createBlueprint } from "../../state/blueprint.ts";
import { PENDING_CLASS, usePendingHover } from "../pending-card.tsx";

const change = (changesetId: string, author: Author): PendingReview => ({
  changesetId,
  title: `Step ${changesetId}`,
  author,
  open: false,
  items: [{ key: "mechanic:m_1", label: "Jump", op: "add", summary: "height", overwroteUser: changesetId === "new" }],
});

const state = { id: "light", design: emptyDesign() } as ProjectState;
const game = createBlueprint(state, { edit: async () => ({ ok: true, state }) });

/** Two marked things of a game, one of which an AI has changed twice. */
const stage = {
  asked: [] as unknown[],
  /** What the next undo answers. */
  answer: { ok: true, conflicts: [] } as UndoResult,
  review(...ids: ("new" | "old")[]): void {
    const authors = { new: { kind: "mcp", client: "Codex" }, old: { kind: "agent", agent: "partner", threadId: "" } };
    const review = ids.map((id) => change(id, authors[id] as Author));
    flushSync(() => game.follow({ ...state, review }));
  },
};
Object.assign(window, {
  stage,
  plumora: {
    changes: {
      keep: async (...asked: unknown[]) => void stage.asked.push(["keep", ...asked]),
      undo: async (...asked: unknown[]) => {
        stage.asked.push(["undo", ...asked]);
        return stage.answer;
      },
    },
  },
});

function Marked({ id, top }: { id: string; top: number }) {
  const { badge, bind, card } = usePendingHover(`mechanic:${id}`);
  return (
    <div
      {...bind}
      id={id}
      className={badge ? PENDING_CLASS : undefined}
      style={{ position: "fixed", top, left: 900, width: 150, height: 40 }}
    >
      {card}
    </div>
  );
}

stage.review("new", "old");
createRoot(document.body).render(
  <BlueprintContext value={game}>
    <Marked id="m_1" top={600} />
    <Marked id="m_2" top={20} />
  </BlueprintContext>,
);
