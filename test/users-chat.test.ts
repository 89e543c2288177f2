/*
 * Follows one chat with a scripted agent through a page reload, the closing of its game and the
 * killing of the studio. The page collects events in heard, the agent works through the steps
 * given to plan, and a file that the test writes decides when it may go on. The first reply must
 * reach the new page and the history alike; the second is cut off by the kill, after which no
 * agent may still run and the next studio must show what there was of it.
 */
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { promisify } from "node:util";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import type { ChatEvent, ChatMessage } from "../src/shared/chats.ts";
import { recordOf } from "../src/shared/record.ts";
import { grown, NO_REPLY } from "../src/shared/reply.ts";
import { installAgents } from "./agent/install.ts";
import { newUser, startStudio } from "./studio.ts";

declare global {
  var heard: ChatEvent[];
}

/** Has the page keep what it is told of replies. */
const listen = (page: Page) =>
  page.evaluate(() => {
    // A reload loses this list and the listener, so listen has to be called again after it.
    globalThis.heard = [];
    plumora.chat.onEvent((event) => heard.push(event));
  });

const say = (page: Page, projectId: string, text: string) =>
  page.evaluate(
    (projectId, text) => {
      const messages = [{ id: text, role: "user", parts: [{ type: "text", text }] }];
      const context = { tab: "blueprints" as const, selection: [] };
      return plumora.chat.send({ streamId: text, projectId, threadId: "main", context, messages });
    },
    projectId,
    text,
  );

/**
 * One string for each message, made of its parts' texts or, where a part has none, its state: a
 * finished tool call gives output-available.
 */
const words = (messages: ChatMessage[]) =>
  messages.map(({ parts }) => parts.map(({ text, data, state }) => text ?? recordOf(data).text ?? state).join(", "));

/** The programs that were started from a folder, and still run. */
async function runningFrom(folder: string): Promise<string[]> {
  const { stdout } = await promisify(execFile)("ps", ["-axww", "-o", "args="]);
  return stdout.split("\n").filter((line) => line.includes(folder));
}

test.skipIf(process.platform === "win32")(
  "a reply outlives the page and the game's closing, and what there is of it the studio",
  async () => {
    await using user = await newUser();
    const home = join(user.userData, "..", "home");
    const agents = await installAgents(home);
    const launchers = join(home, "launchers"); // some agents run behind one
    await mkdir(launchers);
    // The shell stays while codex runs, as there is a line after it. So the launcher and the agent
    // are two processes, and both must go with the studio.
    await writeFile(join(launchers, "codex"), `#!/bin/sh\n"${home}/bin/codex" "$@"\nexit\n`, { mode: 0o755 });
    const env = { ...agents.env, PATH: `${launchers}${delimiter}${agents.env.PATH}` };
    const first = await startStudio(user, env);
    const { page } = first;
    const id = await page.evaluate(async () => {
      await plumora.ai.setEngine("codex");
      return (await plumora.projects.create()).id;
    });
    await listen(page);
    const look = { call: "find", input: { query: "wolf" } };
    // The agent's second step waits for this file, which holds the reply open over the reload and
    // the closing of the game.
    const backAgain = join(user.userData, "back-again");
    await agents.plan(look, { ...look, until: backAgain }, { say: "No wolf." }, { say: "Blue, then." });
    await say(page, id, "Any wolf?");
    await page.waitForFunction(() => heard.some((event) => JSON.stringify(event).includes("tool-output")));
    expect(await page.evaluate((id) => plumora.chat.steer(id, "main", "Make it blue"), id)).toBe(true);

    await page.reload();
    await page.evaluate(() => plumora.projects.close());
    await listen(page);
    const answered = await page.evaluate((id) => plumora.chat.takeOver("anew", id, "main"), id);
    expect(words(answered ?? [])).toEqual(["Any wolf?"]);
    await writeFile(backAgain, "");
    await page.waitForFunction(() => heard.at(-1)?.type === "end");
    const chunks = (await page.evaluate(() => heard)).flatMap((event) => (event.type === "chunk" ? [event.chunk] : []));
    const history = () => page.evaluate((id) => plumora.threads.history(id, "main"), id);
    // heard was emptied after the reload, so the chunks can add up to the whole reply only if
    // takeOver also brings those from before.
    expect((await history())[1]).toEqual(chunks.reduce(grown, NO_REPLY));
    expect(await page.evaluate((id) => plumora.chat.takeOver("late", id, "main"), id)).toBeNull();

    // The wait of a minute keeps the reply unfinished until the kill.
    await agents.plan(look, { say: "Never said.", wait: 60_000 });
    await say(page, id, "And a bear?");
    await page.waitForFunction(() => JSON.stringify(heard.at(-1)).includes("tool-output"));
    await page.evaluate((id) => plumora.chat.steer(id, "main", "Or a fox"), id);
    expect((await runningFrom(home)).length).toBeGreaterThanOrEqual(2); // the studio may be asking another one's version
    first.process.kill("SIGKILL");
    await first.ended;
    await expect.poll(() => runningFrom(home)).toEqual([]); // it would work on alone, and the user's plan pay for it

    const second = await startStudio(user, env);
    const left = await second.page.evaluate((id) => plumora.threads.history(id, "main"), id);
    expect(words(left)).toEqual([
      "Any wolf?",
      "output-available, Make it blue, output-available, No wolf., Blue, then.",
      "And a bear?",
      "output-available, Or a fox, Stopped before it finished.",
    ]);
    await second.quit();
  },
);
