/** The audio of a game's sounds: made from their descriptions, or brought by the user. */
import { createHash } from "node:crypto";
import type { SoundOutcome } from "../../../shared/art.ts";
import type { Done } from "../../../shared/bridge.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId, byKey } from "../../../shared/design/lookup.ts";
import { madeSeconds, type Sound, soundLoops } from "../../../shared/design/records/sound.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { inPlainWords, writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { askedBpm, makeMusic, makeSound, musicPrompt } from "../../models/audio.ts";
import type { SoundUse } from "../../sound/finish.ts";
import { audioFileKind, gameAudioProblem } from "../../sound/game-audio.ts";
import type { ArtHost } from "../road/art-host.ts";
import { type Job, makeAll } from "../road/claims.ts";
import { type PaidJob, type Pipeline, payFor, Unfinished } from "../road/paid-jobs.ts";

export const NO_SOUND =
  "Sign in to your Plumora account in Settings first: sounds and music are paid with its credits.";

const MAX_UPLOAD_MB = 50;
const MAX_UPLOAD_BYTES = MAX_UPLOAD_MB * 1024 * 1024;

const OWN_MEANWHILE = "it has got other audio meanwhile, which is kept";

/** What was paid for, and for which sound. `before` is the file that the sound had when it was asked for. */
type MadeSound = { at: number; id: string; before: string | undefined; use: SoundUse };

export const SOUND: Pipeline<MadeSound, Done> = {
  name: "sound",
  async finish(host, { at, id, before, use }, job) {
    const finished = await host.pictures.run("finishSound", await job.bytes(at), use);
    // Nothing could ever be made of it, so it isn't kept for the next try.
    if (!finished) return fail(`${modelFor(use)} sent back audio the app can't read. Try again.`);
    const file = await keepSoundFile(host, id, "-made", finished.file, "wav");
    const result = await host.edit((live) => {
      const sound = byId(live.sounds).get(id);
      if (!sound) return fail("it was removed while it was being made");
      if (sound.file !== before && sound.file !== file) return fail(OWN_MEANWHILE);
      return { type: "sound.upsert", sound: { ...sound, source: "generated", file } };
    });
    if (!result.ok) throw new Unfinished<Done>(result);
    return { ok: true };
  },
};

function modelFor({ kind }: { kind: string }): string {
  return kind === "music" ? "Murl" : "Zint";
}

/** Makes sounds from their descriptions. Each outcome's id is the key that was asked for, in the order of the keys. */
export async function makeSounds(host: ArtHost, wanted: readonly string[]): Promise<SoundOutcome[]> {
  const keys = [...new Set(wanted)];
  const refusal = await host.whyNot(NO_SOUND);
  if (refusal !== null) return keys.map((id) => ({ id, ...fail(refusal) }));
  const { design } = host;
  const outcomes = new Map<string, SoundOutcome>();
  const asked: Sound[] = [];
  for (const key of keys) {
    const sound = byKey(design.sounds).get(key);
    const error = whyNotMade(host, key, sound);
    if (error !== null) outcomes.set(key, { id: key, ...fail(error) });
    else if (sound) asked.push(sound);
  }
  const made = await makeAll(
    host,
    asked.map(({ id }) => jobKey.sound(id)),
    (free) =>
      asked
        .filter((sound) => free.has(jobKey.sound(sound.id)))
        .map((sound): Job<SoundOutcome> => ({ keys: [jobKey.sound(sound.id)], run: () => makeOneSound(host, sound) })),
  );
  for (const outcome of made) outcomes.set(outcome.id, outcome);
  return keys.map((id) => outcomes.get(id) ?? { id, ...fail("already being made") });
}

/** Asked before anything is paid for. */
function whyNotMade(host: ArtHost, key: string, sound: Sound | undefined): string | null {
  if (!sound) return `no sound "${key}": write it first (write_sounds)`;
  if (!sound.prompt?.trim()) return `"${key}" has no description to make it from (write_sounds with a prompt)`;
  const file = ".plumora/sounds/made.wav";
  return host.refusalOf({ type: "sound.upsert", sound: { ...sound, source: "generated", file } });
}

async function makeOneSound(host: ArtHost, asked: Sound): Promise<SoundOutcome> {
  let cost: { costUsd?: number } = {};
  const make = async (job: PaidJob): Promise<MadeSound> => {
    // It may have waited for its turn: what it is by now counts.
    const sound = byId(host.design.sounds).get(asked.id);
    if (!sound) throw new Error("it was removed before it was made");
    if (sound.file !== asked.file) throw new Error(OWN_MEANWHILE);
    const paying = await host.paying();
    if (!paying) throw new Error(NO_SOUND);
    const { account } = paying;
    const { kind, key, file: before } = sound;
    const loop = soundLoops(sound);
    const isMusic = kind === "music";
    const prompt = isMusic ? musicPrompt(sound) : (sound.prompt?.trim() ?? "");
    const request = { kind, prompt, seconds: madeSeconds(sound), loop };
    const use = useOf(sound, loop, key);
    const dataOf = (at: number): MadeSound => ({ at, id: sound.id, before, use });
    const ask = async () => {
      const made = await (isMusic
        ? makeMusic({ ...account, prompt })
        : makeSound({ ...account, prompt, seconds: request.seconds, loop }));
      cost = { costUsd: made.costUsd };
      return made;
    };
    return dataOf((await job.pay(request, ask, dataOf)).at);
  };
  try {
    const result = await payFor(host, SOUND, [jobKey.sound(asked.id)], make);
    return { id: asked.key, ...result, ...cost };
  } catch (error) {
    return { id: asked.key, ...fail((error as Error).message), ...cost };
  }
}

function useOf({ kind, prompt }: Sound, loop: boolean, key: string): SoundUse {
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
    return result.ok ? { ok: true } : result;
  } catch (error) {
    return fail(inPlainWords(error));
  }
}

function uploadEdit({ sounds }: Design, id: string, file: string): Edit | Failure {
  const sound = byId(sounds).get(id);
  if (!sound) return fail("That sound was removed while the file was saved.");
  return { type: "sound.upsert", sound: { ...sound, source: "uploaded", file } };
}

/** Worded to follow the file's name. */
function uploadProblem(bytes: Uint8Array): string | null {
  if (bytes.byteLength === 0) return "is empty.";
  if (bytes.byteLength > MAX_UPLOAD_BYTES) {
    const size = Math.round(bytes.byteLength / 1024 / 1024);
    return `is ${size} MB; sounds can be up to ${MAX_UPLOAD_MB} MB (Ogg keeps music small).`;
  }
  const problem = gameAudioProblem(bytes);
  return problem === null ? null : `${problem}.`;
}
