/** What a tool of the AI partner is, and what a call of it gives. */
import type { z } from "zod";
import type { Fields } from "../record.ts";

/**
 * What a call does to the user's things: "read" leaves them as they are, "write" changes them, "destructive" removes or
 * undoes something, "costs" spends credits, "build" changes or runs the game's code, "session" opens a game or ends the
 * request.
 */
export type Effect = "read" | "write" | "destructive" | "costs" | "build" | "session";

export type ActivityIcon =
  | "file"
  | "palette"
  | "shapes"
  | "image"
  | "clapper"
  | "workflow"
  | "map"
  | "paint"
  | "gamepad"
  | "eye"
  | "history"
  | "flask";

/** How the window shows a call. The input comes as the AI sent it: any field may be missing or of another type. */
type Activity = {
  /** Where a click on the call leads. */
  tab: "blueprints" | "game";
  icon: ActivityIcon;
  /** What was done, in the past tense. The output is there once the call has returned. */
  label(input: Fields, output?: unknown): string;
  /** What the call worked on. */
  detail?(input: Fields): string | undefined;
  /** Stands in the label's place while a long call runs. */
  running?: string;
};

export type ToolSpec = {
  name: string;
  title: string;
  /** For the AI. The first sentence also stands alone; prices are marks until the text is served. */
  description: string;
  input: z.ZodObject;
  /** Who is offered the tool. Nobody is when the list is empty. */
  surfaces: readonly "mcp"[];
  effect: Effect;
  /** The effect over MCP, where it differs. */
  mcpEffect?: Effect;
  /** Whether the design alone serves a call ("agent"), or the studio's files, art and builds are needed. */
  impl: "agent" | "desktop";
  activity: Activity;
};

/** In the metadata of an input field: what stands below it is described in another tool, and not told twice. */
export const TOLD_ELSEWHERE = { toldElsewhere: true };

/** Holds a declaration to the record's fields and keeps its own types: those of its input, for instance. */
export function defineTool<const Spec extends ToolSpec>(spec: Spec): Spec {
  return spec;
}

export function effectOn({ effect, mcpEffect }: ToolSpec, surface: string): Effect {
  return surface === "mcp" && mcpEffect ? mcpEffect : effect;
}

/** A picture that the AI gets to see. */
export type ToolImage = {
  /** A PNG or JPEG file. */
  path: string;
  label: string;
  /** Scaled as pixel art. */
  pixel: boolean;
  /** Its longest side in px when sent. */
  max?: number;
};

/** What is wrong with a thing that a call changed, though the design is valid. */
export type ToolProblem = {
  severity: "error" | "warning";
  where: { kind?: string; key?: string; id?: string; field?: string };
  message: string;
  rule: string;
};

export type ToolOutput =
  | {
      ok: true;
      text?: string;
      data?: unknown;
      warnings?: string[];
      problems?: ToolProblem[];
      images?: ToolImage[];
    }
  | { ok: false; error: string; problems?: ToolProblem[] };

export function toolOk(text?: string, data?: unknown): ToolOutput {
  return { ok: true, ...(text !== undefined && { text }), ...(data !== undefined && { data }) };
}

export function toolError(error: string): ToolOutput {
  return { ok: false, error };
}

/** The item that an AI names: letter case and blanks around the name don't count. */
export function byName<Item extends { name?: string; title?: string }>(
  items: readonly Item[],
  name: unknown,
): Item | undefined {
  const plain = (value: unknown) =>
    String(value ?? "")
      .trim()
      .toLowerCase();
  const wanted = plain(name);
  return items.find((item) => plain(item.name ?? item.title) === wanted);
}
