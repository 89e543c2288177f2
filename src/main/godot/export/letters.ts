import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Design } from "../../../shared/design/design.ts";
import { exists } from "../../games/files.ts";
import { filesUnder, isGameCode, isLeftOut, isOwned, TEXT_EXTENSIONS } from "../project/files.ts";
import { writeOwn } from "../project/written.ts";
import { removeLeft } from "./remembered.ts";

/** What the fonts for menus lack, and how a text tells that it needs it. */
const LETTERS = {
  arabic: /\p{Script=Arabic}/u,
  devanagari: /\p{Script=Devanagari}/u,
  hebrew: /\p{Script=Hebrew}/u,
  thai: /\p{Script=Thai}/u,
  korean: /\p{Script=Hangul}/u,
  japanese: /[\p{Script=Hiragana}\p{Script=Katakana}]/u,
  // Characters that no text of the other language has, and no Japanese one either.
  "traditional-chinese": /[們這說對嗎麼裡點從與聽讓實處變數戰戲繼續擇氣樂]/,
  "simplified-chinese": /[们这说对吗时从听让实处变戏继续择乐开关门见车东长问话过还进远样头买书钱飞]/,
  signs: /[\u2010-\u2012\u2015-\u2017\u2025\u2030-\u2031\u203b-\u209f\u2150-\u2bff\u3000-\u303f\uff00-\uffef]/,
};
export type Letters = keyof typeof LETTERS;

const CHINESE = /\p{Script=Han}/u;
const WITH_CHINESE: readonly Letters[] = ["japanese", "traditional-chinese", "simplified-chinese"];

const FOLDER = "assets/fonts/letters";
const LICENCE = "LICENSE.txt";
const MOST_READ = 1_000_000;

/** The fonts that stand behind the one for menus, by their paths in the game: what that one lacks is looked for in these. */
export function letterFonts(needed: readonly Letters[]): string[] {
  const own = needed.map((name) => `res://${FOLDER}/${name}.woff2`);
  return ["res://assets/fonts/inter/inter-500.woff2", ...own];
}

export function lettersOf(text: string): Letters[] {
  const needed = (Object.keys(LETTERS) as Letters[]).filter((name) => LETTERS[name].test(text));
  const lacksChinese = CHINESE.test(text) && !needed.some((name) => WITH_CHINESE.includes(name));
  return lacksChinese ? [...needed, "simplified-chinese"] : needed;
}

/** Gives a game the fonts that its texts need, and takes away the others: a language's is up to a megabyte for every player. */
export async function syncLetters(game: string, runtimeDir: string, design: Design): Promise<Letters[]> {
  const needed = lettersOf(await textsOf(game, design));
  if (needed.length === 0 && !(await exists(join(game, FOLDER)))) return needed; // as in most games
  const fonts = needed.map((name) => `${name}.woff2`);
  const files = fonts.length > 0 ? [...fonts, LICENCE] : [];
  await writeOwn(game, async (own) => {
    for (const file of files) {
      await own.write(`${FOLDER}/${file}`, await readFile(join(runtimeDir, "..", "letters", file)));
    }
  });
  const shipped = [...Object.keys(LETTERS).map((name) => `${name}.woff2`), LICENCE];
  const left = shipped.filter((file) => !files.includes(file));
  await removeLeft(
    game,
    FOLDER,
    left.map((file) => `${FOLDER}/${file}`),
  );
  return needed;
}

/** All that a game may show in words: its title, names in its design, scripts, dialogue and data. */
async function textsOf(game: string, { title, board, characters }: Design): Promise<string> {
  const files = await filesUnder(game, (folder) => isLeftOut(folder) || isOwned(`${folder}/`));
  const texts = [title, ...[...board, ...characters].map(({ name }) => name)];
  const written = files.filter((path) => isGameCode(path) && TEXT_EXTENSIONS.test(path));
  const read = written.map(async (path) => {
    const file = join(game, path);
    const size = (await stat(file).catch(() => null))?.size ?? 0; // it may vanish meanwhile
    return size <= MOST_READ ? await readFile(file, "utf8").catch(() => "") : "";
  });
  const all = [...texts, ...(await Promise.all(read))].join("\n");
  return all.replace(/\\u([\da-f]{4})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16))); // "\u2665" for "♥"
}
