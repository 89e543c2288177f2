/*
 * Takes a studio through choosing an AI and connecting an app to its tools, with agents installed
 * in a home folder of the test's own. The calls go through the page; their results are then held
 * against what is on disk, the app's settings and the studio's connection file. The order matters:
 * addTo is refused until setEngine has turned the connection on.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { installAgents } from "./agent/install.ts";
import { newUser, startStudio } from "./studio.ts";

test.skipIf(process.platform === "win32")(
  "a user picks an AI, and gives an app of theirs the studio's tools",
  async () => {
    await using user = await newUser();
    const home = join(user.userData, "..", "home");
    const agents = await installAgents(home);
    await mkdir(join(home, ".codex"));
    const settings = join(home, ".codex", "config.toml");
    // Without a line break at the end: addTo has to put one before its own part, and removeFrom
    // has to give back exactly these characters.
    await writeFile(settings, '# mine\nmodel = "x"');
    const studio = await startStudio(user, { ...agents.env, HOME: home, CODEX_HOME: "" });

    const picked = await studio.page.evaluate(async () => {
      const off = await plumora.mcp.info();
      const refused = await plumora.mcp.addTo("codex");
      const { ai } = await plumora.ai.setEngine("codex"); // which turns the connection on
      return { off, refused, ai, status: await plumora.ai.status(), added: await plumora.mcp.addTo("codex") };
    });
    expect(picked).toMatchObject({
      off: {
        enabled: false,
        running: false,
        apps: { codex: "none" },
        httpConfig: expect.stringContaining("<turn it on"),
      },
      refused: { ok: false, error: "Turn on the connection first." },
      ai: { engine: "codex", installed: true },
      status: { engine: "codex", signedIn: true, who: "ChatGPT", connected: true },
      added: { ok: true, info: { enabled: true, running: true, apps: { codex: "current", gemini: "none" } } },
    });
    const { url, codexConfig } = picked.added.info;
    expect(await readFile(settings, "utf8")).toBe(`# mine\nmodel = "x"\n${codexConfig}\n`);
    const connection = join(user.userData, "mcp", "connection.json");
    expect(JSON.parse(await readFile(connection, "utf8")).url).toBe(url);

    const after = await studio.page.evaluate(async () => {
      const renewed = await plumora.mcp.newToken();
      const removed = await plumora.mcp.removeFrom("codex");
      return { renewed: renewed.apps.codex, removed, off: await plumora.mcp.setEnabled(false) };
    });
    // After newToken the app's settings still hold the former token, so codex goes from current to
    // stale.
    expect(after).toMatchObject({ renewed: "stale", removed: { ok: true }, off: { enabled: false, running: false } });
    expect(await readFile(settings, "utf8")).toBe('# mine\nmodel = "x"');
    // Turning the connection off takes its file away too.
    await expect(readFile(connection)).rejects.toThrow("ENOENT");
    await studio.quit();
  },
);
