/** Concept art of the story's people, creatures, places and things, and how they become objects of the game. */
import type { Done } from "../../../shared/bridge.ts";
import { objectOfCharacter, objectsOf, playing } from "../../../shared/design/cast.ts";
import type { Design } from "../../../shared/design/design.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId, byKey } from "../../../shared/design/lookup.ts";
import { type ImageRef, kept } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Character, ElementRef, LoreEntry } from "../../../shared/design/records/story.ts";
import { formOf, storyModule } from "../../../shared/design/story-modules.ts";
import { elementOf, refKey } from "../../../shared/design/story-refs.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { NO_ART } from "../../models/sending.ts";
import { characterConceptPrompt } from "../../prompts/concept-sheets.ts";
import { loreConceptPrompt } from "../../prompts/world-concepts.ts";
import { type Added, addObjectsOfPlace } from "../objects/planned-objects.ts";
import { referenceImages } from "../objects/references.ts";
import { ANY_PICTURE, type ArtHost, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { makeOne, makeOnePaid } from "../road/claims.ts";
import { draw, drawOne, lookOf, onePicture } from "../road/drawing.ts";
import { ASKED_NOW, isOutdone, overtake } from "../road/paid-jobs.ts";

const BUSY = { ok: false, error: "it's busy already" } as const;

/** How far up the places around an entry one looks for a painted one. */
const MOST_STEPS = 8;

const STORY_LENGTH = 600;

function missing({ kind, key }: ElementRef): Failure {
  return fail(`no ${kind === "character" ? "character" : "world entry"} "${key}"`);
}

function storyText(entry: Character | LoreEntry): string {
  return ("bio" in entry ? entry.bio : entry.description).trim();
}

function looksOf(entry: Character | LoreEntry): string {
  return entry.looks.trim() || storyText(entry);
}

function isLore(entry: Character | LoreEntry): entry is LoreEntry {
  return "description" in entry;
}

/** Earlier studios noted no id. */
type Entry = ElementRef & { id?: string };

export const STORY_CONCEPT = onePicture<Entry>("story concept", (host, to, concept, coming) =>
  host.edit((live) => conceptEdit(live, to, concept, coming)),
);

/** The very one that it was drawn for: another may have got its key since, or it another key. */
function entryOf(design: Design, { id, ...ref }: Entry): Character | LoreEntry | undefined {
  if (id === undefined) return elementOf(design, ref);
  return ref.kind === "character" ? byId(design.characters).get(id) : byId(design.lore).get(id);
}

/** Gives the entry new concept art; the one before it is kept among its earlier ones. */
function conceptEdit(design: Design, to: Entry, concept: ImageRef, coming = ASKED_NOW): Edit | Failure {
  const entry = entryOf(design, to);
  if (!entry) return REMOVED_MEANWHILE;
  const drawn = isOutdone(concept, [entry.concept, ...entry.concepts], coming)
    ? { ...entry, concepts: kept(concept, entry.concepts, entry.concept) }
    : { ...entry, concept, concepts: kept(entry.concept, entry.concepts, concept) };
  return isLore(entry) ? { type: "lore.upsert", entry: drawn } : { type: "character.upsert", character: drawn };
}

export async function generateStoryConcept(host: ArtHost, ref: ElementRef): Promise<Done> {
  const asked = (design: Design) => {
    const entry = elementOf(design, ref);
    if (!entry) return missing(ref);
    const isMap = isLore(entry) && formOf(entry.kind) === "map";
    if (!looksOf(entry) && !(isMap && entry.parent)) {
      return fail(isMap ? "Say what it's a map of first" : "Say what it looks like first");
    }
    return { key: jobKey.story(ref), edit: conceptEdit(design, ref, ANY_PICTURE) as Edit };
  };
  const result = await makeOnePaid(host, { busy: BUSY.error, signedOut: NO_ART, asked }, (key) => {
    const first = elementOf(host.design, ref) as Character | LoreEntry;
    const about = isLore(first) ? [first.kind, first.type, first.parent] : [];
    const like = [first.id, first.name, looksOf(first), first.panels, ...about, lookOf(host.design)];
    return drawOne(host, STORY_CONCEPT, key, { to: { ...ref, id: first.id }, like }, async (job, dataOf) => {
      const { design } = host;
      const entry = elementOf(design, ref) ?? first;
      const references = await referencesFor(host, entry);
      const options = { references: references.length > 0 };
      if (!isLore(entry)) {
        const prompt = characterConceptPrompt(design, entry, options);
        return draw(host, job, { prompt, references, aspectRatio: "16:9", dataOf });
      }
      const form = formOf(entry.kind);
      const painting = form !== "creature" && form !== "thing";
      return draw(host, job, {
        prompt: loreConceptPrompt(design, entry, options),
        references,
        aspectRatio: "16:9",
        painting,
        dataOf,
      });
    });
  });
  return result.ok ? { ok: true } : result;
}

/** A place or a thing looks as if it belonged to the painted place around it; then the game's look. */
async function referencesFor(host: ArtHost, entry: Character | LoreEntry): Promise<string[]> {
  const form = isLore(entry) ? formOf(entry.kind) : "character";
  const around = form === "place" || form === "thing" ? placeAround(host.design, entry) : undefined;
  const place = around && (await host.reference(around));
  if (!place) return referenceImages(host);
  return [place, ...(await referenceImages(host, STYLE_REFERENCE_COUNT - 1))];
}

function placeAround({ lore }: Design, { parent }: Character | LoreEntry): ImageRef | undefined {
  let place = byKey(lore).get(parent);
  for (let step = 0; place && step <= MOST_STEPS; step++) {
    if (formOf(place.kind) === "place" && place.concept) return place.concept;
    place = byKey(lore).get(place.parent);
  }
  return undefined;
}

const VEHICLE = /vehicle|ship|boat|cart|wagon|carriage|car\b|airship|train|mount|sled|raft/;
const PROP =
  /furniture|statue|sign|chest|crate|barrel|lamp|table|chair|bed|door|altar|fountain|well|tree|rock|prop|decor/;

/** What kind of object a thing of the story is, by the words for its type. */
export function thingKind(type: string): "vehicle" | "prop" | "item" {
  const words = type.toLowerCase();
  return VEHICLE.test(words) ? "vehicle" : PROP.test(words) ? "prop" : "item";
}

export type Sent = Added & { objectId?: string };

/** Makes objects of an entry that has concept art: a place becomes all that it is built from, anything else is one object. */
export async function sendToLibrary(host: ArtHost, ref: ElementRef): Promise<Sent> {
  const { design, session } = host;
  if (session.refusal !== null) return fail(session.refusal);
  const entry = elementOf(design, ref);
  if (!entry) return missing(ref);
  const form = isLore(entry) ? formOf(entry.kind) : "character";
  if (form === "map") return fail("A map stays on its Story page: pin the world's places on it");
  if (form === "idea") return fail("It stays as world knowledge: there's nothing of it to draw in the Library");
  const { concept } = entry;
  if (!concept) return fail("Generate its concept art first");

  if (!isLore(entry)) {
    // An object made of it that plays nobody now is taken up again, or the game would have two of them.
    const parted = objectsOf(design, ref).find((object) => playing(design, object).length === 0);
    return sendAsObject(host, entry, ref, "character", concept, objectOfCharacter(design, entry) ?? parted);
  }
  if (form === "place") {
    const from = { kind: ref.kind, key: ref.key, image: concept };
    return makeOne<Sent>(host, jobKey.story(ref), BUSY, () => addObjectsOfPlace(host, entry, from));
  }
  const made = design.board.find(({ from }) => from && refKey(from) === refKey(ref));
  const kind = form === "creature" ? "creature" : thingKind(entry.type || storyModule(entry.kind).typeName);
  return sendAsObject(host, entry, ref, kind, concept, made);
}

/** Has an object play the character that it stands for, if none does. */
function cast(design: Design, { kind, key }: ElementRef, object: string): Edit[] {
  const character = kind === "character" ? byKey(design.characters).get(key) : undefined;
  if (!character || objectOfCharacter(design, character)) return [];
  return [{ type: "character.upsert", character: { ...character, object } }];
}

/** Puts an entry on the board, or brings the object that was made of it up to date: one step, also for undo. */
async function sendAsObject(
  host: ArtHost,
  entry: Character | LoreEntry,
  ref: ElementRef,
  kind: BoardNode["kind"],
  concept: ImageRef,
  existing?: BoardNode,
): Promise<Sent> {
  const origin = { from: { kind: ref.kind, key: ref.key, image: concept }, imagePrompt: looksOf(entry) };
  const hasSheet = kind === "character" || kind === "creature";
  if (existing) {
    const result = await host.edit((live) => {
      const { sheet, sheetVersions } = byId(live.board).get(existing.id) ?? existing;
      const drawn = hasSheet && { sheet: concept, sheetVersions: kept(sheet, sheetVersions, concept) };
      const update: Edit = { type: "node.update", id: existing.id, patch: { ...origin, ...drawn } };
      return { type: "batch", edits: [...cast(live, ref, existing.id), update] };
    });
    if (result.ok && hasSheet) await overtake(host, [jobKey.sheet(existing.id)]);
    return result.ok ? { ok: true, added: [existing.name], objectId: existing.id } : result;
  }
  const description = storyText(entry).slice(0, STORY_LENGTH);
  const id = newId("n_");
  const node = { id, name: entry.name, kind, description, ...origin, ...(hasSheet && { sheet: concept }) };
  const result = await host.edit((live) =>
    elementOf(live, ref)
      ? { type: "batch", edits: [{ type: "node.add", node }, ...cast(live, ref, id)] }
      : missing(ref),
  );
  return result.ok ? { ok: true, added: [entry.name], objectId: id } : result;
}
