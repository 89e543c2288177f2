/*
 * Checks that the studio's server can be written into other programs' settings, TOML for Codex and
 * JSON elsewhere, and taken out again with the rest of the user's text unchanged. Adding gives the
 * whole new text, or null where the settings can't take the server, and adding again changes
 * nothing. Removing gives the remaining text, for TOML together with the part that was removed.
 */
import { describe, expect, test } from "vitest";
import { parseJsonc, withCodexServer, withJsonServer, withoutCodexServer, withoutJsonServer } from "./app-settings.ts";

const URL = "http://127.0.0.1:47831/mcp";
const SERVER = { type: "http", url: URL, headers: { Authorization: "Bearer t" } };
const ENTRY = `[mcp_servers.plumora-engine]
url = "${URL}"
http_headers = { Authorization = "Bearer t" }
default_tools_approval_mode = "approve"
tool_timeout_sec = 900
`;

describe("Codex's settings", () => {
  const add = (toml: string) => withCodexServer(toml, URL, "t");

  // In the last case the header stands inside a string of many lines, and the list has lines that
  // begin with a bracket as a table does. Neither may be taken for a table.
  test.each([
    ["none", ""],
    ["a last line without an end", 'model = "x"'],
    ["blank lines at the end", 'model = "x"\n\n\n'],
    ["Windows' line breaks", '# mine\r\nmodel = "x"\r\n\r\n[mcp_servers.other]\r\ncommand = "y" # why\r\n'],
    [
      "lines that only look like ours",
      'text = """\n[mcp_servers.plumora-engine]\n"""\nlist = [\n  ["a"],\n  ["b"]\n]\n',
    ],
  ])("are as they were after the server was added and removed: %s", (_, toml) => {
    const added = add(toml) ?? "";
    // ENTRY has plain line breaks, so those of Windows are evened out before comparing.
    expect(added.replaceAll("\r\n", "\n").endsWith(ENTRY)).toBe(true);
    expect(add(added)).toBe(added);
    expect(withoutCodexServer(added)).toEqual({ rest: toml, ours: expect.stringContaining("Bearer t") });
  });

  // A table goes with its comments, its values of many lines and the tables below it, but "# of b"
  // belongs to the next table and stays.
  test.each([
    [
      "a table among others, with its own below it",
      '[a]\nx = 1\n\n[mcp_servers.plumora-engine]\nurl = "old"\n# note\nargs = [\n  "[b]",\n]\n[mcp_servers."plumora-engine".env]\nA = "1"\n\n# of b\n[b]\ny = 2\n',
      "[a]\nx = 1\n\n# of b\n[b]\ny = 2\n",
    ],
    [
      "a line in the table of servers",
      '[mcp_servers]\n"plumora-engine" = { url = "old" }\nother = { url = "o" }\n',
      '[mcp_servers]\nother = { url = "o" }\n',
    ],
    [
      "a path before any table, with a value of many lines",
      'mcp_servers . plumora-engine.args = [\n  "a",\n]\nmodel = "x"\n',
      'model = "x"\n',
    ],
  ])("lose an old entry however it was written: %s", (_, toml, rest) => {
    expect(withoutCodexServer(toml).rest).toBe(rest);
    expect(add(toml)).toBe(`${rest}\n${ENTRY}`);
  });

  test("that list all servers in one value can't get another", () => {
    // TOML closes a table written in braces, so no [mcp_servers.…] table may follow it.
    expect(add('mcp_servers = { other = { url = "o" } }\n')).toBeNull();
  });
});

describe("settings in JSON", () => {
  // Only the mcpServers at the top counts, not the one inside "a". An empty one that was there
  // before has to stay, while "{}" must get back to "{}" without one.
  test.each([
    ["other settings", '{\n    "theme": "dark", // at night\n    "list": [1,2]\n}\n'],
    ["other servers", '{\r\n\t"mcpServers": {\r\n\t\t"other": { "command": "x" } /* why */,\r\n\t},\r\n}'],
    ["all on one line", '{"a":{"mcpServers":{"plumora-engine":1}},"mcpServers":{"o":{}}}'],
    ["no servers left", '{\n  "theme": "dark",\n  "mcpServers": {}\n}\n'],
    ["nothing in them", "{}"],
  ])("are as they were after the server was added and removed: %s", (_, json) => {
    const added = withJsonServer(json, SERVER) ?? "";
    const before = parseJsonc(json) as { mcpServers?: object };
    expect(parseJsonc(added)).toEqual({ ...before, mcpServers: { ...before.mcpServers, "plumora-engine": SERVER } });
    expect(withJsonServer(added, SERVER)).toBe(added);
    expect(withoutJsonServer(added)).toBe(json);
  });

  test("lose the server wherever another program has put it", () => {
    // The brace inside the string doesn't end the entry. The comma before the entry goes with it,
    // and the comment between them stays.
    const last = '{"mcpServers": {"o": {}, /* mine */ "plumora-engine": {"url": "}"}}, "b": 1}';
    expect(withoutJsonServer(last)).toBe('{"mcpServers": {"o": {} /* mine */}, "b": 1}');
    const middle = '{"b": 1, "mcpServers": {"o": {}, "plumora-engine": [1, {}], "p": {}}}';
    expect(withoutJsonServer(middle)).toBe('{"b": 1, "mcpServers": {"o": {}, "p": {}}}');
  });

  test.each(["", " \n"])("begin with the server where there were none: %j", (json) => {
    expect(JSON.parse(withJsonServer(json, SERVER) ?? "")).toEqual({ mcpServers: { "plumora-engine": SERVER } });
  });

  // A lone slash begins no comment, and a list has no place for a server with a name, even where
  // it is valid JSON.
  test.each(["{", "[]", '{"a": 1 / 2}', '{"a": "x}', '{"mcpServers": []}'])(
    "that can't be read stay alone: %s",
    (json) => {
      expect(withJsonServer(json, SERVER)).toBeNull();
    },
  );
});
