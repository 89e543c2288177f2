import { z } from "zod";
import { Design } from "../design/design.ts";
import { settleDesign } from "../design/frozen.ts";
import { emptyDesign } from "../design/load.ts";
import { applyEdit } from "../edits/apply.ts";
import type { Edit } from "../edits/edit.ts";
import { frozenHash, hashText, sameJson } from "./canonical.ts";
import {
  applySyncEntities,
  type SyncBase,
  type SyncChange,
  syncBase,
  syncChanges,
  syncEntities,
  withOwnLists,
} from "./sync-entities.ts";

const SyncAnswer = z.looseObject({
  rev: z.number(),
  changes: z.array(z.object({ key: z.string(), json: z.string().nullable() })),
});
export type SyncAnswer = z.infer<typeof SyncAnswer>;

export type SyncExchange = {
  /** The open game's design at the moment of the call. */
  design: () => Design;
  /** What both sides agreed on last, and the number that the account gave it; empty and 0 for a first exchange. */
  base: SyncBase;
  rev: number;
  send: (body: { base: number; changes: (SyncChange & { at: number })[] }) => Promise<unknown>;
  apply: (edit: Edit) => Promise<{ ok: boolean; error?: string }>;
};

/** The whole design out of the account's pieces. Throws the validation's error when they make no valid design. */
export function designFromEntities(entities: Record<string, unknown>): Design {
  const design = withOwnLists(emptyDesign());
  applySyncEntities(design, entities);
  return settleDesign(Design.parse(design));
}

/**
 * One exchange with the account's copy: sends what changed here, and applies what changed there as one edit. What the
 * user changed while the request was under way stays, and is sent by the next exchange. Throws when any of it fails;
 * the caller then keeps its old base.
 */
export async function syncStep({ design, base, rev, send, apply }: SyncExchange) {
  const sentDesign = design();
  const sent = syncEntities(sentDesign);
  const changes = syncChanges(sent, base);
  const at = Date.now();
  const answer = SyncAnswer.parse(await send({ base: rev, changes: changes.map((change) => ({ ...change, at })) }));

  const live = syncEntities(design());
  const incoming = new Map<string, unknown>();
  const nextBase = syncBase(sent);
  for (const { key, json } of answer.changes) {
    if (sameJson(live.get(key), sent.get(key))) incoming.set(key, json === null ? null : JSON.parse(json));
    else if (json === null) delete nextBase[key];
    else nextBase[key] = hashText(json);
  }

  if (incoming.size > 0) {
    const edit = { type: "sync.apply", entities: Object.fromEntries(incoming) };
    const applied = await apply(edit);
    if (!applied.ok) throw new Error(applied.error || "the account's copy couldn't be opened");
    // The live design may hold newer edits: what both sides agree on is the sent design with the account's changes.
    const agreed = applyEdit(sentDesign, edit);
    const entities = agreed.ok ? syncEntities(agreed.design) : new Map<string, unknown>();
    for (const key of incoming.keys()) {
      if (entities.has(key)) nextBase[key] = frozenHash(entities.get(key));
      else delete nextBase[key];
    }
  }
  return { rev: answer.rev, base: nextBase, sent: changes.length, received: incoming.size, answer };
}
