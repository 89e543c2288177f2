/**
 * What a run of a game tells the studio: lines on its output that are a marker's name, a space and a JSON object. A line
 * that can't be read is passed over, since the game's own code prints there too.
 */

const COLOURS = new RegExp(`${String.fromCharCode(27)}\\[[0-9;]*[A-Za-z]`, "g");
const MARKER = /^(PLUMORA_[A-Z_]+)(?=\s|$)/;
/** What the guide tells the partner to print in order to see the game's state. */
const LOG = "PLUMORA_LOG";
const BANNER = /^(Godot Engine v|OpenGL API)/;

export type MarkedShot = { name: string; t: number; path: string };

type CrashFrame = { fn: string; file: string; line: number };

/** Whether a picture shows a moment of the game. The others show its end once more, in windows of other shapes. */
export function isMoment(shot: string): boolean {
  return !shot.startsWith("aspect_");
}

export type Crash = { signal?: number; backtrace: CrashFrame[] };

type Payload = Record<string, unknown>;

/** What the markers of one run hold, as the game printed it: nothing in them has been checked. */
export type ParsedRun = {
  /** The last 50. */
  events: Payload[];
  /** How often each kind of event came in the whole run. */
  eventCounts: Record<string, number>;
  runs: Payload[];
  expects: Payload[];
  timeouts: Payload[];
  flow: Payload[];
  screens: Payload[];
  shots: MarkedShot[];
  probes: { name: string; path: string }[];
  facts?: Payload;
  crash?: Crash;
  /** The latest game time of any marker. */
  lastT?: number;
  seed?: number;
  start?: Payload;
  result?: Payload;
  end?: Payload;
};

export function withoutColours(text: string): string {
  return text.replace(COLOURS, "");
}

export function outputLines(output: string): string[] {
  return withoutColours(output).split(/\r?\n/);
}

export function isMarker(line: string): boolean {
  return MARKER.test(line);
}

export function parseMarkers(output: string, name: string): Payload[] {
  return payloads(outputLines(output), name);
}

function payloads(lines: readonly string[], name: string): Payload[] {
  return lines.flatMap((line) => {
    if (!line.startsWith(`${name} `)) return [];
    try {
      const payload: unknown = JSON.parse(line.slice(name.length + 1));
      return payload !== null && typeof payload === "object" && !Array.isArray(payload) ? [payload as Payload] : [];
    } catch {
      return []; // cut off, or the game's own text
    }
  });
}

/** The last lines that the game itself printed. */
export function gameOutput(output: string, limit = 60): string[] {
  const own = outputLines(output).filter((line) => {
    const marker = MARKER.exec(line)?.[1];
    return line.trim() !== "" && (!marker || marker === LOG) && !BANNER.test(line);
  });
  return own.slice(-limit);
}

export function parseRunOutput(output: string): ParsedRun {
  const lines = outputLines(output).filter((line) => MARKER.test(line));
  const all = (name: string) => payloads(lines, `PLUMORA_${name}`);
  const times = lines.map((line) => Number(/"t":(-?\d+(?:\.\d+)?)/.exec(line)?.[1] ?? -1));
  const lastT = times.reduce((latest, t) => Math.max(latest, t), -1);
  const seed = all("SEED")[0]?.seed;
  const events = all("EVENT");
  const eventCounts = new Map<string, number>();
  for (const { type } of events) eventCounts.set(`${type}`, (eventCounts.get(`${type}`) ?? 0) + 1);
  return present({
    events: events.slice(-50),
    eventCounts: Object.fromEntries(eventCounts),
    runs: all("RUN"),
    expects: all("EXPECT"),
    timeouts: all("TIMEOUT"),
    flow: all("FLOW"),
    screens: all("SCREEN"),
    shots: all("SHOT").flatMap(({ name, t, path, error }) =>
      error === undefined && typeof name === "string" && typeof path === "string" ? [{ name, t: Number(t), path }] : [],
    ),
    probes: all("PROBE").flatMap(({ name, path }) =>
      typeof name === "string" && typeof path === "string" ? [{ name, path }] : [],
    ),
    facts: all("FACTS").at(-1),
    crash: parseCrash(output),
    lastT: lastT >= 0 ? lastT : undefined,
    seed: typeof seed === "number" ? seed : undefined,
    start: all("START").at(-1),
    result: all("RESULT").at(-1),
    end: all("END").at(-1),
  });
}

function present<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

const CRASHED = "handle_crash: Program crashed with signal";
const FRAME = /^\s*\[\d+\] (.+) \((res:\/\/.+):(\d+)\)\s*$/;

/** The engine's own report of a crash, with where the game's scripts were, the last call first. */
export function parseCrash(output: string): Crash | undefined {
  const lines = outputLines(output);
  const at = lines.findIndex((line) => line.includes(CRASHED));
  if (at < 0) return undefined;
  const signal = Number.parseInt((lines[at] as string).split(CRASHED)[1] ?? "", 10);
  const trace = lines.findIndex((line, n) => n > at && line.startsWith("GDScript backtrace"));
  const backtrace: CrashFrame[] = [];
  for (const line of trace < 0 ? [] : lines.slice(trace + 1)) {
    if (line.trim() === "" || line.startsWith("-- END OF GDSCRIPT BACKTRACE --")) break;
    const [, fn, file, number] = FRAME.exec(line) ?? [];
    if (fn && file) backtrace.push({ fn, file, line: Number(number) });
  }
  return { ...(Number.isNaN(signal) ? {} : { signal }), backtrace };
}
