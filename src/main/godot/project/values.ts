/**
 * Values and settings files as Godot writes them. Numbers, texts, lists and records are themselves; everything else that the
 * engine knows is one of `gd`'s.
 */
export type GodotValue =
  Raw | null | string | number | boolean | readonly GodotValue[] | { readonly [name: string]: GodotValue };

/** A text that is written as it stands. */
class Raw {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

export const gd = {
  raw: (text: string) => new Raw(text),
  /** For settings that hold a point. None of today's does. */
  vec2: (x: number, y: number) => new Raw(`Vector2(${number(x)}, ${number(y)})`),
  rect2: (x: number, y: number, w: number, h: number) => new Raw(`Rect2(${[x, y, w, h].map(number).join(", ")})`),
  /** From "#rrggbb" or "#rrggbbaa". */
  color(hex: string) {
    if (!/^#([0-9a-f]{6}|[0-9a-f]{8})$/i.test(hex)) throw new Error(`invalid colour ${hex}`);
    const bytes = [...Buffer.from(hex.slice(1).padEnd(8, "f"), "hex")];
    return new Raw(`Color(${bytes.map((byte) => number(byte / 255)).join(", ")})`);
  },
  ext: (id: string) => new Raw(`ExtResource("${id}")`),
  sub: (id: string) => new Raw(`SubResource("${id}")`),
  strings: (items: readonly string[]) => new Raw(`PackedStringArray(${items.map(quoted).join(", ")})`),
  /** An engine object in the middle of a value, as input events are. What isn't listed keeps its default. */
  object(type: string, properties: Record<string, GodotValue>) {
    const listed = Object.entries(properties).map(([name, value]) => `,${quoted(name)}:${serialize(value)}`);
    return new Raw(`Object(${type}${listed.join("")})`);
  },
};

export function serialize(value: GodotValue): string {
  if (value instanceof Raw) return value.text;
  if (typeof value === "string") return quoted(value);
  if (typeof value === "number") return number(value);
  if (value === null || typeof value === "boolean") return String(value);
  if (Array.isArray(value)) return `[${value.map(serialize).join(", ")}]`;
  const members = Object.entries(value).map(([name, member]) => `${quoted(name)}: ${serialize(member)}`);
  return members.length > 0 ? `{\n${members.join(",\n")}\n}` : "{}";
}

/** With at most so many decimals, and no more than it needs. */
export function number(value: number, decimals = 6): string {
  if (!Number.isFinite(value)) throw new Error(`cannot serialize non-finite number ${value}`);
  return String(Number(value.toFixed(decimals)) || 0); // never "-0"
}

/** Marked as no whole number, which the engine would take it for otherwise. */
export function float(value: number, decimals?: number): string {
  const text = number(value, decimals);
  return /[.e]/.test(text) ? text : `${text}.0`;
}

function quoted(text: string): string {
  const escaped = text.replace(/[\\"]/g, "\\$&").replaceAll("\n", "\\n").replaceAll("\t", "\\t");
  return `"${escaped}"`;
}

/** A settings file's part: its name, or none for what stands before all others, and its keys in order. */
export type Section = { name?: string; values: Map<string, GodotValue> };

export function configFile(sections: readonly Section[], header?: string): string {
  const pieces = sections.flatMap(({ name, values }) => {
    if (values.size === 0) return [];
    // Godot reads a key up to the "=" and drops what it doesn't expect there: blanks, and most of the world's letters.
    const lines = [...values].map(([key, value]) => `${/^[\w/.]+$/.test(key) ? key : quoted(key)}=${serialize(value)}`);
    return [...(name === undefined ? [] : [`[${name}]`]), lines.join("\n")];
  });
  return `${[...(header === undefined ? [] : [header.trimEnd()]), ...pieces].join("\n\n")}\n`;
}

/** The program that a game becomes on Windows. */
export function windowsExeName(title: string): string {
  return `${withoutCharacters(title, /[<>:"/\\|?*]/g)}.exe`;
}

export function macAppName(title: string): string {
  return `${withoutCharacters(title, /[/:]/g)}.app`;
}

function withoutCharacters(title: string, characters: RegExp): string {
  const printable = [...title].filter((letter) => letter >= " ").join("");
  return diskName(printable.replace(characters, "")).trim() || "game";
}

/** Disks take names of 255 bytes, and some of them are for the ending. */
const LONGEST_NAME = 200;

/** As much of a title as can be the name of a file or a folder. */
export function diskName(title: string): string {
  const bytes = Buffer.from(title);
  return bytes.length > LONGEST_NAME ? `${bytes.subarray(0, LONGEST_NAME)}`.replace(/\uFFFD+$/, "") : title; // half a letter
}
