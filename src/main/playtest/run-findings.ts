/*
 * Judges a run by how it went: its end and errors, its scenario, its replay, and whether the
 * controls and the player stayed on the screen. Each exported rule takes the whole play-test,
 * reads the parts it needs and returns findings, an empty list when there is nothing to say. The
 * rules don't depend on each other's results, but the first run and the replay share one wording
 * for a run that broke off. The screen rules compare several screenshots, so the order of
 * `screens` matters to them.
 */
import { round1 } from "../../shared/numbers.ts";
import type { Fields } from "../../shared/record.ts";
import { isMoment } from "../godot/markers.ts";
import { type Finding, percent, shape } from "./finding.ts";
import {
  isLabel,
  isPicture,
  isPlay,
  type PieceFacts,
  type Playtest,
  type RunEnding,
  type ScreenFacts,
} from "./record.ts";

/** How the run went: its end, its errors, whether it stutters. */
export function runFindings({ finished, ended, seconds, errors, facts }: Playtest): Finding[] {
  const findings: Finding[] = [];
  if (!finished) findings.push(unfinished(ended ?? { how: "cut" }, seconds));
  for (const text of errors.slice(0, 5)) findings.push({ area: "run", kind: "problem", severity: 3, text });
  // Without a frame report everything is 0, and the check of `count` below keeps the share from
  // becoming NaN.
  const { count = 0, slow = 0, worst_ms = 0 } = facts?.frames ?? {};
  const share = count > 0 ? slow / count : 0;
  if (share >= 0.02) {
    // 30 slow frames of 1000 are 3% and give a note; 120 are 12% and give a problem.
    const kind = share >= 0.1 ? "problem" : "note";
    const text = `${percent(share)}% of frames took longer than 32 ms (the worst ${round1(worst_ms)} ms): the game stutters.`;
    findings.push({ area: "run", kind, text });
  }
  return findings;
}

function unfinished({ how, at, signal, backtrace = [] }: RunEnding, seconds: number): Finding {
  // The most recent call comes first, so these two are where it crashed and who called that.
  const [frame, caller] = backtrace.map(({ fn, file, line }) => `${fn} (${file}:${line})`);
  const after = at === undefined ? "" : ` after ${round1(at)}s`;
  // All five texts are built before `how` picks one, so each has to cope with an absent `at` or
  // backtrace.
  const text = {
    crashed:
      `The game crashed${after}${signal === undefined ? "" : ` (signal ${signal})`}` +
      `${frame ? ` in ${frame}${caller ? `, called from ${caller}` : ""}` : ", inside the engine (no script was running)"}` +
      ". Everything below only covers what it saw before that.",
    hung:
      `The game hung${at === undefined ? "" : ` at ${round1(at)}s`}: nothing more came out, and the run was stopped. ` +
      "Look for a loop that never ends or an await that never returns.",
    slow:
      `The time was up ${at === undefined ? "" : `at ${round1(at)}s `}of the ${round1(seconds)} seconds: the game still went on, but ` +
      "too slowly on this computer. Run it again with fewer seconds or screenshots.",
    quit:
      `The game quit by itself${after}, before its ${round1(seconds)} seconds were up: ` +
      "something calls get_tree().quit().",
    cut:
      `The run stopped before its ${round1(seconds)} seconds were up, so everything below only covers what it managed to ` +
      "see. Run it again; if it stops again, the game is crashing.",
  }[how];
  const [first] = backtrace;
  const severity = how === "slow" ? 2 : 3; // the computer may have been busy: no request fails by that
  return { area: "run", kind: "problem", severity, ...(first && { where: `${first.file}:${first.line}` }), text };
}

/** Which checks of a scenario failed: a run without any error may have proved nothing. */
export function scenarioFindings({ scenario, finished, seconds }: Playtest): Finding[] {
  if (!scenario) return [];
  const { startProblem, expects, timeouts } = scenario;
  const problem = (text: string, severity: Finding["severity"] = 2): Finding => {
    return { area: "run", kind: "problem", severity, text };
  };
  // A check that clearly failed weighs 3, one that couldn't be worked out only 2.
  const failed = (text: string, check: Fields) =>
    problem(`${text} at ${check.t}s${whyOf(check)}.`, check.unclear === undefined ? 3 : 2);
  return [
    ...(startProblem ? [problem(`The scenario began where the game always does: ${startProblem}.`)] : []),
    ...expects.filter(({ ok }) => !ok).map((check) => failed(`The check "${check.label}" failed`, check)),
    ...timeouts.map((check) => failed(`"${check.label}" didn't come about: the scenario gave up waiting`, check)),
    ...(finished && !scenario.finished
      ? [
          problem(
            `The ${round1(seconds)} seconds were up before the scenario's last step: give it more, or fewer steps.`,
          ),
        ]
      : []),
  ];
}

/** A condition that can't be worked out says nothing about the game. */
function whyOf({ unclear }: Fields): string {
  if (typeof unclear !== "string") return "";
  // The sentence goes on after the reason, so its own full stop has to go.
  const reason = unclear.replace(/\.$/, "");
  return `, since it can't be worked out: ${reason} (a probe "player.hp" is read as player_hp)`;
}

/** Whether the same seed and input give the same game. */
export function replayFindings({ replay, replayEnded, seconds }: Playtest): Finding[] {
  // A second run that broke off can't be compared, so its ending is told instead, with the place
  // and severity that `unfinished` gave it.
  if (replayEnded) {
    const finding = unfinished(replayEnded, seconds);
    return [
      { ...finding, text: `Played again with the same seed and input, it didn't come to its end. ${finding.text}` },
    ];
  }
  if (!replay || replay.same) return [];
  // The most telling difference wins: named nodes, then a differing count, then the State, and the
  // scene when nothing else is known.
  const { from, parts, nodes = [] } = replay;
  const what =
    nodes.length > 0
      ? `${nodes.map(lastName).join(", ")} moved differently`
      : parts.includes("count")
        ? "one had things the other didn't"
        : parts.includes("state")
          ? "the game's State differed"
          : "the scene differed";
  const text =
    `Two runs with the same seed and input part ways at ${from}s: ${what}. Something the seed doesn't reach decides what ` +
    "happens: a new RandomNumberGenerator (use a generator seeded from the run's seed), randomize(), or the clock " +
    "(Time.get_ticks_msec).";
  return [{ area: "run", kind: "problem", ...(nodes[0] && { where: nodes[0] }), text }];
}

/**
 * A path without a slash comes back whole, because -1 + 1 starts the slice at 0.
 */
function lastName(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

const BARS_SHARE = 0.01;
const OFF_SHARE = 0.02;
const PLAYER_OFF = 0.25;

/** Whether the game fills the screen, and its controls fit on it, in every shape of the window. */
export function screenFindings({ screens }: Playtest): Finding[] {
  const findings = new Map<string, Finding>(); // by what is wrong, since it shows on every screen
  // The first finding for a key stays. Keys that contain the window's shape are told once per
  // shape, the others once per run.
  const add = (key: string, where: string, text: string) => {
    if (!findings.has(key)) findings.set(key, { area: "screen", kind: "problem", where, text });
  };
  // Needs all screens together, so it has to come before the loop that looks at them one by one.
  const passing = passingTexts(screens);
  for (const { window, bars, aspect, controls = [] } of screens) {
    const [width, height] = window;
    const at = shape(window);
    if (bars && width > 0 && height > 0) {
      const { left, right, top, bottom } = bars;
      // Bars on opposite sides add up, and the worse direction counts: 80 px left and 80 px right
      // of 1280 make 0.125.
      const share = Math.max((left + right) / width, (top + bottom) / height);
      const where =
        left + right > top + bottom
          ? `${left} and ${right} px down the sides`
          : `${top} and ${bottom} px top and bottom`;
      const why = `The game doesn't fill it (the stretch aspect is "${aspect}").`;
      if (share >= BARS_SHARE)
        add(`bars:${at}`, at, `Black bars at ${at}: ${where}, ${percent(share)}% of the screen. ${why}`);
    }
    for (const { path, text, class: type, out = 0, cut, lacks, rect } of controls) {
      const name = text ? `"${text.replace(/\s+/g, " ")}"` : lastName(path) || type;
      // Comes before the skip below, since letters that the font lacks are just as wrong in a text
      // that moves. The key is the letters, so many controls lacking the same ones give one
      // finding.
      if (lacks) {
        const letters = `${name} has letters that its font lacks (${[...lacks].slice(0, 12).join(" ")})`;
        add(`lacks:${lacks}`, path, `${letters}: players see boxes with codes there.`);
      }
      if (passing.has(path)) continue;
      // A control that is off the screen isn't also called cut off for the same screenshot.
      if (out >= OFF_SHARE) add(`off:${path}:${at}`, path, `${name} is ${percent(out)}% off the screen at ${at}.`);
      else if (cut) {
        const sizes = `${name} is drawn ${rect[2]}x${rect[3]} but needs ${cut[0]}x${cut[1]}`;
        add(`cut:${path}`, path, `${sizes}: its text is cut off.`);
      }
    }
  }
  return [...findings.values()];
}

/** Credits and tickers: of the same text, more is seen at one moment than at another. */
function passingTexts(screens: readonly ScreenFacts[]): Set<string> {
  const passing = new Set<string>();
  const before = new Map<string, { needed: number[]; shown: number[] }>();
  const texts = screens.filter(({ shot }) => isMoment(shot)).flatMap(({ controls = [] }) => controls.filter(isLabel));
  for (const { path, rect, cut, out = 0 } of texts) {
    const [, , width, height] = rect;
    // `needed` is the size of the whole text, `shown` what is seen of it. A label of 200x40 that
    // goes from half to a quarter off the screen keeps its `needed`, while `shown` changes from
    // 200, 40, 100, 20 to 200, 40, 50, 10: it is passing.
    const now = { needed: cut ?? [width, height], shown: [width, height, out * width, out * height] };
    const last = before.get(path);
    if (last && isNear(last.needed, now.needed) && !isNear(last.shown, now.shown)) passing.add(path);
    // Set after the comparison, so that each sighting is compared with the one just before it.
    before.set(path, now);
  }
  return passing;
}

function isNear(some: readonly number[], others: readonly number[]): boolean {
  // A difference of up to one pixel counts as equal, which absorbs rounding.
  return some.every((value, n) => Math.abs(value - (others[n] ?? 0)) <= 1);
}

function isPlayer({ role }: Pick<PieceFacts, "role">): boolean {
  return role === "player";
}

/** Whether the player can be seen, told by the moment at which they are furthest off. */
export function playerOffFindings({ screens }: Playtest): Finding[] {
  let worst = { share: 0, side: "", shot: "", fallen: false };
  const moments = screens.filter(({ shot }) => isMoment(shot));
  for (const [n, screen] of moments.entries()) {
    if (!isPlay(screen) || screen.doing?.coming) continue;
    // `fallen` must be reported as false: a later moment that doesn't say is no proof that the
    // player came back.
    const isBack = moments.slice(n + 1).some(({ fallen, pieces = [] }) => fallen === false && pieces.some(isPlayer));
    if (screen.fallen && isBack) continue; // the game does something with who falls
    const players = (screen.pieces ?? []).filter(isPlayer);
    // The player's shadow or glow may have the same role, so a piece drawn from a picture file
    // goes first.
    const player = players.find(isPicture) ?? players[0];
    // Places are in pixels of the picture, which may differ in size from the window; the window
    // only stands in when no picture size was reported.
    const [width, height] = screen.image ?? screen.window;
    if (!player || !(width > 0)) continue;
    const [x, y, w, h] = player.rect;
    if (!(w > 0 && h > 0)) continue;
    // The clamps to 0 matter: without them, a player beyond a corner would have two negative
    // lengths that multiply to a positive area. At x -30 with a width of 40, 10 px remain inside,
    // so the share off is 0.75 if the full height is visible.
    const inside =
      Math.max(0, Math.min(width, x + w) - Math.max(0, x)) * Math.max(0, Math.min(height, y + h) - Math.max(0, y));
    const share = 1 - inside / (w * h);
    // The sides are tried in this order, so a player beyond a corner is told as left or right.
    const side = x < 0 ? "left" : x + w > width ? "right" : y < 0 ? "top" : "bottom";
    if (share > worst.share) worst = { share, side, shot: screen.shot, fallen: screen.fallen === true };
  }
  // Also ends here when no moment could be judged, as the share is then still 0.
  if (worst.share < PLAYER_OFF) return [];
  // Takes the time out of a name such as "t012.5", giving 12.5; other names are quoted as they
  // are.
  const time = /^t0*(\d[\d.]*)$/.exec(worst.shot)?.[1];
  const named = worst.shot === "end" ? "at the end of the run" : `in the screenshot "${worst.shot}"`;
  const when = time ? `at ${Number(time)}s` : named;
  // A fallen player is off the screen as well, but the camera isn't to blame then, so this goes
  // first.
  if (worst.fallen) {
    return [
      {
        area: "screen",
        kind: "problem",
        severity: 2,
        where: "the level's ground, or what the game does with who falls",
        text: `The player fell out of the level: ${when} they are below its lower edge, and nothing brings them back.`,
      },
    ];
  }
  return [
    {
      area: "screen",
      kind: "problem",
      severity: 2,
      where: "the camera (its limits, and where the player can go)",
      text: `The player is ${percent(worst.share)}% off the ${worst.side} edge of the screen ${when}: the camera stops before it reaches them.`,
    },
  ];
}
