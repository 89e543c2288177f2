/** The audio of a game's sounds: made from their descriptions, or brought by the user. */
import { createHash } from "node:crypto";
import type { SoundOutcome } from "../../../shared/art.ts";
import type { Done } from "../../../shared/bridge.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId, byKey } from "../../../shared/design/lookup.ts";
import type { Sound } from "../../../shared/design/records/sound.ts";
import { madeSeconds, soundLoops } from "../../../shared/design/sound-facts.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { inPlainWords, writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { askedBpm, makeMusic, makeSound, musicPrompt, NO_SOUND } from "../../models/audio.ts";
import type { SoundUse } from "../../sound/finish.ts";
import { audioFileKind, gameAudioProblem } from "../../sound/game-audio.ts";
import { type ArtHost, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { type Asked, makePaid, runAll } from "../road/claims.ts";
import { OUTDONE, overtake, payForOne } from "../road/paid-jobs.ts";
import { type Made, type PaidJob, type Pipeline, spent } from "../road/receipts.ts";

const MAX_UPLOAD_MB = 50;
/**
 * 50 * 1024 * 1024 is 52,428,800 bytes. A file of exactly this size still passes, as uploadProblem
 * refuses only larger ones.
 */
const MAX_UPLOAD_BYTES = MAX_UPLOAD_MB * 1024 * 1024;

/**
 * Used twice by makeOneSound: before paying, when the file changed while the sound waited, and
 * afterwards in place of the general OUTDONE.
 */
const OWN_MEANWHILE = "it has got other audio meanwhile, which is kept";

/** What was paid for, and for which sound. `before` is the file that the sound had when it was asked for. */
type MadeSound = { at: number; id: string; before: string | undefined; use: SoundUse };

export const SOUND: Pipeline<MadeSound> = {
  name: "sound",
  async finish(host, { at, id, before, use }, job) {
    const finished = await host.pictures.run("finishSound", await job.bytes(at), use);
    // Nothing could ever be made of it, so it isn't kept for the next try.
    if (!finished) return spent(`${modelFor(use)} sent back audio the app can't read. Try again.`);
    // Written before the edit, so that the design doesn't name a file that isn't there yet.
    const file = await keepSoundFile(host, id, "-made", finished.file, "wav");
    // Converting and writing take time, so the sound is looked up again in the live design: it may
    // be gone or have other audio by now.
    const result = await host.edit((live) => {
      const sound = byId(live.sounds).get(id);
      if (!sound) return REMOVED_MEANWHILE;
      // A sound without a file has nothing to lose, so it takes the made audio in any case.
      // Otherwise, if it had a.wav when asked for and has b.ogg now, b.ogg counts as newer and
      // stays, unless the sound is wanted anew.
      const hasNewer = sound.file !== undefined && (job.coming().isOvertaken || sound.file !== before);
      // The name holds a hash of the content, so a sound that already has this very file isn't
      // taken for outdone when finishing is repeated.
      if (hasNewer && sound.file !== file && !job.isWantedAnew) return OUTDONE;
      return { type: "sound.upsert", sound: { ...sound, source: "generated", file } };
    });
    return result.ok ? { ok: true } : result;
  },
};

function modelFor({ kind }: { kind: string }): string {
  return kind === "music" ? "Murl" : "Zint";
}

/** Makes sounds from their descriptions. Each outcome's id is the key that was asked for, in the order of the keys. */
export async function makeSounds(host: ArtHost, wanted: readonly string[]): Promise<SoundOutcome[]> {
  // A Set keeps the order of first appearance: "a", "b", "a" gives two outcomes, for a and then b.
  const names = [...new Set(wanted)];
  const costs = new Map<string, number>();
  let sounds = byKey(host.design.sounds);
  // Reads `sounds` at the time of the call, so it follows what `asked` last saw. A name without a
  // sound gets a key of its own, under which its refusal is found again at the end.
  const keyOf = (name: string) => jobKey.sound(sounds.get(name)?.id ?? `none:${name}`);
  const asked = (design: Design) => {
    sounds = byKey(design.sounds);
    return names.map((name) => ({ key: keyOf(name), ...whyNotMade(name, sounds.get(name)) }));
  };
  const made = await makePaid(host, { busy: "already being made", signedOut: NO_SOUND, asked }, (free, run) => {
    const all = names.flatMap((name) => sounds.get(name) ?? []).filter((sound) => free.has(jobKey.sound(sound.id)));
    const jobs = all.map((sound) => {
      const key = jobKey.sound(sound.id);
      const tell = (usd: number) => costs.set(sound.key, usd);
      return { keys: [key], run: async () => new Map([[key, await makeOneSound(host, sound, tell)]]) };
    });
    return runAll(jobs, run);
  });
  // An error of the whole run is given to every name. The cost is compared with undefined, so that
  // a cost of 0 is still reported.
  return names.map((id) => {
    const one = "error" in made ? made : (made.get(keyOf(id)) as Made);
    const costUsd = costs.get(id);
    return { id, ...one, ...(costUsd !== undefined && { costUsd }) };
  });
}

/** What may speak against a sound before anything is paid for. */
function whyNotMade(key: string, sound: Sound | undefined): Pick<Asked, "refusal" | "edit"> {
  if (!sound) return { refusal: `no sound "${key}": write it first (write_sounds)` };
  if (!sound.prompt?.trim()) {
    return { refusal: `"${key}" has no description to make it from (write_sounds with a prompt)` };
  }
  // Stands in for the edit that SOUND.finish makes later. The real name can't be known yet, since
  // it contains a hash of audio that doesn't exist so far.
  const file = ".plumora/sounds/made.wav";
  return { edit: { type: "sound.upsert", sound: { ...sound, source: "generated", file } } };
}

async function makeOneSound(host: ArtHost, asked: Sound, tellCost: (usd: number) => void): Promise<Made> {
  // It may have waited for its turn: what it is by now counts.
  const sound = byId(host.design.sounds).get(asked.id);
  if (!sound) return fail("it was removed before it was made");
  // `asked` is the sound as it was when the run began. Another file by now means that it got audio
  // while waiting, so nothing is paid for.
  if (sound.file !== asked.file) return fail(OWN_MEANWHILE);
  const { kind, file: before } = sound;
  const loop = soundLoops(sound);
  const isMusic = kind === "music";
  const prompt = isMusic ? musicPrompt(sound) : (sound.prompt?.trim() ?? "");
  const seconds = madeSeconds(sound);
  const make = async (job: PaidJob): Promise<MadeSound> => {
    const paying = await host.paying();
    if (!paying) throw new Error(NO_SOUND);
    const { account } = paying;
    const use = useOf(sound, loop);
    // Serves both the job, which is handed the function, and the result below, so both describe
    // the sound in the same way. `before` is fixed here, ahead of the paid call, for finish to
    // compare with.
    const dataOf = (at: number): MadeSound => ({ at, id: sound.id, before, use });
    const ask = async () => {
      const made = await (isMusic
        ? makeMusic({ ...account, prompt })
        : makeSound({ ...account, prompt, seconds, loop }));
      // Told as soon as the audio is there, so the outcome carries the cost even if finishing
      // fails afterwards.
      tellCost(made.costUsd);
      return made;
    };
    return dataOf((await job.pay(ask, dataOf)).at);
  };
  const made = await payForOne(host, SOUND, jobKey.sound(asked.id), [kind, prompt, seconds, loop], make);
  // Compared by its text, not by identity, so a copy of the OUTDONE failure is recognised too.
  return !made.ok && made.error === OUTDONE.error ? fail(OWN_MEANWHILE) : made;
}

/**
 * Ambience that doesn't loop is finished as an effect: ambience with loop false gives kind
 * "effect", loop false and its key, while looping ambience gives just its kind.
 */
function useOf({ kind, key, prompt }: Sound, loop: boolean): SoundUse {
  if (kind === "music") return { kind, loop, bpm: askedBpm(prompt) };
  return kind === "ambience" && loop ? { kind } : { kind: "effect", loop, key };
}

/** Keeps a file under a name that tells its content: what another sound, or the history, names stays as it is. */
async function keepSoundFile(
  { session }: ArtHost,
  id: string,
  mark: string,
  bytes: Uint8Array,
  kind: string,
): Promise<string> {
  const hash = createHash("sha1").update(bytes).digest("hex").slice(0, 10);
  // Characters other than letters, digits, "_" and "-" become "_", so an id can't add folders to
  // the path: "a/b" with the mark "-made" gives "a_b-made-", ten hex digits and ".wav".
  const name = `${id.replace(/[^A-Za-z0-9_-]/g, "_")}${mark}-${hash}.${kind}`;
  await writeText(dataPath(session.dir, "sounds", name), bytes);
  return `.plumora/sounds/${name}`;
}

/** Gives a sound the user's own file. `name` is what they call it. */
export async function uploadSound(host: ArtHost, id: string, bytes: Uint8Array, name: string): Promise<Done> {
  if (host.session.refusal !== null) return fail(host.session.refusal);
  if (!byId(host.design.sounds).has(id)) return fail("That sound doesn't exist any more.");
  const problem = uploadProblem(bytes);
  if (problem !== null) return fail(`${name} ${problem}`);
  try {
    const file = await keepSoundFile(host, id, "", bytes, audioFileKind(bytes) ?? "wav");
    const result = await host.edit((live) => uploadEdit(live, id, file));
    if (!result.ok) return result;
    // Comes after the successful edit, so a failed upload leaves a running job alone. Comparing
    // files in SOUND.finish wouldn't be enough: uploading the same bytes again gives the same
    // name, and the file would look unchanged.
    await overtake(host, [jobKey.sound(id)]);
    return { ok: true };
  } catch (error) {
    return fail(inPlainWords(error));
  }
}

/**
 * Runs on the live design, since the sound may have been removed after uploadSound first looked
 * for it.
 */
function uploadEdit({ sounds }: Design, id: string, file: string): Edit | Failure {
  const sound = byId(sounds).get(id);
  if (!sound) return fail("That sound was removed while the file was saved.");
  return { type: "sound.upsert", sound: { ...sound, source: "uploaded", file } };
}

/** Worded to follow the file's name. */
function uploadProblem(bytes: Uint8Array): string | null {
  // Emptiness and size are checked first, so the content of an oversized file isn't examined at
  // all.
  if (bytes.byteLength === 0) return "is empty.";
  if (bytes.byteLength > MAX_UPLOAD_BYTES) {
    const size = Math.round(bytes.byteLength / 1024 / 1024);
    return `is ${size} MB; sounds can be up to ${MAX_UPLOAD_MB} MB (Ogg keeps music small).`;
  }
  const problem = gameAudioProblem(bytes);
  return problem === null ? null : `${problem}.`;
}
