import { chmod, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import open from "open";
import { afterEach, expect, test, vi } from "vitest";
import { chooseFolder, openLink } from "./system.ts";

vi.mock("open", () => ({ default: vi.fn() }));
afterEach(() => vi.unstubAllEnvs());

test("only secure links are opened", async () => {
  const others = ["http://example.com", "file:///etc/passwd", "javascript:alert(1)", "-a Calculator", "https:", ""];
  for (const address of [...others, "https://example.com/a?b=c"]) await openLink(address);
  expect(vi.mocked(open).mock.calls).toEqual([["https://example.com/a?b=c"]]);
});

test.runIf(process.platform === "linux")(
  "the folder dialog gets its texts as they are, and can be cancelled",
  async () => {
    const folder = await mkdtemp(join(tmpdir(), "dialog-"));
    const answerWith = async (script: string) => {
      await writeFile(join(folder, "zenity"), `#!/bin/sh\nprintf '%s\\n' "$@" > "${folder}/asked"\n${script}\n`);
      await chmod(join(folder, "zenity"), 0o755);
      return chooseFolder({ title: `Sam's "games" $(id)`, from: join(folder, "not", "there") });
    };
    vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
    vi.stubEnv("DISPLAY", ":0");
    vi.stubEnv("XDG_CURRENT_DESKTOP", "GNOME");

    expect(await answerWith("echo '/home/sam/my games '")).toBe("/home/sam/my games ");
    const asked = (await readFile(join(folder, "asked"), "utf8")).split("\n");
    expect(asked).toEqual(expect.arrayContaining([`--title=Sam's "games" $(id)`, `--filename=${folder}/`]));
    expect(await answerWith("exit 1")).toBeNull();
    await rm(folder, { recursive: true });
  },
);
