import { newUser, startStudio } from "../studio.ts";
import { addGame, generatedGame } from "./generated-game.ts";
import { busy, type Report } from "./measure.ts";

const WORDS = "the keeper walks along a dark shore and lights every lamp while waves rise behind her".split(" ");
const PARTS = 40;
const PARAGRAPHS = 37;
const TYPED = "and the lamp is lit again ";

let next = 0;
const sentence = (words: number) => Array.from({ length: words }, () => WORDS[next++ % WORDS.length]).join(" ");

/** A part of 1,500 words as they are written: paragraphs with some emphasis, headings and lists. */
function part(index: number) {
  const blocks = Array.from({ length: PARAGRAPHS }, (_, at) => {
    if (at % 9 === 0) return `## ${sentence(4)}\n\n${sentence(41)}.`;
    if (at % 7 === 0) return Array.from({ length: 5 }, () => `- ${sentence(8)}`).join("\n");
    return `${sentence(30)}, **${sentence(2)}** ${sentence(8)}.`;
  });
  return { id: `s_${index}`, title: `Part ${index}`, body: blocks.join("\n\n") };
}

/** A game document of 60,000 words, as whoever writes it feels it. */
export async function bench(report: Report): Promise<void> {
  await using user = await newUser();
  const concept = Array.from({ length: PARTS }, (_, index) => part(index));
  await addGame(user, "long", { ...generatedGame(20), concept });
  const { page, quit } = await startStudio(user);
  const game = "[data-games=tiles] [data-game=long]";
  await page.waitForSelector(game);
  await new Promise((rest) => setTimeout(rest, 1000)); // home fetches the studio's code when it is at rest
  const opened = page.evaluate(openTime);
  await page.click(game, { count: 2 });
  report("document.60000-words.open", await opened, "ms");

  await page.click("[contenteditable] section:nth-child(2) p");
  const type = () => page.keyboard.type(TYPED, { delay: 30 }); // time for each key to be drawn, as with people
  await type(); // the first keys compile
  report("document.60000-words.key.page-busy", (await busy(page, type)) / TYPED.length, "ms");
  const pause = () => new Promise<void>((over) => setTimeout(over, 1500));
  report("document.60000-words.save.page-busy", await busy(page, pause), "ms");
  await quit();
}

/** Runs in the page: from the double click on the game to its document on the screen. */
const openTime = `(async () => {
  await new Promise((clicked) => addEventListener("dblclick", clicked, { once: true, capture: true }));
  const since = performance.now();
  const frame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  while (!document.querySelector("[contenteditable] h1")) await frame();
  await frame();
  return performance.now() - since;
})()` as unknown as () => Promise<number>;
