/*
 * Joins texts that were changed both here and on another computer since the two last agreed.
 * `joinTexts` picks them out by comparing hashes, has the new agreement noted, and then writes the
 * joined texts into the session as one edit. Where the agreed text is still known, `bothWrote`
 * joins the two versions from it; elsewhere the other computer's version is taken whole.
 */
import { cut } from "../../shared/cut-text.ts";
import { frozenHash, hashText, sameJson } from "../../shared/entities/canonical.ts";
import { collectionOf, parseTargetKey } from "../../shared/entities/collections.ts";
import { isWritten } from "../../shared/entities/join-pieces.ts";
import { bothWrote, type SyncBase, syncBase, syncEntities } from "../../shared/entities/sync.ts";
import type { EditOrigin } from "../../shared/history.ts";
import type { ProjectSession } from "../session/project-session.ts";
import type { Exchange } from "./games-api.ts";
import type { SyncState } from "./ledger.ts";

/**
 * `entities` has a hash for each key, `texts` the JSON behind some of them, from which a join can
 * start.
 */
type Agreed = Pick<SyncState, "entities" | "texts">;

/** Whether texts that the account knows have been changed here. Others may have written in them, too. */
export function hasWritten(here: SyncBase, { entities }: Agreed): boolean {
  // A text that was removed here counts as changed, one that the account doesn't know yet doesn't.
  return Object.keys(entities).some((key) => isWritten(key) && here[key] !== entities[key]);
}

/**
 * Brings what was written here together with what the account has got from other computers meanwhile. Sent as it is, the one
 * would take the place of the other. Gives what the user has to know.
 */
export async function joinTexts(
  session: ProjectSession,
  { entities, texts = {} }: Agreed,
  { changes }: Pick<Exchange, "changes">,
  { origin, note }: { origin: EditOrigin; note: (agreed: Agreed & Pick<SyncState, "joining">) => Promise<void> },
): Promise<string[]> {
  // Left out are removals, keys without an agreement, and texts that still have the agreed hash.
  const news = changes.flatMap(({ key, json }) => {
    const isNews = json !== null && isWritten(key) && key in entities && hashText(json) !== entities[key];
    return isNews ? [{ key, json, theirs: JSON.parse(json) as unknown }] : [];
  });
  const changedHere = () => {
    const here = syncEntities(session.design);
    // With "a" agreed, "b" here and "c" there need joining; "b" on both sides doesn't.
    return news.filter(({ key, theirs }) => {
      const mine = here.get(key);
      return frozenHash(mine) !== entities[key] && !sameJson(mine, theirs);
    });
  };
  const both = changedHere();
  // Their version becomes the agreed one, so whatever the join keeps from here counts as a change
  // against it.
  const agreed = {
    entities: { ...entities, ...Object.fromEntries(both.map(({ key, json }) => [key, hashText(json)])) },
    texts: { ...texts, ...Object.fromEntries(both.map(({ key, json }) => [key, json])) },
  };
  const notes: string[] = [];
  if (both.length === 0) return notes;
  const before = syncBase(syncEntities(session.design));
  const joining = both.map(({ key }) => {
    return [key, { mine: before[key] ?? "", entity: entities[key] ?? "", text: texts[key] }] as const;
  });
  // Noted before the edit: if the program ends in between, `joining` still has the state here and
  // the old agreement that was just replaced.
  await note({ ...agreed, joining: Object.fromEntries(joining) });
  const applied = await session.applyEdits((live) => {
    // Read anew, since the texts may have changed while the note was being written.
    const here = syncEntities(live);
    const joined = both.map(({ key, theirs }) => {
      const [mine, text] = [here.get(key), texts[key]];
      // A text that doesn't fit the agreed hash is no common start, and a join from it would find
      // wrong differences.
      const known = text !== undefined && hashText(text) === entities[key] ? JSON.parse(text) : undefined;
      const result = known && bothWrote(key, known, mine, theirs);
      notes.push(...notesOn(key, theirs, mine === undefined, result?.lost));
      return [key, result ? result.value : theirs];
    });
    return [{ type: "sync.apply", entities: Object.fromEntries(joined) }];
  }, origin);
  if (!applied.ok) throw new Error(applied.error);
  return notes;
}

function notesOn(key: string, value: unknown, isGone: boolean, lost: readonly string[] | undefined): string[] {
  // A join that lost nothing gives an empty list, and so no note at all.
  if (lost) return lost.map(gaveWay);
  const { kind = "", id = "" } = parseTargetKey(key) ?? {};
  const name = `"${collectionOf(kind)?.name(value) || id}"`;
  return isGone
    ? [`${name} was removed here while another computer changed it, so it is back.`]
    : [`${name} was changed on another computer, too, and is as it was written there. The history has yours.`];
}

/** The user wrote these words themselves, elsewhere. */
export function gaveWay(words: string): string {
  return `Two computers have changed the same words. What you wrote here stands, in place of “${cut(words)}”.`;
}
