import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Design } from "../../../shared/design/design.ts";
import {
  filesUnder,
  isGameCode,
  isLeftOut,
  isOwned,
  removeFile,
  TEXT_EXTENSIONS,
  writeIfChanged,
} from "../project/files.ts";

/** What the fonts for menus lack, and how a text tells that it needs it. */
const LETTERS = {
  signs: /[\u2190-\u21ff\u2300-\u23ff\u25a0-\u27bf\u2b00-\u2bff]/,
  arabic: /\p{Script=Arabic}/u,
  devanagari: /\p{Script=Devanagari}/u,
  hebrew: /\p{Script=Hebrew}/u,
  thai: /\p{Script=Thai}/u,
  korean: /\p{Script=Hangul}/u,
  japanese: /[\p{Script=Hiragana}\p{Script=Katakana}]/u,
  // Characters that no text of the other language has, and no Japanese one either.
  "traditional-chinese": /[們這說對嗎麼裡點從與聽讓實處變數戰戲繼續擇氣樂]/,
  "simplified-chinese": /[们这说对吗时从听让实处变戏继续择乐开关门见车东长问话过还进远样头买书钱飞]/,
};
export type Letters = keyof typeof LETTERS;

const CHINESE = /\p{Script=Han}/u;
const WITH_CHINESE: readonly Letters[] = ["japanese", "traditional-chinese", "simplified-chinese"];

const FOLDER = "assets/fonts/letters";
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
  const shipped = join(runtimeDir, "..", "letters");
  const file = (name: string) => `${FOLDER}/${name}`;
  for (const name of Object.keys(LETTERS) as Letters[]) {
    const font = `${name}.woff2`;
    if (needed.includes(name)) await writeIfChanged(game, file(font), await readFile(join(shipped, font)));
    else for (const left of [font, `${font}.import`]) await removeFile(game, file(left));
  }
  const licence = "LICENSE.txt";
  if (needed.length > 0) await writeIfChanged(game, file(licence), await readFile(join(shipped, licence)));
  else await removeFile(game, file(licence));
  return needed;
}

/** All that a game may show in words: its title, names in its design, scripts, dialogue and data. */
async function textsOf(game: string, { title, board, characters }: Design): Promise<string> {
  const files = await filesUnder(game, (folder) => isLeftOut(folder) || isOwned(`${folder}/`));
  const texts = [title, ...[...board, ...characters].map(({ name }) => name)];
  for (const path of files.filter((path) => isGameCode(path) && TEXT_EXTENSIONS.test(path))) {
    const text = await readFile(join(game, path), "utf8").catch(() => ""); // it may vanish meanwhile
    if (text.length <= MOST_READ) texts.push(text);
  }
  return texts.join("\n");
}
