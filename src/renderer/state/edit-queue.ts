import type { EditAnswer } from "../../shared/bridge.ts";
import type { Design } from "../../shared/design/design.ts";
import type { Edit, Failure } from "../../shared/edits/edit.ts";
import type { ProjectState } from "../../shared/games.ts";
import { keepUnsaved } from "../window/saving.ts";
import { plainError } from "../window/words.ts";

type Edits = Edit | readonly Edit[] | null | undefined;

/**
 * As a function it is called when its turn comes, with the design that every earlier edit has made. It is called again
 * when somebody else was quicker to change the game. Where what it changes is gone, it fails: nothing means that there is
 * nothing to do.
 */
export type ApplyInput = Edits | ((design: Design) => Edits | Failure);

export type ApplyResult = { ok: boolean; id?: string; error?: string; warnings?: string[] };

type Known = Pick<ProjectState, "design" | "designVersion">;

/** The one road of the window's edits into a game: one at a time, in the order they were made. */
export function createEditQueue(
  first: Known,
  send: (edit: Edit, madeFrom?: number) => Promise<EditAnswer>,
  warn: (text: string) => void,
) {
  let newest = first;
  let pushed = first.design;
  let last: Promise<unknown> = Promise.resolve();

  async function run(input: ApplyInput): Promise<ApplyResult> {
    const isMade = typeof input === "function";
    for (let isLate = false; ; isLate = true) {
      const made = isMade ? input(newest.design) : input;
      if (made && "ok" in made) return made as Failure;
      const edits = Array.isArray(made) ? (made as readonly Edit[]) : made ? [made as Edit] : [];
      const [edit] = edits;
      if (!edit) return isLate ? { ok: false, error: "it was changed or removed meanwhile" } : { ok: true };
      const whole: Edit = edits.length === 1 ? edit : { type: "batch", edits };
      const answer = await send(whole, isMade ? newest.designVersion : undefined);
      if (!answer.ok && !answer.isLate) return { ok: false, error: plainError(answer.error || "That didn't apply") };
      newest = answer.state;
      if (!answer.ok) continue;
      const { id, warnings = [] } = answer;
      if (warnings.length > 0) warn(warnings.join(" "));
      return { ok: true, ...(id === undefined ? {} : { id }), ...(warnings.length > 0 ? { warnings } : {}) };
    }
  }

  function queue(input: ApplyInput): { result: Promise<ApplyResult>; refusal: Promise<string | undefined> } {
    const result = last.then(() => run(input));
    const refusal = result.then(({ error }) => error, plainError);
    last = refusal; // a failure is its caller's; the next edit has its turn all the same
    return { result, refusal };
  }

  /** The window doesn't close, and nothing paid begins, before an edit that was made earlier has its answer. */
  function waitFor(refusal: Promise<string | undefined>): void {
    void refusal.then(keepUnsaved(() => refusal));
  }

  return {
    /** The newest design that is known: it can be ahead of the one on screen. */
    latest: () => newest.design,

    /** The design of a pushed state. Only a new one counts: an older one can arrive again with other news. */
    follow(state: Known): void {
      if (state.design !== pushed) newest = state;
      pushed = state.design;
    },

    async apply(input: ApplyInput): Promise<ApplyResult> {
      const { result, refusal } = queue(input);
      waitFor(refusal);
      try {
        const answer = await result;
        if (answer.error) warn(answer.error);
        return answer;
      } catch (error) {
        const reason = plainError(error);
        warn(`That didn't apply: ${reason}`); // many callers only start an edit, and nobody else would tell the user
        throw new Error(reason, { cause: error });
      }
    },

    /** As `apply`, for whoever shows the reason themselves when the edit is refused, and has the window wait for it. */
    save: (input: ApplyInput): Promise<string | undefined> => queue(input).refusal,
  };
}
