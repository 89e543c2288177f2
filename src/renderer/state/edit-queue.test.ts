import { expect, test } from "vitest";
import type { EditAnswer } from "../../shared/bridge.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import type { LoreEntry } from "../../shared/design/records/story.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import { type Edit, fail } from "../../shared/edits/edit.ts";
import type { ProjectState } from "../../shared/games.ts";
import { createEditQueue } from "./edit-queue.ts";

/** A main process that answers an edit when the test says so. */
function setup() {
  let design = emptyDesign();
  let designVersion = 0;
  const sent: { edit: Edit; answer(): Promise<void>; fail(error: string): Promise<void> }[] = [];
  const warnings: string[] = [];
  const queue = createEditQueue(
    { design, designVersion },
    (edit, madeFrom = designVersion) =>
      new Promise<EditAnswer>((resolve, reject) => {
        sent.push({
          edit,
          async answer() {
            const isLate = madeFrom !== designVersion;
            const result = isLate ? fail("late") : change(edit);
            const state = { design, designVersion } as ProjectState;
            resolve(
              result.ok ? { ok: true, state } : { ok: false, error: result.error, state, ...(isLate && { isLate }) },
            );
            await settled();
          },
          async fail(error) {
            reject(new Error(error));
            await settled();
          },
        });
      }),
    (text) => warnings.push(text),
  );
  /** Also what somebody else changes, before the window has heard of it. */
  function change(edit: Edit) {
    const result = applyEdit(design, edit);
    if (result.ok) ({ design } = result);
    if (result.ok) designVersion++;
    return result;
  }
  return { queue, sent, warnings, change };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));
const rename = (title: string): Edit => ({ type: "rename", title });

test("edits leave one at a time, each worked out on what the ones before it made", async () => {
  const { queue, sent, warnings } = setup();
  const results = [
    queue.apply(rename("One")),
    queue.apply({ type: "section.move", id: "nowhere", index: 0 }),
    queue.apply(({ title }) => [rename(`${title} two`), { type: "section.upsert", title: "Story" }]),
    queue.apply(() => null),
  ];
  await settled();
  expect(sent).toHaveLength(1);
  await sent[0]?.answer();
  await sent[1]?.answer(); // refused, which holds nobody up
  expect(sent[2]?.edit).toEqual({
    type: "batch",
    edits: [rename("One two"), { type: "section.upsert", title: "Story" }],
  });
  await sent[2]?.answer();

  expect(await Promise.all(results)).toEqual([
    { ok: true },
    { ok: false, error: "no section nowhere" },
    { ok: true },
    { ok: true },
  ]);
  expect(warnings).toEqual(["no section nowhere"]);
  expect(queue.latest()).toMatchObject({ title: "One two", concept: [{ title: "Story" }] });
});

test("a call that fails is said before its caller hears of it, and the next edit goes out", async () => {
  const { queue, sent, warnings } = setup();
  const lost = queue.apply(rename("Lost")).catch((error) => [error.message, ...warnings]);
  const next = queue.apply(rename("Next"));
  await settled();
  await sent[0]?.fail("Error invoking remote method 'project:edit': Error: the disk is full");
  expect(await lost).toEqual(["the disk is full", "That didn't apply: the disk is full"]);
  await sent[1]?.answer();
  expect(await next).toEqual({ ok: true });
});

test("of a pushed design and an edit's answer, the later one is the newest", async () => {
  const { queue, sent } = setup();
  const [first, pushed] = [queue.latest(), { ...queue.latest(), title: "An AI's" }];
  queue.follow({ design: pushed, designVersion: 1 });
  expect(queue.latest()).toBe(pushed);
  const done = queue.apply(rename("Mine"));
  await settled();
  await sent[0]?.answer();
  await done;
  queue.follow({ design: pushed, designVersion: 1 }); // again, since something else of the game changed
  expect(queue.latest()).toMatchObject({ title: "Mine" });
  queue.follow({ design: first, designVersion: 2 });
  expect(queue.latest()).toBe(first);
});

test("what somebody else writes in the same moment stays, and what they have removed doesn't come back", async () => {
  const { queue, sent, change } = setup();
  change({ type: "lore.upsert", entry: { key: "harbor", name: "Harbor", kind: "location" } });
  const rewrite = (changes: object) =>
    queue.save(({ lore }) => lore.map((entry): Edit => ({ type: "lore.upsert", entry: { ...entry, ...changes } })));
  const first = queue.save(rename("Last Light"));
  const named = rewrite({ name: "Old harbor" });
  const removed = rewrite({ name: "New harbor" });
  await settled();
  await sent[0]?.answer();
  change({ type: "lore.upsert", entry: { ...(queue.latest().lore[0] as LoreEntry), looks: "grey stones" } });
  await sent[1]?.answer();
  await sent[2]?.answer();
  expect(await Promise.all([first, named])).toEqual([undefined, undefined]);
  expect(queue.latest().lore).toMatchObject([{ name: "Old harbor", looks: "grey stones" }]);

  change({ type: "lore.remove", key: "harbor" });
  await sent[3]?.answer();
  expect(await removed).toBe("it was changed or removed meanwhile");
  expect(queue.latest().lore).toEqual([]);
});
