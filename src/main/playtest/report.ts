/*
 * Runs every rule over one play-test and turns what they find into the text that is read after a
 * run. The findings are freed of repeats and sorted first; the same list then decides both which
 * problems are printed and which areas may be called passed. An area with a problem is left out of
 * the passed phrases, so the two halves of the text can't contradict each other.
 */
import { round1 } from "../../shared/numbers.ts";
import { counted } from "../../shared/words.ts";
import { artFindings } from "./art-findings.ts";
import { type Finding, plural, shape } from "./finding.ts";
import { levelFindings, sceneFindings } from "./level-findings.ts";
import { lightFindings, pictureFindings, playedPictures } from "./light-findings.ts";
import type { Playtest } from "./record.ts";
import { playerOffFindings, replayFindings, runFindings, scenarioFindings, screenFindings } from "./run-findings.ts";
import { heardFindings, soundFindings } from "./sound-findings.ts";

/**
 * The order counts: sorting is stable, so findings of equal rank stay in the order of these rules.
 */
const RULES = [
  runFindings,
  scenarioFindings,
  replayFindings,
  levelFindings,
  soundFindings,
  heardFindings,
  screenFindings,
  playerOffFindings,
  sceneFindings,
  lightFindings,
  pictureFindings,
  artFindings,
];

/** All findings, the problems first and of those the worst first. */
export function playtestFindings(playtest: Playtest): Finding[] {
  // Lower comes first. A problem of severity 3 ranks -3, one without a severity -2, and a note
  // without one 8, so notes follow the problems as long as severities stay small.
  const rank = ({ kind, severity = 2 }: Finding) => (kind === "problem" ? 0 : 10) - severity;
  const findings = RULES.flatMap((rule) => rule(playtest));
  // A level that is entered again, after a death, has its faults again.
  const once = new Map(findings.map((finding) => [JSON.stringify(finding), finding]));
  return [...once.values()].sort((a, b) => rank(a) - rank(b));
}

/** What was looked at and found sound, as phrases. */
function playtestChecked(playtest: Playtest, findings = playtestFindings(playtest)): string[] {
  const { facts, screens, heard, pictures = [], frame, finished, seconds, replay } = playtest;
  // Notes don't count here: an area that only has notes still passes.
  const failed = new Set(findings.filter(({ kind }) => kind === "problem").map(({ area }) => area));
  const passed: string[] = [];

  if (facts?.sound && !failed.has("sound")) {
    const { played = {}, tracks = [] } = facts.sound;
    const heardAt = heard?.loudness === undefined ? "" : `, heard at ${heard.loudness} LUFS with no clicks`;
    const sounds = `${counted(Object.keys(played).length, "key")} played, ${counted(tracks.length, "music track")}`;
    passed.push(`sound (${sounds}, every bus measured${heardAt})`);
  }
  const shapes = new Set(screens.map(({ window }) => shape(window)));
  if (shapes.size > 0 && !failed.has("screen")) passed.push(`the screen at ${[...shapes].join(", ")}`);
  const levels = facts?.levels ?? [];
  if (levels.length > 0 && !failed.has("level")) passed.push(`the level${plural(levels.length)}`);
  // Each entry is a phrase or a falsy value that the filter drops. Light facts that don't mention
  // `area_node` count as having an area; only an explicit false rules it out.
  const judgedBy = [
    (levels.some(({ light }) => light && light.area_node !== false) || screens.some(({ scene }) => scene?.lights)) &&
      "the area",
    frame?.play && playedPictures({ pictures, screens }).length > 0 && "the style frame",
  ].filter((part) => typeof part === "string");
  if (judgedBy.length > 0 && !failed.has("light")) passed.push(`the light, against ${judgedBy.join(" and ")}`);
  if (pictures.length > 0 && !failed.has("art")) {
    const pieces = new Set(pictures.flatMap(({ pieces }) => pieces.map(({ name }) => name))).size;
    passed.push(`the art (${pieces > 0 ? `${counted(pieces, "piece")} against the scene, ` : ""}no seams)`);
  }
  // `errors` needs no look here, since each run with errors already has a problem in the area
  // "run".
  if (finished && !failed.has("run")) passed.push(`${round1(seconds)}s of play with no errors`);
  if (replay?.same) {
    passed.push(`the run repeats exactly (same seed and input, ${counted(replay.hashes, "state")} compared)`);
  }
  return passed;
}

/** What the partner reads after a run: the problems with where to fix them, and what passed. Notes are left out. */
export function formatPlaytest(playtest: Playtest, { title, max = 12 }: { title?: string; max?: number } = {}): string {
  const findings = playtestFindings(playtest);
  const problems = findings.filter(({ kind }) => kind === "problem");
  const head = title ? `Playtest · ${title}` : "Playtest";
  const found = problems.length === 0 ? "nothing wrong found" : counted(problems.length, "problem");
  const lines = problems.slice(0, max).map(({ text, where }) => `- ${text}${where ? ` (${where})` : ""}`);
  // With 15 problems and a `max` of 12, this adds "…and 3 more."
  if (problems.length > max) lines.push(`- …and ${problems.length - max} more.`);
  // Takes all findings, not just the printed lines: a problem beyond `max` must still keep its
  // area from passing.
  const passed = playtestChecked(playtest, findings);
  return [`${head} · ${found}`, ...lines, ...(passed.length > 0 ? [`Passed: ${passed.join("; ")}.`] : [])].join("\n");
}
