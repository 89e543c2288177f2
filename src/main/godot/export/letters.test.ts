import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { emptyDesign } from "../../../shared/design/load.ts";
import { filesUnder } from "../project/files.ts";
import { keptCopies } from "../project/written.ts";
import { lettersOf, syncLetters } from "./letters.ts";

test.each([
  ["“Fire” – Ångström’s… Огонь, Φως™ and Lửa", []],
  ["♥♥♥ → ★", ["signs"]],
  ["火の道", ["japanese"]],
  ["불의 길", ["korean"]],
  ["这是火的路", ["simplified-chinese"]],
  ["這是火的路", ["traditional-chinese"]],
  ["火山", ["simplified-chinese"]],
  ["火の道\n這是火的路", ["japanese", "traditional-chinese"]],
  ["طريق النار, דרך האש, เส้นทาง, आग", ["arabic", "devanagari", "hebrew", "thai"]],
])("%j needs %j", (text, letters) => expect(lettersOf(text)).toEqual(letters));

test("a game has the letters that its title, its code and its dialogue are in, and no others", async () => {
  const dir = await mkdtemp(join(tmpdir(), "letters-"));
  const fonts = async () => (await filesUnder(join(dir, "assets"))).filter((file) => file.endsWith(".woff2"));
  await mkdir(join(dir, "game", "dialogue"), { recursive: true });
  await writeFile(join(dir, "game", "hud.gd"), 'label.text = "\\u2665"');
  await writeFile(join(dir, "game", "dialogue", "mira.json"), '{ "start": [{ "who": "mira", "say": "りんご" }] }');
  await syncLetters(dir, "resources/game", { ...emptyDesign(), title: "불" });
  expect(await fonts()).toEqual(["japanese", "korean", "signs"].map((name) => `fonts/letters/${name}.woff2`));

  await writeFile(join(dir, "game", "dialogue", "mira.json"), "{}");
  await syncLetters(dir, "resources/game", { ...emptyDesign(), title: "Fire" });
  expect(await fonts()).toEqual(["fonts/letters/signs.woff2"]);
  expect(await keptCopies(dir)).toEqual([]); // none of them was the user's
  await rm(dir, { recursive: true });
});
