import { outputLines } from "./markers.ts";

/** What the engine says about a problem: its headline, and the indented lines below it. */
export type Diagnostic = {
  severity: "error" | "warning";
  kind: string;
  message: string;
  /** Where it is, as a res:// path. */
  file?: string;
  line?: number;
  raw: string;
};

const HEADLINE = /^((?:USER )?(?:SCRIPT )?(?:ERROR|WARNING)|SHADER ERROR): (.*)$/;
const PLACE = /(res:\/\/[^\s:()"']*[^\s:()"'.])(?::(\d+))?(?=\.?(?:[\s)"']|$))/; // a sentence may end behind it

/** Where the engine says itself how far a path goes, it may have blanks. */
const WHOLE_PLACE = /(?:^\s+at: .*\(|")(res:\/\/[^":]+)(?::(\d+)\)|")/;

export function parseDiagnostics(output: string): Diagnostic[] {
  const blocks: string[][] = [];
  let isOpen = false;
  for (const line of outputLines(output)) {
    if (HEADLINE.test(line)) blocks.push([line]);
    else if (isOpen && /^\s+\S/.test(line)) blocks.at(-1)?.push(line);
    else {
      isOpen = false;
      continue;
    }
    isOpen = true;
  }
  return blocks.map((lines) => {
    const [, kind = "", text = ""] = HEADLINE.exec(lines[0] as string) ?? [];
    const message = text.trim();
    const at = lines.find((line) => /^\s+at: /.test(line)) ?? "";
    const place = [at, message, ...lines]
      .map((text) => WHOLE_PLACE.exec(text) ?? PLACE.exec(text))
      .find((found) => found);
    return {
      severity: kind.includes("WARNING") ? "warning" : "error",
      kind,
      message,
      ...(place && { file: place[1] as string }),
      ...(place?.[2] && { line: Number(place[2]) }),
      raw: lines.join("\n"),
    };
  });
}

/** What the engine says when it ends, or starts without a sound device. Nothing of it is the game's fault. */
const HARMLESS = [
  /ObjectDB instances leaked at exit/,
  /resources still in use at exit/,
  /Pages in use exist at exit/,
  /RID allocations of type.* were leaked at exit/,
  /Texture with GL ID of \d+: leaked \d+ bytes/,
  /Audio driver/i,
  /editor_settings-[\d.]+\.tres/,
];

/** The errors that count, without those that only follow from another. */
export function blocking({ diagnostics }: { diagnostics: readonly Diagnostic[] }): Diagnostic[] {
  const broken = new Set(diagnostics.filter(({ message }) => message.includes("Parse Error")).map(({ file }) => file));
  const hasShaderError = diagnostics.some(({ kind }) => kind === "SHADER ERROR");
  return diagnostics.filter(({ severity, message, file }) => {
    if (severity !== "error" || HARMLESS.some((harmless) => harmless.test(message))) return false;
    if (hasShaderError && message.startsWith("Shader compilation failed")) return false;
    return !(message.startsWith("Failed to load script") && broken.has(file));
  });
}

export function formatDiagnostic({ file, line, message }: Diagnostic): string {
  if (!file) return message;
  return line === undefined ? `${file}: ${message}` : `${file}:${line}: ${message}`;
}

/** Each line once, with how often it came. */
export function collapse(lines: readonly string[]): string[] {
  const counts = new Map<string, number>();
  for (const line of lines) counts.set(line, (counts.get(line) ?? 0) + 1);
  return [...counts].map(([line, count]) => (count > 1 ? `${line} (x${count})` : line));
}

const OTHER_CASE = /Case mismatch opening requested file '(.+?)', stored as '(.+?)' in the filesystem/;

/**
 * Files that the engine only finds because this system takes capital letters and small ones for the same. The web build, which
 * the user plays, doesn't. The games folder may be typed in any case: only names below the game's count.
 */
export function misspeltFiles(diagnostics: readonly Diagnostic[], dir: string): string[] {
  const home = `${dir.replaceAll("\\", "/")}/`.toLowerCase();
  const below = (path: string) => {
    const plain = path.replaceAll("\\", "/").replace(/^res:\/\//, "");
    return `res://${plain.toLowerCase().startsWith(home) ? plain.slice(home.length) : plain}`;
  };
  return diagnostics.flatMap(({ message }) => {
    const [asked, stored] = (OTHER_CASE.exec(message) ?? []).slice(1).map(below);
    if (!asked || !stored || asked === stored) return [];
    return [`${asked}: the file is called ${stored}, and the exported game finds it by that spelling alone`];
  });
}

export function errorsIn(output: string): string[] {
  return collapse(blocking({ diagnostics: parseDiagnostics(output) }).map(formatDiagnostic));
}
