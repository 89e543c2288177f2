import type { EditAnswer } from "../../shared/bridge.ts";
import type { Design } from "../../shared/design/design.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { plainError } from "../kit/plain-error.ts";
import { saveBeforeClose } from "./before-close.ts";

type Edits = Edit | readonly Edit[] | null | undefined;

/** As a function it is called when its turn comes, with the design that every earlier edit has made. */
export type ApplyInput = Edits | ((design: Design) => Edits);

export type ApplyResult = { ok: boolean; id?: string; error?: string; warnings?: string[] };

/** The one road of the window's edits into a game: one at a time, in the order they were made. */
export function createEditQueue(
  first: Design,
  send: (edit: Edit) => Promise<EditAnswer>,
  warn: (text: string) => void,
) {
  let newest = first;
  let pushed = first;
  let last: Promise<unknown> = Promise.resolve();

  async function run(input: ApplyInput): Promise<ApplyResult> {
    const made = typeof input === "function" ? input(newest) : input;
    const edits = Array.isArray(made) ? (made as readonly Edit[]) : made ? [made as Edit] : [];
    const [edit] = edits;
    if (!edit) return { ok: true };
    const answer = await send(edits.length === 1 ? edit : { type: "batch", edits });
    if (!answer.ok) {
      const error = answer.error || "That didn't apply";
      warn(error);
      return { ok: false, error };
    }
    newest = answer.state.design;
    const { id, warnings = [] } = answer;
    if (warnings.length > 0) warn(warnings.join(" "));
    return { ok: true, ...(id === undefined ? {} : { id }), ...(warnings.length > 0 ? { warnings } : {}) };
  }

  return {
    /** The newest design that is known: it can be ahead of the one on screen. */
    latest: () => newest,

    /** The design of a pushed state. Only a new one counts: an older one can arrive again with other news. */
    follow(design: Design): void {
      if (design !== pushed) newest = design;
      pushed = design;
    },

    apply(input: ApplyInput): Promise<ApplyResult> {
      const result = last.then(async () => {
        try {
          return await run(input);
        } catch (error) {
          const reason = plainError(error);
          warn(`That didn't apply: ${reason}`); // many callers only start an edit, and nobody else would tell the user
          throw new Error(reason, { cause: error });
        }
      });
      const isOver = saveBeforeClose(() => result);
      last = result.then(isOver, isOver); // a failure is its caller's; the next edit has its turn all the same
      return result;
    },
  };
}
