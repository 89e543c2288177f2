import { mkdir, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { dataPath } from "../../src/main/games/game-folder.ts";
import type { ChatMessage } from "../../src/shared/chats.ts";
import { installAgents } from "../agent/install.ts";
import { newUser, startStudio } from "../studio.ts";
import { addGame, generatedGame } from "./generated-game.ts";
import { busy, type Report } from "./measure.ts";

const REPLIES = 300;
const STEPS = 2000;
const WORDS = 400;

/** A conversation of months, and a reply of hours: how much of the page's time each key and each streamed word takes. */
export async function bench(report: Report): Promise<void> {
  await using user = await newUser();
  await addGame(user, "long", generatedGame(100));
  const threads = join(dataPath(join(user.projects, "long")), "threads");
  await mkdir(threads);
  await writeFile(join(threads, "main.json"), JSON.stringify(conversation()));
  const agents = await installAgents(join(user.userData, "agents"), resolve("test/agent"));
  const studio = await startStudio(user, { ...agents.env, HOME: user.userData });
  const { page } = studio;
  await page.setViewport({ width: 1480, height: 920 });
  await page.evaluate(async () => void (await plumora.ai.setEngine("claude")));

  await page.waitForSelector("[data-game=long]");
  const since = performance.now();
  await page.click("[data-game=long]", { count: 2 });
  await page.waitForFunction(`document.querySelector("[role=log]")?.textContent.includes("number ${REPLIES - 1}.")`);
  report(`talking.open.${REPLIES}`, performance.now() - since, "ms");
  report("talking.key.idle", await keyTime(page), "ms");

  const steps = Array.from({ length: STEPS }, (_, n) =>
    n % 10 === 9
      ? { say: `That was part ${n}. `, goesOn: true as const }
      : { call: "find", input: { query: `wolf ${n}` }, gives: "Nothing called that. ".repeat(10) },
  );
  await agents.plan(
    ...steps,
    { say: "Ready.", goesOn: true },
    { wait: 8000, say: "word ".repeat(WORDS), pace: 20, goesOn: true },
    { say: "The end." },
  );
  await page.type("[aria-label^=Message]", "Look for every wolf");
  await page.keyboard.press("Enter");
  await page.waitForFunction(`document.querySelector("[role=log]").textContent.includes("Ready.")`, {
    timeout: 120_000,
  });
  report("talking.key.running", await keyTime(page), "ms");
  const text = () => page.$eval("[role=log]", (log) => log.textContent?.split("word ").length ?? 0);
  while ((await text()) < 10) await wait(100);
  const before = await text();
  const time = await busy(page, () => wait(3000));
  report("talking.word", time / ((await text()) - before), "ms");
  await studio.quit();
}

function conversation(): ChatMessage[] {
  return Array.from({ length: REPLIES }, (_, n): ChatMessage[] => [
    { id: `u${n}`, role: "user", parts: [{ type: "text", text: `Make the wolf of room ${n} braver, please.` }] },
    {
      id: `a${n}`,
      role: "assistant",
      parts: [
        ...Array.from({ length: 6 }, (_, step) => ({
          type: "tool-find",
          toolCallId: `c${n}_${step}`,
          state: "output-available",
          input: { query: `wolf ${step}` },
          output: { ok: true, text: "A wolf. ".repeat(40) },
        })),
        { type: "text", text: `It **guards** the door now:\n\n- it waits\n- it *howls*\n\nThis was number ${n}.` },
      ],
    },
  ]).flat();
}

async function keyTime(page: Page): Promise<number> {
  await page.click("[aria-label^=Message]");
  const text = "The keeper of the last light ";
  const type = () => page.keyboard.type(text, { delay: 20 }); // time for each key to be drawn, as with people
  await type(); // the first keys compile
  const time = (await busy(page, type)) / text.length;
  for (const _ of text + text) await page.keyboard.press("Backspace");
  return time;
}
