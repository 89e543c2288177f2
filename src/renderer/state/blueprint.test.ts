/*
 * Tests how a plan of edits is asked about, refused or applied, and how an open game reacts to
 * states pushed to it. `applyPlan` runs against a small host whose design can be changed while a
 * question is open. Questions and notices are the window's real stores: a test answers through
 * `questions` and reads `notices`, which carry over from one test to the next.
 */
import { expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import type { ProjectState } from "../../shared/games.ts";
import type { PendingReview } from "../../shared/history.ts";
import { keepUnsaved } from "../window/saving.ts";
import { confirm, dismissNotice, notices, questions, say } from "../window/telling.ts";
import { applyPlan, createBlueprint, type EditPlan } from "./blueprint.ts";
import type { ApplyInput } from "./edit-queue.ts";

/**
 * A timer fires after the promise callbacks that are already due, so by then the plan has got as
 * far as its question.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
const titled = (title: string): Design => ({ ...emptyDesign(), title });

function host(design: Design) {
  const applied: unknown[] = [];
  return {
    applied,
    // Replaces the variable that `latest` and `apply` read, as an edit from elsewhere would.
    change: (next: Design) => {
      design = next;
    },
    latest: () => design,
    confirm,
    say,
    // A function is run on the design of this moment, so `applied` holds the edits, or the
    // failure, that it came to.
    apply: async (input: ApplyInput) => {
      applied.push(typeof input === "function" ? input(design) : input);
      return { ok: true };
    },
  };
}

/**
 * The question names the title, so a new title makes it another question; an empty one makes the
 * plan fail.
 */
const removal: EditPlan = ({ title }) =>
  title
    ? { edits: [{ type: "rename", title }], ask: { title: `Delete ${title}?`, confirm: "Delete" } }
    : { error: "that's gone" };

test("a plan is asked about again only when the question has become another", async () => {
  const game = host(titled("Fox"));
  const result = applyPlan(game, removal);
  await settled();
  game.change(titled("Owl"));
  // This yes was to "Delete Fox?". The plan, made anew, now asks about Owl, which doesn't match
  // what was confirmed, so the question comes again.
  questions.getState()?.answer(true);
  await settled();
  expect(questions.getState()?.ask.title).toBe("Delete Owl?");
  // The design is a new one, but title and lines of the question are the same, so the yes holds
  // and the edit goes through.
  game.change({ ...titled("Owl"), schemaRev: 2 }); // nothing that the question names
  questions.getState()?.answer(true);
  expect(await result).toEqual({ ok: true });
  expect(game.applied).toEqual([[{ type: "rename", title: "Owl" }]]);
});

test("a no, or a plan that can't be, changes nothing", async () => {
  const game = host(titled("Fox"));
  const refused = applyPlan(game, removal);
  await settled();
  questions.getState()?.answer(false);
  expect(await refused).toBeUndefined();
  // From here the plan itself fails: the user is told why and no question is put.
  game.change(titled(""));
  expect(await applyPlan(game, removal)).toBeUndefined();
  expect(notices.getState()).toMatchObject({ text: "that's gone", tone: "warn" });
  expect(game.applied).toEqual([]);
});

test("a plan is made once the words that were typed before it are saved", async () => {
  const project = { id: "fox", design: titled("") } as ProjectState;
  const game = createBlueprint(project, { edit: async () => ({ ok: true, state: project }) });
  let save = () => {};
  // Once this promise is made, `save` is what fulfils it, so the test decides when the saving is
  // over.
  const saved = keepUnsaved(() => new Promise((over) => (save = () => over(undefined))));
  const planned = game.applyPlan(({ title }) => ({ error: `It's "${title}"` }));
  // Comes while the plan still waits. Made too early, it would have read the empty title and said
  // `It's ""`.
  game.follow({ ...project, design: titled("Fox") });
  save();
  saved();
  await planned;
  expect(notices.getState()).toMatchObject({ text: `It's "Fox"` });
});

// `who` is also the game's id, so the place saved in one case isn't read by the other.
test.each([
  ["an AI", "Claude Code removed Reed Bran"],
  ["the user", undefined],
])("when %s removes the object on screen, its page says so or just goes", (who, text) => {
  const board = [{ id: "n_reed", name: "Reed Bran" }] as Design["board"];
  const project = { id: who, design: { ...titled(""), board }, review: [] as PendingReview[] } as ProjectState;
  const game = createBlueprint(project, { edit: async () => ({ ok: true, state: project }) });
  game.go({ view: "object", id: "n_reed" });
  // Clears what an earlier test left, or the case that expects no notice could find an old one.
  dismissNotice();
  // The key is "node:" and the object's id, the form in which a removal is looked for in the
  // review.
  const step = { author: { kind: "mcp", client: "Claude Code" }, items: [{ key: "node:n_reed", op: "remove" }] };
  game.follow({ ...project, design: titled(""), review: text ? [step as PendingReview] : [] });
  expect(game.getState().place.route).toEqual({ view: "library" });
  expect(notices.getState()?.text).toBe(text);
});

test("a newer question is a no to the older one, whose yes then reaches nobody", async () => {
  const first = confirm({ title: "First?", confirm: "Yes" });
  // Keeps hold of the older question, to answer it after the second has taken its place.
  const shown = questions.getState();
  const second = confirm({ title: "Second?", confirm: "Yes" });
  expect(await first).toBe(false);
  shown?.answer(true);
  expect(questions.getState()?.ask.title).toBe("Second?");
  questions.getState()?.answer(true);
  expect(await second).toBe(true);
  expect(questions.getState()).toBeNull();
});
