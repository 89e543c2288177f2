import { expect, test } from "vitest";
import { errorsIn, parseDiagnostics } from "./diagnostics.ts";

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
])("%s", (_, lines, expected) => {
  expect(errorsIn(lines.join("\r\n"))).toEqual(expected);
});

test("a block ends where the indented lines do", () => {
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
