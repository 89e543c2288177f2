import { round1 } from "../../shared/numbers.ts";
import { counted } from "../../shared/words.ts";
import { MIX_LOUD } from "../sound/listen.ts";
import { type Finding, percent, plural } from "./finding.ts";
import type { Playtest, SoundFacts } from "./record.ts";

const SHORT_LOOP_S = 20;
/** A bus that peaks here clips, in dB. */
const CLIP_DB = -0.1;
const MIX_QUIET = -30;
const LONG_SILENCE_S = 3;
const MASTER = "the Master bus";

function problem(text: string, where?: string, severity?: Finding["severity"]): Finding {
  return { area: "sound", kind: "problem", ...(severity && { severity }), ...(where !== undefined && { where }), text };
}

function note(text: string, where?: string): Finding {
  return { area: "sound", kind: "note", ...(where !== undefined && { where }), text };
}

type Track = NonNullable<SoundFacts["tracks"]>[number];

/** What the game says about its own sound. */
export function soundFindings({ facts }: Playtest): Finding[] {
  const { tracks = [], silent = [], buses = [] } = facts?.sound ?? {};
  return [
    ...tracks.flatMap(trackFindings),
    ...silent.map(({ key, why }) =>
      problem(`"${key}" was played and there is no sound for it (${why}): that moment is silent.`, key),
    ),
    ...buses
      .filter(({ peak }) => peak >= CLIP_DB)
      .map(({ bus, peak, over }) =>
        problem(`The ${bus} bus hit ${round1(peak)} dB on ${over} frames: that clips and crackles.`, `the ${bus} bus`),
      ),
  ];
}

function trackFindings({ key, length, loop = 0, loops = 0, loop_every, dips = [] }: Track): Finding[] {
  const findings = dips.slice(0, 3).map(({ from, to, pitch, db, world }) => {
    const speed = `${percent(pitch)}% speed`;
    if (world <= 0.1) {
      const text = `The music stops for a moment when a hit freezes the game (at ${from}s it ran at ${speed}). Music must not follow the hit freeze.`;
      return problem(text, key);
    }
    const quieter = db < -3 ? ` and ${round1(-db)} dB down` : "";
    return problem(`The music dipped to ${speed}${quieter} for ${round1(to - from)}s at ${from}s.`, key);
  });
  if (loop > 0 && loop < SHORT_LOOP_S) {
    const whole = length > loop + 1 ? ` though the track is ${round1(length)}s long` : "";
    const advice = `short enough to hear it come round. Loop at least ${SHORT_LOOP_S}s, or half the track.`;
    findings.push(problem(`"${key}" loops every ${round1(loop)}s${whole} — ${advice}`, key));
  } else if (loop > 0 && length > 0 && loop < length / 2 - 1) {
    findings.push(note(`"${key}" only loops ${round1(loop)}s of its ${round1(length)}s.`, key));
  }
  if (loops > 1 && loop_every !== undefined && loop_every < SHORT_LOOP_S) {
    findings.push(problem(`"${key}" came round ${loops} times in this run, every ${round1(loop_every)}s.`, key));
  }
  return findings;
}

/** What is heard in the recording of the run. */
export function heardFindings({ heard, facts }: Playtest): Finding[] {
  if (!heard) return [];
  const { tracks = [], buses = [], played = {} } = facts?.sound ?? {};
  if (heard.loudness === undefined) {
    const count = Object.keys(played).length;
    if (count === 0) return [problem("The run was silent: no music and no sound played.", MASTER, 2)];
    const sounds = `${count} sound${plural(count, "s were", " was")} played`;
    return [
      problem(`Nothing was heard in the whole run, though ${sounds}: check the buses' volumes and mutes.`, MASTER, 3),
    ];
  }
  const findings: Finding[] = [];
  const { loudness, clipped, clicks, spikes, silences, seconds } = heard;
  const run = `${loudness} LUFS over the run (games sit near -16)`;
  if (loudness > MIX_LOUD) findings.push(problem(`The mix is too loud: ${run}. Turn the buses down.`, MASTER));
  else if (loudness < MIX_QUIET) findings.push(note(`The mix is very quiet: ${run}.`, MASTER));

  const masterClips = buses.some(({ bus, peak }) => bus === "Master" && peak >= CLIP_DB);
  if (clipped.count > 0 && !masterClips) {
    const first = `${clipped.count} samples at full scale, the first at ${clipped.t}s`;
    findings.push(problem(`The mix clips: ${first}. Something is too loud, or too many sounds stack up.`, MASTER));
  }

  const times = (list: readonly { t: number }[]) => list.map(({ t }) => `${t}s`).join(", ");
  const explained = new Set<{ t: number }>();
  for (const track of tracks) {
    const points = loopPoints(track, seconds);
    const own = clicks.filter(({ t }) => points.some((point) => Math.abs(t - point) <= 0.06));
    for (const click of own) explained.add(click);
    if (own.length === 0) continue;
    findings.push(
      problem(`"${track.key}" clicks where it loops (at ${times(own)}): the loop doesn't meet itself.`, track.key),
    );
  }
  const others = clicks.filter((click) => !explained.has(click));
  if (others.length > 0) {
    const text = `${counted(others.length, "click")} in the sound, at ${times(others)}: a sound starting or stopping without a fade.`;
    findings.push(problem(text));
  }

  for (const { t, over } of spikes.slice(0, 3)) {
    const near = (time: number) => Math.abs(time - t) <= 0.4;
    const source = Object.entries(played).find(([, { first, last }]) => near(first) || near(last))?.[0];
    const likely = source === undefined ? "" : ` (likely "${source}")`;
    findings.push(
      problem(
        `A sound jumps ${over} LU over the rest of the mix at ${t}s${likely}: it drowns everything out.`,
        source,
        1,
      ),
    );
  }

  for (const { from, to } of silences) {
    if (to >= seconds - 0.5) continue; // to the end: the game had ended, or its music had
    const length = round1(to - from);
    if (from <= 0.05 && to >= 2) findings.push(note(`Nothing is heard for the first ${round1(to)}s.`));
    else if (from > 0.05 && length >= LONG_SILENCE_S)
      findings.push(note(`No sound at all for ${length}s, from ${from}s.`));
  }
  return findings;
}

/** When a track came back to its loop's start. */
function loopPoints({ from, to, loop = 0, loop_every }: Track, seconds: number): number[] {
  const points: number[] = [];
  if (!loop_every) return points;
  const end = (to ?? seconds) + 0.05;
  for (let t = from + loop_every; t <= end && points.length < 50; t += loop > 0 ? loop : loop_every) points.push(t);
  return points;
}
