import { expect, test } from "vitest";
import type { EditAnswer } from "../../shared/bridge.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import type { ProjectState } from "../../shared/games.ts";
import { createEditQueue } from "./edit-queue.ts";

/** A main process that answers an edit when the test says so. */
function setup() {
  let design = emptyDesign();
  const sent: { edit: Edit; answer(): Promise<void>; fail(error: string): Promise<void> }[] = [];
  const warnings: string[] = [];
  const queue = createEditQueue(
    design,
    (edit) =>
      new Promise<EditAnswer>((resolve, reject) => {
        sent.push({
          edit,
          async answer() {
            const result = applyEdit(design, edit);
            if (result.ok) design = result.design;
            const state = { design } as ProjectState;
            resolve(result.ok ? { ok: true, state } : { ok: false, error: result.error, state });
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
  return { queue, sent, warnings };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));
const rename = (title: string) => ({ type: "rename", title });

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
  queue.follow(pushed);
  expect(queue.latest()).toBe(pushed);
  const done = queue.apply(rename("Mine"));
  await settled();
  await sent[0]?.answer();
  await done;
  queue.follow(pushed); // again, since something else of the game changed
  expect(queue.latest()).toMatchObject({ title: "Mine" });
  queue.follow(first);
  expect(queue.latest()).toBe(first);
});
