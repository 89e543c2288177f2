/*
 * Feeds engine output, written out as strings, to the parser and compares what comes back. The
 * table sends it through `errorsIn`, which parses, filters, formats and collapses in one go. The
 * tests after it look at what that path leaves out: warnings about spelling, and the raw text of a
 * block.
 */
import { expect, test } from "vitest";
import { errorsIn, misspeltFiles, parseDiagnostics } from "./diagnostics.ts";

/**
 * The indent makes the line part of the block above it, and the bracket behind the line number
 * marks where a path with blanks ends.
 */
const at = (place: string) => `   at: GDScript::reload (${place})`;

test.each<[string, string[], string[]]>([
  [
    "an error with its place",
    ["SCRIPT ERROR: Parse Error: Bad.", at("res://a.gd:3")],
    ["res://a.gd:3: Parse Error: Bad."],
  ],
  [
    "the script that can't load because of it",
    [
      "SCRIPT ERROR: Parse Error: Bad.",
      at("res://a.gd:3"),
      'ERROR: Failed to load script "res://a.gd" with error "Parse error".',
      "   at: load (modules/gdscript/gdscript.cpp:2907)",
    ],
    ["res://a.gd:3: Parse Error: Bad."],
  ],
  [
    "the place before the one in the message",
    ["ERROR: See res://b.gd.", at("res://a.gd:3")],
    ["res://a.gd:3: See res://b.gd."],
  ],
  [
    "a place in the message alone",
    ["ERROR: No loader for 'res://b.png' found.", "ERROR: Failed loading resource: res://b.png."],
    ["res://b.png: No loader for 'res://b.png' found.", "res://b.png: Failed loading resource: res://b.png."],
  ],
  ["what came twice", ["ERROR: Bad.", "a line", "ERROR: Bad."], ["Bad. (x2)"]],
  [
    "warnings and the engine's last words",
    ["WARNING: ObjectDB instances leaked at exit (run with --verbose).", "ERROR: 3 resources still in use at exit."],
    [],
  ],
  [
    "a shader, and not what follows from it",
    [
      "SHADER ERROR: Unknown identifier in expression: 'foo'.",
      "          at: (null) (res://a.gdshader:4)",
      "ERROR: Shader compilation failed.",
    ],
    ["res://a.gdshader:4: Unknown identifier in expression: 'foo'."],
  ],
  [
    "a script whose name has a blank",
    [
      "SCRIPT ERROR: Parse Error: Bad.",
      at("res://game/mein Käfer.gd:12"),
      'ERROR: Failed to load script "res://game/mein Käfer.gd" with error "Parse error".',
      "   at: load (modules/gdscript/gdscript.cpp:2907)",
    ],
    ["res://game/mein Käfer.gd:12: Parse Error: Bad."],
  ],
])("%s", (_, lines, expected) => {
  // Joined with `\r\n` because a `\r` left at the end of a line would keep the headline's pattern
  // from matching.
  expect(errorsIn(lines.join("\r\n"))).toEqual(expected);
});

test("a file in another spelling is an error below the game's folder alone", () => {
  const warning = (asked: string, stored: string) =>
    `WARNING: Case mismatch opening requested file '${asked}', stored as '${stored}' in the filesystem. This file will not open when exported to other case-sensitive platforms.\n   at: open_internal (drivers/unix/file_access_unix.cpp:1)`;
  const lines = [
    warning("game/player.gd", "res://game/Player.gd"),
    warning("/users/ann/Games/fox/a.gd", "/Users/ann/games/fox/a.gd"),
    warning("/users/ann/Games/fox/b.gd", "/Users/ann/games/fox/B.gd"),
  ].join("\n");
  // These are warnings to the engine, so `errorsIn` drops them and `misspeltFiles` has to be asked
  // separately.
  expect(errorsIn(lines)).toEqual([]);
  expect(misspeltFiles(parseDiagnostics(lines), "/users/ann/Games/fox")).toEqual([
    expect.stringMatching(/^res:\/\/game\/player\.gd: the file is called res:\/\/game\/Player\.gd,/),
    expect.stringMatching(/^res:\/\/b\.gd: the file is called res:\/\/B\.gd,/),
  ]);
});

test("a block ends where the indented lines do", () => {
  // "played on" closes the first block, so the indented line after it belongs to none.
  const [first, second] = parseDiagnostics(
    "USER WARNING: Careful.\n   at: push_warning (core:1)\nplayed on\n   indented by the game\nERROR: x",
  );
  expect(first).toMatchObject({
    severity: "warning",
    kind: "USER WARNING",
    raw: "USER WARNING: Careful.\n   at: push_warning (core:1)",
  });
  expect(second?.raw).toBe("ERROR: x");
});
