/*
 * Builds a home folder with empty files for programs and checks which one findEngine picks as
 * better places are filled one after another.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { findEngine } from "./find-engine.ts";

test.skipIf(process.platform === "win32")(
  "an agent is found on the PATH first, then with the newest Node.js",
  async () => {
    const home = await mkdtemp(join(tmpdir(), "home-"));
    const install = async (...path: string[]) => {
      const program = join(home, ...path);
      await mkdir(dirname(program), { recursive: true });
      await writeFile(program, "");
      return program;
    };
    // The empty part between the colons must be skipped, or it would mean the current folder.
    const env = { PATH: `${join(home, "tools")}::/nowhere` };
    expect(findEngine("codex", env, home)).toBeNull();
    await install(".nvm", "versions", "node", "v20.9.0", "bin", "codex");
    // Compared as plain text, v20.9.0 would come before v20.10.0, so this pair shows that versions
    // are ordered by number.
    const newest = await install(".nvm", "versions", "node", "v20.10.0", "bin", "codex");
    expect(findEngine("codex", env, home)).toBe(newest);
    const onPath = await install("tools", "codex");
    expect(findEngine("codex", env, home)).toBe(onPath);
    expect(findEngine("claude", env, home)).toBeNull();
    await rm(home, { recursive: true });
  },
);
