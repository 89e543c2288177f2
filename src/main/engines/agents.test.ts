/*
 * Lays out empty files in a temporary home folder the way installers would, and checks which path
 * findEngine gives. Files are added or removed between calls, so each expectation shows which
 * place wins over the ones before it.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { findEngine } from "./agents.ts";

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
    // The empty entry and the folder that isn't there must not stop the search or count as a find.
    const env = { PATH: `${join(home, "tools")}::/nowhere` };
    expect(findEngine("codex", env, home)).toBeNull();
    await install(".nvm", "versions", "node", "v20.9.0", "bin", "codex");
    // Versions count as numbers: 10 is newer than 9, though as text "v20.9.0" would sort last.
    const newest = await install(".nvm", "versions", "node", "v20.10.0", "bin", "codex");
    expect(findEngine("codex", env, home)).toBe(newest);
    const onPath = await install("tools", "codex");
    expect(findEngine("codex", env, home)).toBe(onPath);
    expect(findEngine("claude", env, home)).toBeNull();
    // The newest Node.js has no claude, so the search has to go on to v20.9.0.
    const claude = await install(".nvm", "versions", "node", "v20.9.0", "bin", "claude");
    expect(findEngine("claude", env, home)).toBe(claude);
    await rm(home, { recursive: true });
  },
);

test.runIf(process.platform === "linux")("Codex is started without the script that npm puts before it", async () => {
  const home = await mkdtemp(join(tmpdir(), "home-"));
  const scope = join(home, "lib", "node_modules", "@openai");
  const cpu = process.arch === "arm64" ? "aarch64" : "x86_64";
  // The package is named with Node's word for the processor, the folder in it with another:
  // codex-linux-x64 holds x86_64-unknown-linux-musl.
  const vendor = join(scope, `codex-linux-${process.arch}`, "vendor");
  const program = join(vendor, `${cpu}-unknown-linux-musl`, "bin", "codex");
  const script = join(scope, "codex", "bin", "codex.js");
  for (const file of [program, script]) {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, "");
  }
  const launcher = join(home, "bin", "codex");
  await mkdir(dirname(launcher));
  await symlink(script, launcher);
  expect(findEngine("codex", { PATH: dirname(launcher) }, home)).toBe(program);
  // Without the program itself the launcher is the answer, as the link on the PATH and not the
  // script it leads to.
  await rm(program);
  expect(findEngine("codex", { PATH: dirname(launcher) }, home)).toBe(launcher);
  await rm(home, { recursive: true });
});
