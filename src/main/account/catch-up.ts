/**
 * A game's ledger can say less than has happened: the studio was killed, or another computer wrote meanwhile. Here it learns of
 * that before the next exchange.
 */
import { hashText } from "../../shared/entities/canonical.ts";
import { isWritten } from "../../shared/entities/join-pieces.ts";
import type { SyncBase } from "../../shared/entities/sync.ts";
import type { Exchange } from "./games-api.ts";
import { hashesOf, type Pictures, type SyncState } from "./ledger.ts";

/** As if all that is here, but for newer pictures, had been agreed on: none of it is sent, and all of the account's is news. */
export function asLate(
  { next, underway, fetching, joining, sentOver, ...state }: SyncState,
  here: SyncBase,
  pictures: Pictures,
): SyncState {
  const since = Date.parse(state.syncedAt ?? "");
  const old = [...pictures].filter(([, [, changed]]) => changed < since);
  return { ...state, rev: 0, entities: here, files: { ...state.files, ...hashesOf(old) } };
}

/**
 * The studio was killed while it took over the account's changes. Either they are all in the design or none is: without
 * this, those that are would count as the user's own, and be sent back over newer ones. What was changed here since doesn't
 * tell.
 */
export function afterTakingOver({ next, ...state }: SyncState, here: SyncBase): SyncState {
  if (!next) return state;
  const taken = Object.keys({ ...next.entities, ...state.entities }).filter(
    (key) => next.entities[key] !== state.entities[key] && !(state.underway && key in state.underway),
  );
  const isIn = taken.length > 0 && !taken.some((key) => here[key] === state.entities[key]);
  return isIn ? { ...state, ...next } : state;
}

/** The studio was killed while it joined texts. Where what was here still stands alone, the account's text isn't in it yet. */
export function afterJoining({ joining = {}, ...state }: SyncState, here: SyncBase): SyncState {
  const [entities, texts] = [{ ...state.entities }, { ...state.texts }];
  for (const [key, { mine, entity, text }] of Object.entries(joining)) {
    if ((here[key] ?? "") !== mine) continue;
    entities[key] = entity;
    if (text === undefined) delete texts[key];
    else texts[key] = text;
  }
  return { ...state, entities, texts };
}

/** So long after a text was sent, one that knows nothing of it was written at the same time. Later, somebody wrote it anew. */
const CROSSED_MS = 90_000;

/**
 * Another computer sent its text in the same moment, and the account has it in place of ours. Both were made from what had been
 * agreed on before: that counts again, so that they are joined.
 */
export function afterCrossing(
  { sentOver = {}, ...state }: SyncState,
  { changes }: Pick<Exchange, "changes">,
): SyncState {
  const [entities, texts] = [{ ...state.entities }, { ...state.texts }];
  if (Date.now() - Date.parse(state.syncedAt ?? "") < CROSSED_MS) {
    for (const { key, json } of changes) {
      const [before, ours] = [sentOver[key], texts[key]];
      if (json === null || !before || !ours || json === before || !isUnknownTo(json, before, ours)) continue;
      entities[key] = hashText(before);
      texts[key] = before;
    }
  }
  return { ...state, entities, texts };
}

const segmenter = new Intl.Segmenter("ja", { granularity: "word" });

/** Whether a text has gone on from the earlier version: of the words that came and went since, it has at most half as in the later one. */
function isUnknownTo(text: string, before: string, after: string): boolean {
  const wordsIn = (text: string) =>
    new Set(Array.from(segmenter.segment(text), ({ segment, isWordLike }) => (isWordLike ? segment : "")));
  const [now, old, next] = [wordsIn(text), wordsIn(before), wordsIn(after)];
  const changed = [...old, ...next].filter((word) => old.has(word) !== next.has(word));
  const known = changed.filter((word) => now.has(word) === next.has(word));
  return changed.length > 0 && known.length <= changed.length / 2;
}

/**
 * The studio was killed while it fetched pictures. Those that got here are the account's own. What was drawn here since is newer
 * than the one that the account is known to have.
 */
export function afterFetching({ fetching = {}, ...state }: SyncState, pictures: Pictures): SyncState {
  const known = Object.entries(fetching).filter(([name]) => {
    const hash = pictures.get(name)?.[2];
    return hash !== undefined && hash !== state.seen[name]?.[2];
  });
  return { ...state, files: { ...state.files, ...Object.fromEntries(known) } };
}

/**
 * Something was on its way when an exchange was cut short, and this is what the account has now. What it knows of it isn't
 * news any more: sent again, it would take the place of what others have made of it since. What never got there stays news.
 */
export function afterCutShort(
  { underway = {}, ...state }: SyncState,
  here: SyncBase,
  pictures: Pictures,
  { changes, files }: Exchange,
): SyncState {
  const agreed = { entities: { ...state.entities }, files: { ...state.files } };
  const compare = (known: Record<string, string>, name: string, mine: string | null, theirs: string | null) => {
    const sent = underway[name];
    if (sent === undefined || theirs === (known[name] ?? null)) return; // what is there was there before
    if (theirs !== sent && mine !== sent) return; // both have gone on
    if (sent === null) delete known[name];
    else known[name] = sent;
  };
  const texts = { ...state.texts };
  for (const { key, json } of changes) {
    const hash = json === null ? null : hashText(json);
    const sent = underway[key];
    if (isWritten(key) && json !== null && hash !== sent) {
      // Where others have written on, it may have got there or not: then both texts are joined, on what was agreed before.
      // What was new did get there, since it is there.
      if (sent && !(key in state.entities)) agreed.entities[key] = sent;
      continue;
    }
    compare(agreed.entities, key, here[key] ?? null, hash);
    if (isWritten(key) && json !== null) texts[key] = json;
  }
  for (const { name, hash } of files) compare(agreed.files, name, pictures.get(name)?.[2] ?? null, hash);
  return { ...state, ...agreed, texts };
}
