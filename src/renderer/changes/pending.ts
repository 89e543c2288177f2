import { useMemo } from "react";
import { grouped } from "../../shared/design/lookup.ts";
import { authorName, type PendingReview, type UndoResult } from "../../shared/history.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { say, sayWhy } from "../window/telling.ts";
import { changedText, changeWords } from "./field-words.ts";

type Entries = ReadonlyMap<string, PendingReview[]>;

const found = new WeakMap<readonly PendingReview[], Entries>();

/** The steps of the history in which something waits for review, newest first, by what it is. */
function entriesByKey(review: readonly PendingReview[]): Entries {
  const known = found.get(review);
  if (known) return known;
  const entries = grouped(review.flatMap((entry) => entry.items.map(({ key }) => [key, entry] as const)));
  found.set(review, entries);
  return entries;
}

/** A change by an AI that waits for the user's review. */
export type PendingInfo = {
  changesetId: string;
  title: string;
  by: string;
  /** "change" also when it isn't known. */
  op: PendingReview["items"][number]["op"];
  summary: string;
  overwroteUser: boolean;
  /** Keeps it, and whatever older changes of the same thing wait. */
  keep(): Promise<void>;
  /** Takes back the newest change only. */
  undo(force?: boolean): Promise<UndoResult>;
};

/** What waits for review of one thing, by its key: "section:s_1". */
export function usePending(key: string): PendingInfo | undefined {
  const { id } = useBlueprint();
  const entries = useBlueprintState(({ project }) => entriesByKey(project.review).get(key));
  return useMemo(() => {
    const [newest] = entries ?? [];
    if (!entries || !newest) return undefined;
    const { changesetId, title, author } = newest;
    const item = newest.items.find((each) => each.key === key);
    return {
      changesetId,
      title,
      by: authorName(author),
      op: item?.op ?? "change",
      summary: item ? changeWords(item) : "",
      overwroteUser: item !== undefined && changedText(item),
      async keep() {
        for (const entry of entries) await plumora.changes.keep(id, entry.changesetId, [key]);
      },
      undo: (force = false) => plumora.changes.undo(id, changesetId, [key], { force }),
    };
  }, [id, entries, key]);
}

/** The changes by an AI that wait for the user's review, of all the things whose keys begin in one way. */
export function usePendingAll(prefix: string) {
  const { id } = useBlueprint();
  const review = useBlueprintState(({ project }) => project.review);
  return useMemo(() => {
    const entries = new Map([...entriesByKey(review)].filter(([key]) => key.startsWith(prefix)));
    const [newest] = [...entries.values()][0] ?? [];
    return {
      keys: [...entries.keys()],
      /** Who made the newest of them. */
      by: newest && authorName(newest.author),

      keep: () =>
        tell("Couldn't keep the changes", async () => {
          for (const [changeset, keys] of byChangeset(entries, (all) => all)) {
            await plumora.changes.keep(id, changeset, keys);
          }
        }),

      /** Takes back the newest change of each. */
      undo: () =>
        tell("Couldn't undo the changes", async () => {
          let isWhole = true;
          for (const [changeset, keys] of byChangeset(entries, (all) => all.slice(0, 1))) {
            const { ok, conflicts } = await plumora.changes.undo(id, changeset, keys);
            isWhole &&= ok && conflicts.length === 0;
          }
          if (!isWhole) say("Changed again since: undo it from the history instead.", "warn");
        }),
    };
  }, [id, review, prefix]);
}

function byChangeset(entries: Entries, pick: (all: PendingReview[]) => PendingReview[]): Map<string, string[]> {
  return grouped([...entries].flatMap(([key, all]) => pick(all).map(({ changesetId }) => [changesetId, key] as const)));
}

async function tell(what: string, act: () => Promise<void>): Promise<void> {
  try {
    await act();
  } catch (error) {
    sayWhy(what, error);
  }
}
