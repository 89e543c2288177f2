import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { exists, makeDataFolder, removeData } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { collapse, errorsIn, misspeltFiles } from "../diagnostics.ts";
import { engineHas, harnessFlags, renderingRun } from "../engine/godot-install.ts";
import { outputLines, parseMarkers } from "../markers.ts";
import { type EngineProject, runHidden, startHidden } from "./hidden-run.ts";
import { importIfStale } from "./import.ts";
import type { EngineResult } from "./process.ts";
import { keepSpare, projectStamp, spareKey, takeSpare } from "./spares.ts";

/** What the game is given to do in a run. */
export type RunOptions = {
  seconds: number;
  /** Timed actions, keys and clicks, as the game's harness takes them. */
  inputs?: readonly object[];
  /** Seconds of the run at which to take a picture. */
  screenshots?: readonly number[];
  /** The scene to begin with, instead of the game's main one. */
  scene?: string | undefined;
  /** More flags for the harness. */
  extraArgs?: readonly string[];
};

export type WorkspaceRun = {
  errors: string[];
  /** The last lines that were printed. */
  output: string[];
  screenshots: Shot[];
  /** It came to its end. */
  finished: boolean;
  raw: string;
  exitCode: number | null;
  timedOut: boolean;
  /** It was stopped because it printed without end: it would again. */
  flooded?: true;
  /** The time was up while the game still went on. */
  slow?: true;
  /** An engine that had the game loaded already ran it. */
  warm?: true;
  /** What was heard, as a WAV file. */
  heard?: string;
};

export type Shot = { name?: string; t: number; path: string };

/** The longest run of each kind, in seconds. */
const RUN_LIMIT = { headless: 120, rendering: 60 };
const MOST_SHOTS = 4;
const FPS = 60;
const MARGIN_FRAMES = 600;
const MARGIN_SECONDS = 60;
const KEPT = 7;
const OUTPUT_LINES = 60;

/** Plays a game by script, out of the user's sight. */
export async function playRun(project: EngineProject, options: RunOptions): Promise<WorkspaceRun> {
  const { dir, godot } = project;
  const issues = await importIfStale(project);
  const asked = (options.screenshots ?? []).filter((at) => at >= 0);
  const cap = asked.length > 0 ? RUN_LIMIT.rendering : RUN_LIMIT.headless;
  const seconds = Math.min(Math.max(options.seconds, 1), cap);
  const shots = asked.filter((at) => at <= seconds).slice(0, MOST_SHOTS);
  const shotDir = shots.length > 0 ? await shotFolder(dir) : null;

  const drawing = shotDir === null ? null : renderingRun(godot);
  const isWarm = engineHas(godot, "warmStart") && (!drawing || drawing.args.includes("--embedded"));
  const frames = FPS * (isWarm ? RUN_LIMIT[drawing ? "rendering" : "headless"] : seconds); // a spare fits any run
  const args = [
    ...(drawing ? ["--rendering-driver", "opengl3", ...drawing.args, "--audio-driver", "Dummy"] : ["--headless"]),
    ...harnessFlags(godot),
    ...["--path", dir, "--fixed-fps", `${FPS}`, "--disable-vsync"],
    ...["--quit-after", `${Math.ceil(frames) + MARGIN_FRAMES}`],
  ];
  const flags = [
    `--plumora-seconds=${seconds}`,
    ...(options.inputs?.length ? [`--plumora-inputs=${JSON.stringify(options.inputs)}`] : []),
    ...(shotDir === null
      ? []
      : [
          `--plumora-shots=${shots.join(",")}`,
          `--plumora-shot-dir=${shotDir}`,
          "--plumora-draw=shots",
          "--plumora-probe=ids",
        ]),
    ...(options.extraArgs ?? []),
  ];
  const env = drawing?.env ?? {};
  const timeoutMs = (seconds + MARGIN_SECONDS) * 1000;

  const key = spareKey(dir, drawing ? "rendering" : "headless");
  const { scene } = options; // an engine that waits has loaded the main one
  const spare = isWarm && scene === undefined ? takeSpare(key, args, await projectStamp(dir)) : null;
  let recording = spare?.recording;
  let result: EngineResult;
  if (spare) {
    const { engine } = spare; // started for an earlier run, and ended with that one's signal
    project.signal?.addEventListener("abort", engine.kill);
    engine.send(JSON.stringify(flags));
    result = await engine.finish(timeoutMs);
    project.signal?.removeEventListener("abort", engine.kill);
  } else {
    recording = await recordingFile(project, "run");
    result = await runHidden(project, [...args, ...recordArgs(recording), "--", ...flags], { env, timeoutMs, scene });
    if (process.platform === "win32" && drawing && !result.output.includes("PLUMORA_")) {
      const other = result.args.map((arg) => (arg === "opengl3" ? "d3d12" : arg)); // the driver may not know OpenGL
      result = await runHidden(project, other, { env, timeoutMs, scene });
    }
  }
  if (isWarm) await startSpare(project, key, args, env);
  const came = whatCame(result, dir);
  return {
    ...came,
    errors: [...issues, ...came.errors],
    ...(spare && { warm: true }),
    ...(recording !== undefined && (await exists(recording)) && { heard: recording }),
  };
}

function whatCame(result: EngineResult, dir: string): WorkspaceRun {
  const { output: raw, diagnostics, exitCode, timedOut, flooded, slow } = result;
  const endless = "The game printed so much that it was stopped: something prints in a loop that never ends.";
  return {
    errors: [...(flooded ? [endless] : []), ...errorsIn(raw), ...collapse(misspeltFiles(diagnostics, dir))],
    output: outputLines(raw)
      .filter((line) => line.trim() !== "" && !/^(PLUMORA_SHOT|Godot Engine v|OpenGL API)/.test(line))
      .slice(-OUTPUT_LINES),
    screenshots: parseMarkers(raw, "PLUMORA_SHOT").filter(({ error }) => error === undefined) as Shot[],
    finished: parseMarkers(raw, "PLUMORA_END").length > 0,
    raw,
    exitCode,
    timedOut,
    ...(flooded && { flooded }),
    ...(slow && { slow }),
  };
}

async function startSpare(project: EngineProject, key: string, args: string[], env: Record<string, string>) {
  const stamp = await projectStamp(project.dir);
  const recording = await recordingFile(project, "spare");
  const waiting = [...args, ...recordArgs(recording), "--wait-for-args"];
  const engine = await startHidden(project, waiting, { env, stdin: true });
  keepSpare(key, { engine, args, stamp, ...(recording !== undefined && { recording }) });
}

function recordArgs(recording: string | undefined): string[] {
  return recording === undefined ? [] : ["--record-audio", recording];
}

let made = 0;

/** A new folder for a run's pictures. Those of the last few runs stay. */
export async function shotFolder(dir: string): Promise<string> {
  const shots = dataPath(dir, "shots");
  await removeOld(shots, /^run-(\d+)-(\d+)$/);
  const folder = join(shots, `run-${Date.now()}-${++made}`);
  await makeDataFolder(folder);
  return folder;
}

/** Where an engine that can do it is to write what is heard. */
async function recordingFile({ dir, godot }: EngineProject, kind: "run" | "spare"): Promise<string | undefined> {
  if (!engineHas(godot, "recordAudio")) return undefined;
  const heard = dataPath(dir, "heard");
  await makeDataFolder(heard);
  await removeOld(heard, /^(?:run|spare)-(\d+)-(\d+)\.wav$/);
  return join(heard, `${kind}-${Date.now()}-${++made}.wav`);
}

/** Keeps the newest of what has a time and a number in its name; other files there are from earlier versions. */
async function removeOld(folder: string, name: RegExp): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const known = entries.flatMap((entry) => {
    const [, time, number] = name.exec(entry.name) ?? [];
    return time === undefined ? [] : [{ name: entry.name, time: Number(time), number: Number(number) }];
  });
  known.sort((a, b) => a.time - b.time || a.number - b.number);
  const strays = entries.filter((entry) => entry.isFile() && !name.test(entry.name));
  const old = [...known.slice(0, -KEPT), ...strays].map((entry) => join(folder, entry.name));
  await Promise.all(old.map((path) => removeData(path)));
}
