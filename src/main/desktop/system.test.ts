/*
 * Checks what reaches the system's programs, without opening any real one. Links end in a mocked
 * `open`, whose calls are compared. For the folder dialog, a shell script named like the system's
 * dialog program is put first in PATH; it writes down what it was given and then answers or fails
 * as the test says.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import open from "open";
import { afterEach, expect, test, vi } from "vitest";
import { chooseFolder, openLink } from "./system.ts";

vi.mock("open", () => ({ default: vi.fn() }));
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("only secure links are opened", async () => {
  // The first three parse but have another protocol; the last three don't parse as addresses at
  // all.
  const others = ["http://example.com", "file:///etc/passwd", "javascript:alert(1)", "-a Calculator", "https:", ""];
  for (const address of [...others, "https://example.com/a?b=c"]) await openLink(address);
  expect(vi.mocked(open).mock.calls).toEqual([["https://example.com/a?b=c"]]);
});

/**
 * Quotes of both kinds and a command substitution: a shell that read this title on the way would
 * change it.
 */
const TITLE = `Sam's "games" $(id)`;
const given = `printf '%s\\n' "$@"`;
/** The programs that show the dialog, each with what tells of what it was given. */
const DIALOGS = [
  ["linux", "zenity", given, [`--title=${TITLE}`, "--filename=FOLDER/"]],
  ["darwin", "osascript", given, [TITLE, "FOLDER"]],
  ["win32", "powershell.exe", `printf '%s\\n' "$PLUMORA_DIALOG_TITLE" "$PLUMORA_DIALOG_FROM"`, [TITLE, "FOLDER"]],
] as const;

test.skipIf(process.platform === "win32").each(DIALOGS)(
  "on %s the folder dialog gets its texts as they are, and can be cancelled",
  async (system, program, tell, wanted) => {
    const folder = await mkdtemp(join(tmpdir(), "dialog-"));
    const answerWith = async (script: string) => {
      await writeFile(join(folder, program), `#!/bin/sh\n(${tell}) > "${folder}/asked"\n${script}\n`);
      await chmod(join(folder, program), 0o755);
      // Neither "not" nor "there" exists, so the dialog has to begin two levels up, at `folder`
      // itself.
      return chooseFolder({ title: TITLE, from: join(folder, "not", "there") });
    };
    vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
    vi.stubEnv("DISPLAY", ":0");
    vi.stubEnv("XDG_CURRENT_DESKTOP", "GNOME");
    vi.spyOn(process, "platform", "get").mockReturnValue(system);

    // Only the line's end is cut off: the space before it belongs to the folder's name.
    expect(await answerWith("echo '/home/sam/my games '")).toBe("/home/sam/my games ");
    const asked = (await readFile(join(folder, "asked"), "utf8")).split("\n");
    expect(asked).toEqual(expect.arrayContaining(wanted.map((text) => text.replace("FOLDER", folder))));
    expect(await answerWith("exit 1")).toBeNull();
    await rm(folder, { recursive: true });
  },
);
