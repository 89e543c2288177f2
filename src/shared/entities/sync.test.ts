import { expect, test } from "vitest";
import { emptyDesign } from "../design/load.ts";
import { applyEdit } from "../edits/apply.ts";
import type { Edit } from "../edits/edit.ts";
import { numbers } from "../testing/random.ts";
import { joinPieces } from "./join-pieces.ts";
import {
  baseFromEntities,
  designFromEntities,
  type SyncExchange,
  syncBase,
  syncChanges,
  syncEntities,
  syncStep,
} from "./sync.ts";

type Change = { key: string; json: string | null };

/** The account's copy of a game: the newest change of every piece wins. */
class Account {
  rev = 0;
  pieces = new Map<string, { json: string | null; rev: number }>();

  exchange(base: number, changes: Change[]) {
    const news = [...this.pieces].filter(([key, { rev }]) => rev > base && !changes.some((sent) => sent.key === key));
    this.rev++;
    for (const { key, json } of changes) this.pieces.set(key, { json, rev: this.rev });
    return { rev: this.rev, changes: news.map(([key, { json }]) => ({ key, json })), files: [] };
  }

  entities(): Record<string, unknown> {
    return Object.fromEntries([...this.pieces].map(([key, { json }]) => [key, JSON.parse(json ?? "null")]));
  }
}

/** One computer with the game open. */
class Computer {
  design = emptyDesign();
  last: { rev: number; base: Record<string, string> } = { rev: 0, base: {} };
  sent: Change[] = [];
  /** What the user does while the request is under way. */
  meanwhile: Edit[] = [];

  constructor(readonly account: Account) {}

  /** A second computer starts from the account's copy. */
  fetch(): void {
    const entities = this.account.entities();
    this.design = designFromEntities(entities);
    this.last = { rev: this.account.rev, base: baseFromEntities(this.design, entities) };
  }

  edit(...edits: Edit[]): void {
    const result = applyEdit(this.design, { type: "batch", edits });
    if (!result.ok) throw new Error(result.error);
    this.design = result.design;
  }

  async sync(changes: Partial<SyncExchange> = {}) {
    const step = await syncStep({
      design: () => this.design,
      ...this.last,
      send: async (body) => {
        this.sent = body.changes.map(({ key, json }) => ({ key, json }));
        const answer = this.account.exchange(body.base, body.changes);
        this.edit(...this.meanwhile.splice(0));
        return answer;
      },
      apply: async (edit) => {
        this.edit(edit(this.design));
        return { ok: true };
      },
      ...changes,
    });
    this.last = step;
    return step;
  }
}

function put(id: string, key: string, name = key): Edit {
  return { type: "entity.restore", kind: "node", id, value: { id, key, name } };
}

async function twoComputers(...edits: Edit[]): Promise<[Computer, Computer]> {
  const account = new Account();
  const [one, two] = [new Computer(account), new Computer(account)];
  one.edit(...edits);
  await one.sync();
  two.fetch();
  return [one, two];
}

test("a design is cut into pieces and only what changed is sent", async () => {
  const computer = new Computer(new Account());
  const orders = ["section", "node", "mechanic", "character", "lore", "sound"].map((kind) => `order:${kind}`);
  await computer.sync();
  expect(computer.sent.map(({ key }) => key)).toEqual(["title:title", "style:style", ...orders]);

  computer.edit({ type: "rename", title: "Caves" });
  await computer.sync();
  expect(computer.sent).toEqual([{ key: "title:title", json: '"Caves"' }]);

  computer.edit(put("n_1", "door"), put("n_2", "key"));
  await computer.sync();
  computer.edit({ type: "entity.restore", kind: "node", id: "n_1", value: computer.design.board[0], index: 1 });
  await computer.sync();
  expect(computer.sent).toEqual([{ key: "order:node", json: '["n_2","n_1"]' }]);

  computer.edit({ type: "entity.restore", kind: "node", id: "n_1", value: null });
  await computer.sync();
  expect(computer.sent).toContainEqual({ key: "node:n_1", json: null });
  await computer.sync();
  expect(computer.sent).toEqual([]);
  expect(designFromEntities(computer.account.entities())).toEqual(computer.design);
});

test("two computers come to the same game, and an edit made meanwhile wins", async () => {
  const [one, two] = await twoComputers(put("n_1", "door"), put("n_2", "key"));
  one.edit(put("n_1", "door", "From one"), { type: "entity.restore", kind: "node", id: "n_2", value: null });
  await one.sync();
  two.meanwhile = [put("n_1", "door", "From two")];
  expect(await two.sync()).toMatchObject({ sent: 0, received: 3 }); // n_1 as both have made it, n_2 and the order
  expect(two.design.board.map(({ name }) => name)).toEqual(["From two"]);
  await two.sync();
  await one.sync();
  expect(one.design).toEqual(two.design);
  expect(one.design.board).toHaveLength(1);
});

test("two computers that gave one key to two things agree on who keeps it", async () => {
  const [one, two] = await twoComputers();
  one.edit(put("n_b", "door"));
  two.edit(put("n_a", "door"), put("n_c", "door_2"));
  for (const computer of [one, two, one, two]) await computer.sync();
  expect(one.design.board.map(({ id, key }) => `${id} ${key}`).sort()).toEqual([
    "n_a door",
    "n_b door_3",
    "n_c door_2",
  ]);
  expect(one.design).toEqual(two.design);
});

test("three computers that add, remove and exchange at any time end with the same game", async () => {
  for (let seed = 1; seed <= 400; seed++) {
    const pick = numbers(seed);
    const [one, two] = await twoComputers();
    const three = new Computer(one.account);
    three.fetch();
    const computers = [one, two, three];
    for (let step = 0; step < 12; step++) {
      const computer = computers[pick(3)] as Computer;
      const id = `n_${"abcdefgh"[pick(8)]}`;
      if (pick(3) === 0) await computer.sync();
      else if (computer.design.board.some((node) => node.id === id)) computer.edit({ type: "node.remove", id });
      else computer.edit({ type: "node.add", node: { id, name: "Door" } });
    }
    for (let round = 0; round < 8; round++) for (const computer of computers) await computer.sync();
    expect([two.design, three.design], `seed ${seed}`).toEqual([one.design, one.design]);
    expect(three.sent).toEqual([]);
  }
});

test("a user whose object loses its key to another's is told", async () => {
  const [one, two] = await twoComputers();
  one.edit(put("n_a", "door"));
  two.edit(put("n_b", "door", "Oak door"));
  await one.sync();
  const warnings: string[] = [];
  const apply: SyncExchange["apply"] = async (edit) => {
    const result = applyEdit(two.design, edit(two.design));
    if (result.ok) warnings.push(...(result.warnings ?? []));
    return result;
  };
  await two.sync({ apply });
  expect(warnings).toEqual([expect.stringMatching(/^"Oak door" has the key "door_2" now/)]);
});

test("what two computers wrote on one page is on both, down to its rows, numbers and pictures", () => {
  const picture = (id: string) => ({ id, prompt: "", source: "generated", createdAt: "" });
  const nell = (name: string, concept: string, ...rows: [label: string, value: string][]) => ({
    id: "ch_nell",
    name,
    concept: picture(concept),
    concepts: concept === "old" ? [] : [picture("old")],
    panels: [{ id: "p_1", kind: "fields", rows: rows.map(([label, value]) => ({ label, value })) }],
  });
  const lost: string[] = [];
  const agreed = nell("Nell", "old", ["Age", "30"], ["Home", "Rye"]);
  const mine = nell("Old Nell", "mine", ["Age", "31"], ["Home", "Rye"], ["Fear", "The sea"]);
  const theirs = nell("Nelly", "theirs", ["Age", "32"], ["Home", "Hythe"], ["Pet", "A gull"]);
  expect(joinPieces(agreed, mine, theirs, lost)).toEqual({
    ...nell("Old Nell", "mine", ["Age", "31"], ["Home", "Hythe"], ["Fear", "The sea"], ["Pet", "A gull"]),
    concepts: [picture("theirs"), picture("old")],
  });
  expect(lost).toEqual(["Nelly", "32"]);

  const jump = (...numbers: [key: string, value: number][]) => ({
    numbers: numbers.map(([key, value]) => ({ key, value })),
  });
  const both = joinPieces(jump(["speed", 1], ["height", 1]), jump(["speed", 2], ["height", 1]), jump(["speed", 1]), []);
  expect(both).toEqual(jump(["speed", 2]));

  const wolf = (description: string, film: string, versions: string[] = []) => ({
    id: "n_wolf",
    description,
    animations: [{ id: "a_run", frames: 4, sheet: { id: film }, versions: versions.map((id) => ({ sheet: { id } })) }],
  });
  const [old, here, there] = [wolf("Grey.", "old"), wolf("Grey.\n\nFast.", "mine"), wolf("A grey one.", "theirs")];
  expect(joinPieces(old, wolf("Grey.\n\nFast.", "old"), there, [])).toEqual(wolf("A grey one.\n\nFast.", "theirs"));
  expect(joinPieces(old, here, there, [])).toEqual(wolf("A grey one.\n\nFast.", "mine", ["theirs"]));
});

test("a failed exchange applies nothing", async () => {
  const computer = new Computer(new Account());
  const before = computer.design;
  const answers = [{ rev: 1 }, { rev: 1, changes: [{ key: "title:title", json: "{" }] }];
  for (const answer of answers) await expect(computer.sync({ send: async () => answer })).rejects.toThrow();
  const change = { rev: 1, changes: [{ key: "title:title", json: '"There"' }] };
  const refused = { send: async () => change, apply: async () => ({ ok: false }) };
  await expect(computer.sync(refused)).rejects.toThrow("the account's copy couldn't be opened");
  expect(computer.design).toBe(before);
});

test("pieces without a title or style make a design of the usual ones", () => {
  expect(designFromEntities({})).toEqual(emptyDesign());
  expect(() => designFromEntities({ "node:n_1": {} })).toThrow();
  expect(syncChanges(syncEntities(emptyDesign()), syncBase(syncEntities(emptyDesign())))).toEqual([]);
});
