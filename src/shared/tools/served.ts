/**
 * The tools as AI agents are told of them. The agents' programs don't hand all of it on to their models: Codex leaves out
 * ranges, lengths and patterns, and every text of a schema over 5000 bytes; Claude Code cuts long descriptions; the
 * servers behind Gemini CLI refuse a chat over one tuple or reference in a schema.
 */
import { z } from "zod";
import { pricedText } from "../planning/prices.ts";
import { ASK_USER_IN_GEMINI, MCP_SPECS, specByName } from "./catalog.ts";
import { effectOn, type ToolSpec } from "./tool.ts";

type JsonSchema = z.core.JSONSchema.BaseSchema;

export type ServedTool = {
  name: string;
  title: string;
  description: string;
  inputSchema: JsonSchema & { type: "object" };
  annotations: { title: string; readOnlyHint: boolean; destructiveHint: boolean; openWorldHint: boolean };
};

/** The studio's own chats have a card for questions; other apps ask in their own way. */
const CHAT_SPECS: readonly ToolSpec[] = [specByName("ask_user")].filter((spec) => spec !== undefined);

const schemas = new Map<ToolSpec, ServedTool["inputSchema"]>();

/**
 * What a session is told, in catalog order, with prices as they are shown now. `client` is the name under which the AI's
 * program has introduced itself.
 */
export function servedTools({ chat, client = "" }: { chat: boolean; client?: string }): ServedTool[] {
  return [...MCP_SPECS, ...(chat ? CHAT_SPECS : [])].map((spec) => {
    const { name, title, description } = spec;
    return {
      name: name === "ask_user" && /gemini/i.test(client) ? ASK_USER_IN_GEMINI : name,
      title,
      description: pricedText(description),
      inputSchema: inputSchema(spec),
      annotations: annotationsOf(spec),
    };
  });
}

/** A description's first sentence, for lists that have room for one line a tool. */
export function summaryOf(description: string): string {
  return /^.*?\.(?=\s|$)/s.exec(description)?.[0] ?? description;
}

function annotationsOf(spec: ToolSpec): ServedTool["annotations"] {
  const effect = effectOn(spec, "mcp");
  return {
    title: spec.title,
    readOnlyHint: effect === "read",
    destructiveHint: effect === "destructive",
    openWorldHint: effect === "costs",
  };
}

function inputSchema(spec: ToolSpec): ServedTool["inputSchema"] {
  const known = schemas.get(spec);
  if (known) return known;
  const { $schema, ...schema } = z.toJSONSchema(spec.input, { io: "input" });
  const made = shown(schema) as ServedTool["inputSchema"];
  schemas.set(spec, made);
  return made;
}

function shown(schema: JsonSchema, told = false): JsonSchema {
  const { minimum, maximum, properties, items, description, toldElsewhere, ...rest } = schema;
  const node: JsonSchema = { ...rest };
  if (minimum !== undefined && minimum > Number.MIN_SAFE_INTEGER) node.minimum = minimum;
  if (maximum !== undefined && maximum < Number.MAX_SAFE_INTEGER) node.maximum = maximum;
  const text = [description, limitOf(node)].filter(Boolean).join(" ");
  if (text && !told) node.description = text;
  const toldBelow = told || toldElsewhere === true;
  if (properties) {
    node.properties = Object.fromEntries(
      Object.entries(properties).map(([name, field]) => [name, shown(field as JsonSchema, toldBelow)]),
    );
  }
  if (items) node.items = shown(items as JsonSchema, toldBelow);
  return node;
}

/** In words, since not every AI sees it otherwise. Lengths that nobody writes by accident would only take up room. */
function limitOf({ minimum, maximum, maxLength, minItems, maxItems }: JsonSchema): string | undefined {
  if (maxLength !== undefined) return maxLength < 1000 ? `[max ${maxLength} characters]` : undefined;
  if (maxItems !== undefined) return minItems === maxItems ? undefined : `[max ${maxItems}]`;
  if (maximum !== undefined) return minimum === undefined ? `[max ${maximum}]` : `[${minimum} to ${maximum}]`;
  return minimum === undefined ? undefined : `[min ${minimum}]`;
}
