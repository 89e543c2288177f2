import { useKeys } from "../kit/use-keys.ts";
import { type HomeStore, listed } from "./home-store.ts";
import { stepSelection } from "./library.ts";

type HomeKeys = {
  home: HomeStore;
  goToSearch(): void;
  askToDelete(id: string): void;
};

/** The keys that work wherever the focus is on home. */
export function useHomeKeys({ home, goToSearch, askToDelete }: HomeKeys): void {
  useKeys((event) => {
    if (document.querySelector("[role=dialog], [role=menu]")) return;
    const act = actionOf(event);
    if (!act) return;
    event.preventDefault();
    act();
  });

  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    const { key } = event;
    const target = event.target as Element;
    if ((event.metaKey || event.ctrlKey) && !event.shiftKey && !event.altKey) {
      if (key === "n" || key === "N") return home.create;
      if (key === "f" || key === "F") return goToSearch;
    }
    const state = home.getState();
    // A list that doesn't hold the selected game can have the focus on another one.
    const game = target.closest<HTMLElement>("[data-game]")?.dataset.game;
    const current = game ?? state.selected;
    if (!current || target.closest("input, textarea, select, [contenteditable]")) return undefined;

    if ((key === "Enter" || key === " ") && !game && target.closest("button, a")) return undefined;
    if (key === "Enter") return () => home.open(current);
    if (key === "Delete" || (key === "Backspace" && event.metaKey)) return () => askToDelete(current);
    if (!key.startsWith("Arrow") || event.metaKey || event.ctrlKey || event.altKey) return undefined;

    const look = target.closest("[data-games=rows]") ? "rows" : "tiles";
    const line = look === "rows" ? 1 : columns();
    const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -line, ArrowDown: line }[key] ?? 0;
    const next = stepSelection(look === "rows" ? listed(state) : state.shown, current, step);
    if (!next) return undefined;
    return () => {
      home.select(next.id);
      focusGame(look, next.id);
    };
  }
}

export function focusGame(look: "rows" | "tiles", id: string): void {
  // Without the browser's own scrolling, which would put the card in the middle at every step.
  document.querySelector<HTMLElement>(`[data-games=${look}] [data-game="${id}"]`)?.focus({ preventScroll: true });
}

/** How many tiles stand on the grid's first line. */
function columns(): number {
  const tiles = [...document.querySelectorAll<HTMLElement>("[data-games=tiles] [data-game]")];
  const next = tiles.findIndex((tile) => tile.offsetTop !== tiles[0]?.offsetTop);
  return Math.max(1, next < 0 ? tiles.length : next);
}
