/**
 * Puts the studio's server into the settings of other AI apps, and takes it out again. These files are the user's: every
 * letter around the server stays as it is, notes included, and a server that was put in and taken out leaves no trace.
 */
import { type Fields, isRecord } from "../../../shared/record.ts";

/** What the studio is called there. */
export const EXTERNAL_NAME = "plumora-engine";

const TOML_TOKENS = /"""(?:\\[\s\S]|[^\\])*?"{3,5}|'''[\s\S]*?'{3,5}|"(?:\\.|[^"\\\n])*"|'[^'\n]*'|#[^\n]*|[[\]{}]|\n/g;

/** TOML in its statements, each with its line break. A value can go over many lines, some of which look like headers. */
function statementsOf(toml: string): string[] {
  const statements: string[] = [];
  let from = 0;
  let depth = 0;
  for (const { 0: token, index } of toml.matchAll(TOML_TOKENS)) {
    if (token === "[" || token === "{") depth++;
    else if (token === "]" || token === "}") depth--;
    else if (token === "\n" && depth <= 0) {
      statements.push(toml.slice(from, index + 1));
      from = index + 1;
      depth = 0;
    }
  }
  return [...statements, toml.slice(from)].filter((statement) => statement !== "");
}

const SERVERS = `["']?mcp_servers["']?`;
const OURS = `["']?${EXTERNAL_NAME}["']?`;
const HEADER = /^\s*\[/;
const SERVERS_HEADER = new RegExp(`^\\s*\\[\\s*${SERVERS}\\s*\\]`);
const OUR_HEADER = new RegExp(`^\\s*\\[\\[?\\s*${SERVERS}\\s*\\.\\s*${OURS}\\s*[.\\]]`);
const OUR_KEY = new RegExp(`^\\s*${OURS}\\s*[.=]`);
const OUR_PATH = new RegExp(`^\\s*${SERVERS}\\s*\\.\\s*${OURS}\\s*[.=]`);
const ALL_SERVERS = new RegExp(`^\\s*${SERVERS}\\s*=`);

/** Codex's settings without the studio's server, and the lines that were the server's. */
export function withoutCodexServer(toml: string): { rest: string; ours: string } {
  const rest: string[] = [];
  let ours = "";
  let table: "top" | "servers" | "ours" | "other" = "top";
  /** Blank lines and notes in our table. Those behind its last value belong to what follows. */
  let between: string[] = [];
  /** Where our table stood, unless a blank line had been put before it to set it apart. */
  let joinedAt: number | undefined;
  for (const statement of statementsOf(toml)) {
    if (OUR_HEADER.test(statement)) {
      table = "ours";
      if (ours === "" && /^\r?\n$/.test(rest.at(-1) ?? "")) rest.pop();
      else if (ours === "") joinedAt = rest.length;
    } else if (HEADER.test(statement)) {
      table = SERVERS_HEADER.test(statement) ? "servers" : "other";
    }
    const isOurs =
      table === "ours" ||
      (table === "servers" && OUR_KEY.test(statement)) ||
      (table === "top" && OUR_PATH.test(statement));
    if (table === "ours" && /^\s*(#.*)?\s*$/.test(statement)) {
      between.push(statement);
    } else {
      if (isOurs) ours += between.join("") + statement;
      else rest.push(...between, statement);
      between = [];
    }
  }
  const text = [...rest, ...between].join("");
  // Behind a last line without an end, ours began with one.
  return { rest: joinedAt === rest.length + between.length ? text.replace(/\r?\n$/, "") : text, ours };
}

/** Null for settings that list all servers in one value, to which nothing can be added. */
export function withCodexServer(toml: string, url: string, token: string): string | null {
  const { rest } = withoutCodexServer(toml);
  const top = statementsOf(rest);
  const tables = top.findIndex((statement) => HEADER.test(statement));
  if (top.slice(0, tables === -1 ? undefined : tables).some((statement) => ALL_SERVERS.test(statement))) return null;
  const newline = lineBreakOf(rest);
  return (rest === "" ? "" : rest + newline) + codexServer(url, token).join(newline) + newline;
}

export function codexServer(url: string, token: string): string[] {
  return [
    `[mcp_servers.${EXTERNAL_NAME}]`,
    `url = ${JSON.stringify(url)}`,
    `http_headers = { Authorization = ${JSON.stringify(`Bearer ${token}`)} }`,
    'default_tools_approval_mode = "approve"',
    "tool_timeout_sec = 900",
  ];
}

function lineBreakOf(text: string): string {
  return text.includes("\r\n") ? "\r\n" : "\n";
}

type Token = { text: string; start: number; end: number };

function jsonTokens(json: string): Token[] {
  const all = json.matchAll(/"(?:\\.|[^"\\])*"|\/\/[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|[{}[\],:]|[^\s{}[\],:"/]+|\S/g);
  return [...all]
    .filter(({ 0: text }) => !/^\/[/*]/.test(text))
    .map(({ 0: text, index }) => ({ text, start: index, end: index + text.length }));
}

/** JSON that may hold notes, and commas behind the last value. Undefined for what can't be read. */
export function parseJsonc(json: string): unknown {
  const tokens = jsonTokens(json).map(({ text }) => text);
  try {
    return JSON.parse(tokens.filter((text, at) => text !== "," || !/^[}\]]$/.test(tokens[at + 1] ?? "")).join(" "));
  } catch {
    return undefined;
  }
}

type Member = { name: Token; value: number; last: number };

/** Where a member of the object stands that begins at a token: its name, and the first and last token of its value. */
function memberOf(tokens: Token[], open: number, name: string): Member | null {
  for (let at = open + 1; tokens[at] && tokens[at]?.text !== "}"; at++) {
    const key = tokens[at] as Token;
    const value = at + 2;
    let last = value;
    for (let depth = 0; last < tokens.length; last++) {
      if (/^[{[]$/.test(tokens[last]?.text ?? "")) depth++;
      if (/^[}\]]$/.test(tokens[last]?.text ?? "")) depth--;
      if (depth === 0) break;
    }
    if (key.text === JSON.stringify(name)) return { name: key, value, last };
    at = tokens[last + 1]?.text === "," ? last + 1 : last;
  }
  return null;
}

/** The settings with the studio's server among their "mcpServers", or null for settings that can't be read. */
export function withJsonServer(json: string, server: Fields): string | null {
  if (json.trim() === "") return `${JSON.stringify({ mcpServers: { [EXTERNAL_NAME]: server } }, null, 2)}\n`;
  const settings = parseJsonc(json);
  if (!isRecord(settings)) return null;
  if (settings.mcpServers === undefined) return insert(json, 0, 1, "mcpServers", { [EXTERNAL_NAME]: server });
  if (!isRecord(settings.mcpServers)) return null;
  const without = withoutJsonServer(json, { keepsEmpty: true });
  const tokens = jsonTokens(without);
  return insert(without, memberOf(tokens, 0, "mcpServers")?.value ?? 0, 2, EXTERNAL_NAME, server);
}

/** Puts a member first into the object that begins at a token, written as what is around it. */
function insert(json: string, open: number, depth: number, name: string, value: Fields): string {
  const tokens = jsonTokens(json);
  const at = tokens[open]?.end ?? 0;
  const isEmpty = tokens[open + 1]?.text === "}";
  const indent = /^\s*\{\r?\n([ \t]+)/.exec(json)?.[1];
  const newline = indent === undefined ? "" : lineBreakOf(json);
  const line = (levels: number) => newline + (indent ?? "").repeat(levels);
  const text = `${JSON.stringify(name)}:${indent ? " " : ""}${JSON.stringify(value, null, indent)}`;
  const member = line(depth) + text.replaceAll("\n", line(depth));
  return json.slice(0, at) + member + (isEmpty ? line(depth - 1) : ",") + json.slice(at);
}

/** `keepsEmpty`: "mcpServers" stays when it held nothing else. Otherwise it goes where we would have put it: first. */
export function withoutJsonServer(json: string, { keepsEmpty = false } = {}): string {
  const tokens = jsonTokens(json);
  const servers = memberOf(tokens, 0, "mcpServers");
  const ours = servers && memberOf(tokens, servers.value, EXTERNAL_NAME);
  if (!servers || !ours) return json;
  const isAlone = tokens[servers.value + 1] === ours.name && ours.last + 1 >= servers.last - 1;
  const wasMade = isAlone && !keepsEmpty && tokens[1] === servers.name;
  return remove(json, tokens, wasMade ? servers : ours);
}

function remove(json: string, tokens: Token[], { name, last }: Member): string {
  const first = tokens.indexOf(name);
  const before = tokens[first - 1] as Token;
  const after = tokens[last + 1] as Token;
  const end = (tokens[last] as Token).end;
  const start = json.slice(0, name.start).trimEnd().length;
  if (after.text === ",") return json.slice(0, start) + json.slice(after.end);
  if (before.text === ",") return json.slice(0, before.start) + json.slice(before.end, start) + json.slice(end);
  return json.slice(0, start) + json.slice(end).trimStart();
}
