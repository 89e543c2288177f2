/** A look tried out: a few pictures of what the game could look like in it. */
import type { ShotKind, SnapshotAnswer, SnapshotRequest } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { SNAPSHOT_SHOTS, type Snapshot, type SnapshotShot, type Style } from "../../../shared/design/records/style.ts";
import { type Failure, fail } from "../../../shared/edits/edit.ts";
import { STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { SPRITE_STYLES } from "../../../shared/look/styles.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { NO_ART } from "../../models/sending.ts";
import { DEFAULT_SNAPSHOT_SHOTS, snapshotPrompt } from "../../prompts/game-pictures.ts";
import { library } from "../library/library.ts";
import { referencePicture } from "../library/library-pictures.ts";
import { type ArtHost, REMOVED_MEANWHILE, uploaded } from "../road/art-host.ts";
import { makePaid, type Run, runAll } from "../road/claims.ts";
import { draw, drawOne, onePicture } from "../road/drawing.ts";
import { isOutdone, OUTDONE } from "../road/paid-jobs.ts";
import type { Made } from "../road/receipts.ts";

/**
 * Keeps named trial looks in the design and draws a few pictures for each. A new snapshot is first
 * added with captions but no images, because every drawing job looks it up by id and the finished
 * picture is written back into it by shot kind. Within a snapshot the kind identifies a shot: it
 * forms the job key, decides which picture is replaced and matches results to answers. Redrawing
 * takes the same path for a single kind. Checks on limits and kinds are handed to the paid run,
 * and its error is returned with an empty list of shots.
 */
const SNAPSHOTS_KEPT = 12;
/** When a snapshot is made, and later on. */
const [MOST_SHOTS, MOST_PICTURES] = [5, 6];
/**
 * Limits how many shots of one new snapshot are drawn side by side.
 */
const SHOTS_AT_ONCE = 3;
/**
 * Applies to the library ids, to the game's own images and again to both together.
 */
const MOST_REFERENCES = 8;
/**
 * Limits the base name only; a number added to make it unique comes on top.
 */
const NAME_LENGTH = 56;

type Shot = { kind: ShotKind; caption?: string };
type ShotAnswer = SnapshotAnswer["shots"][number];

/**
 * Writes a finished picture into its snapshot. It works on the live design, so shots finished by
 * other jobs in the meantime are kept.
 */
export const SNAPSHOT_SHOT = onePicture<{ snapshot: string } & Required<Shot>>(
  "snapshot shot",
  (host, to, image, coming) =>
    host.edit((live) => {
      // The snapshot may have been removed while the picture was being drawn.
      const snapshot = byId(live.style.snapshots).get(to.snapshot);
      if (!snapshot) return REMOVED_MEANWHILE;
      const shot: SnapshotShot = { kind: to.kind, caption: to.caption, image };
      const before = snapshot.shots.find(({ kind }) => kind === to.kind);
      if (isOutdone(image, [before?.image], coming)) return OUTDONE;
      // A redrawn shot keeps its place in the list; a new kind goes to the end.
      const shots = before ? snapshot.shots.map((old) => (old === before ? shot : old)) : [...snapshot.shots, shot];
      return { type: "snapshot.upsert", snapshot: { ...snapshot, shots } };
    }),
);

async function drawShot(host: ArtHost, snapshotId: string, { kind, caption }: Shot): Promise<Made> {
  const asked = snapshotOf(host, snapshotId);
  if (!asked) return fail(`no snapshot ${snapshotId}`);
  // Only an absent caption falls back to the stored one; an empty one that was passed counts as
  // given.
  const words = caption ?? asked.shots.find((shot) => shot.kind === kind)?.caption ?? "";
  const to = { snapshot: snapshotId, kind, caption: words };
  const { preset, direction, palette } = asked;
  const like = [words, preset, direction, palette, host.design.style.camera];
  return drawOne(host, SNAPSHOT_SHOT, jobKey.shot(snapshotId, kind), { to, like }, async (job, dataOf) => {
    // Read again when the job runs, so later changes to the look count; if the snapshot is gone,
    // the earlier copy serves for the prompt.
    const snapshot = snapshotOf(host, snapshotId) ?? asked;
    const references = await referencesFor(host, snapshot);
    const shown = { references: references.length > 0 };
    const prompt = snapshotPrompt(host.design, snapshot, { kind, caption: words }, shown);
    return draw(host, job, { prompt, references, aspectRatio: "16:9", dataOf });
  });
}

/**
 * A shot with no result at all is reported as failed, like one with an error.
 */
function answerOf(kind: ShotKind, made: Made | undefined): ShotAnswer {
  return made?.ok ? { kind, ok: true } : { kind, ...fail(made?.error ?? "") };
}

function snapshotOf({ design }: ArtHost, id: string): Snapshot | undefined {
  return byId(design.style.snapshots).get(id);
}

/** What the look was made after; without anything, the game's references, unless another look has set these. */
async function referencesFor(host: ArtHost, { references }: Snapshot): Promise<string[]> {
  const { style } = host.design;
  // The snapshot's own references win. Without them, a style that already has a snapshot set gives
  // none, and otherwise the latest few of the game's references are used.
  const own = references.length > 0 ? references : style.snapshot ? [] : style.references.slice(-STYLE_REFERENCE_COUNT);
  const urls = await Promise.all(own.slice(0, STYLE_REFERENCE_COUNT).map((picture) => host.reference(picture)));
  // References the host can't provide are dropped, and the drawing goes on with the rest.
  return urls.filter((url) => url !== null);
}

const WHICH_SHOTS = `which shots? ${SNAPSHOT_SHOTS.join(", ")}`;

/** Makes a snapshot and draws its pictures. */
export async function newSnapshot(host: ArtHost, request: SnapshotRequest): Promise<SnapshotAnswer> {
  // An empty list counts like none and gets the default shots.
  const given = request.shots?.length ? request.shots : DEFAULT_SNAPSHOT_SHOTS.map((kind): Shot => ({ kind }));
  // The first of each kind wins, since job keys are built from the kind: level, level with another
  // caption, then a second kind leaves two shots.
  const once = given.filter(({ kind }, at) => given.findIndex((shot) => shot.kind === kind) === at);
  // Unknown kinds go before the cut, so they don't use up places.
  const shots = once.filter(({ kind }) => SNAPSHOT_SHOTS.includes(kind)).slice(0, MOST_SHOTS);
  // Made before the snapshot exists, because the job keys need it.
  const id = newId("snap_");
  const asked = ({ style }: Design) => {
    if (shots.length === 0) return fail(WHICH_SHOTS);
    return style.snapshots.length >= SNAPSHOTS_KEPT
      ? fail(`A game keeps ${SNAPSHOTS_KEPT} snapshots at most: remove one first.`)
      : shots.map(({ kind }) => ({ key: jobKey.shot(id, kind) }));
  };
  // Set inside the paid run and read after it, to tell which library ids were not found.
  let missing: readonly string[] = [];
  const made = await makePaid(host, { signedOut: NO_ART, asked }, async (_, run) => {
    // Must come before the drawing: a shot whose snapshot isn't in the design fails.
    const added = await addSnapshot(host, id, request, shots);
    if (!added.ok) return added;
    missing = added.missing;
    return drawShots(host, id, shots, run);
  });
  // Tells a failure of the whole run from the map of results by key.
  if ("error" in made) return { shots: [], ...made };
  const answers = shots.map(({ kind }) => answerOf(kind, made.get(jobKey.shot(id, kind))));
  const gone = missing.length > 0 ? { error: `not in the library: ${missing.join(", ")}` } : {};
  // One drawn shot is enough for success; library ids not found are told in the error even then.
  return { ok: answers.some(({ ok }) => ok), id, shots: answers, ...gone };
}

/** Puts a snapshot without pictures into the design, and says what the library lacks of its references. */
async function addSnapshot(
  host: ArtHost,
  id: string,
  request: SnapshotRequest,
  shots: readonly Shot[],
): Promise<{ ok: true; missing: string[] } | Failure> {
  const { refs, missing } = await libraryRefs(host, request.library ?? []);
  const own: ImageRef[] = [];
  // Images the host can't take up are left out without being reported.
  for (const image of (request.images ?? []).slice(0, MOST_REFERENCES)) {
    if (await host.takeUp(image)) own.push(uploaded(image));
  }
  // Read after the awaits above, so the name is compared with the snapshots there are now.
  const { style } = host.design;
  const preset = request.preset ?? style.preset;
  // Library references come first when the list is cut: six of them and four own images keep all
  // six and two of the own.
  const snapshot: Snapshot = {
    id,
    name: nameFor(style, preset, request.name),
    ...(preset && { preset }),
    direction: request.direction?.trim() ?? "",
    palette: request.palette ?? [],
    references: [...refs, ...own].slice(0, MOST_REFERENCES),
    shots: shots.map(({ kind, caption = "" }) => ({ kind, caption: caption.trim() })),
    createdAt: new Date().toISOString(),
  };
  const added = await host.edit({ type: "snapshot.upsert", snapshot });
  return added.ok ? { ok: true, missing } : added;
}

/** Three at a time. Those that wait are marked as such. */
async function drawShots(host: ArtHost, id: string, shots: readonly Shot[], run: Run) {
  const { generating } = host.session;
  // The suffix keeps the waiting mark apart from the key of the job itself.
  const waiting = (kind: ShotKind) => `${jobKey.shot(id, kind)}:queued`;
  // All are marked before the first job starts, so those beyond the first three show as waiting.
  for (const { kind } of shots) generating.add(waiting(kind));
  const jobs = shots.map((shot) => {
    const key = jobKey.shot(id, shot.kind);
    const draws = async () => {
      // Removed as soon as the shot's turn comes, before its drawing begins.
      generating.delete(waiting(shot.kind));
      return new Map([[key, await drawShot(host, id, shot)]]);
    };
    return { keys: [key], run: draws };
  });
  return runAll(jobs, run, SHOTS_AT_ONCE);
}

/** Draws one of a snapshot's pictures again, or adds one. */
export async function redrawShot(host: ArtHost, id: string, kind: ShotKind, caption?: string): Promise<SnapshotAnswer> {
  const key = jobKey.shot(id, kind);
  const asked = ({ style }: Design) => {
    if (!SNAPSHOT_SHOTS.includes(kind)) return fail(WHICH_SHOTS);
    const snapshot = byId(style.snapshots).get(id);
    if (!snapshot) return fail(`no snapshot ${id}`);
    // A full snapshot still lets a kind it has be redrawn; only a further kind is refused.
    const isFull = snapshot.shots.length >= MOST_PICTURES && !snapshot.shots.some((shot) => shot.kind === kind);
    return isFull ? fail(`a snapshot has ${MOST_PICTURES} pictures at most`) : [{ key }];
  };
  // Draws only if the key is free; otherwise the map stays empty.
  const made = await makePaid(host, { busy: "already being drawn", signedOut: NO_ART, asked }, async (free, run) =>
    free.has(key)
      ? new Map([[key, await run({ keys: [key], run: () => drawShot(host, id, { kind, caption }) })]])
      : new Map(),
  );
  if ("error" in made) return { shots: [], ...made };
  const answer = answerOf(kind, made.get(key));
  return { ok: answer.ok, id, shots: [answer], ...(!answer.ok && { error: answer.error }) };
}

/** A name that no other snapshot of the game has. */
function nameFor({ snapshots }: Pick<Style, "snapshots">, preset?: Style["preset"], name = ""): string {
  // A name of spaces only counts as none, and the label of the preset is tried next.
  const base = (name.trim() || (preset && SPRITE_STYLES[preset].label) || "New look").slice(0, NAME_LENGTH);
  const taken = new Set(snapshots.map((snapshot) => snapshot.name));
  // Counting starts at 2 for the second: with "Noir" and "Noir 2" taken, the result is "Noir 3".
  for (let n = 1; ; n++) {
    const next = n === 1 ? base : `${base} ${n}`;
    if (!taken.has(next)) return next;
  }
}

/** Pictures of the reference library, kept as the game's own. */
async function libraryRefs(host: ArtHost, ids: readonly string[]): Promise<{ refs: ImageRef[]; missing: string[] }> {
  // Without ids the library isn't opened; if it can't be found, every id is returned as missing.
  const found = ids.length > 0 ? await library() : null;
  if (!found) return { refs: [], missing: [...ids] };
  const refs: ImageRef[] = [];
  const missing: string[] = [];
  for (const id of ids.slice(0, MOST_REFERENCES)) {
    // A picture that fails to load counts as missing, so the others are still kept.
    const picture = await referencePicture(host.pictures, found, id).catch(() => null);
    if (!picture) missing.push(id);
    else {
      const name = `Library: ${picture.entry.game} · ${picture.entry.name}`;
      refs.push(uploaded(await host.storeImage(picture.png), name));
    }
  }
  return { refs, missing };
}
