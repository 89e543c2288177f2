import { openGame, step } from "./game.ts";

/** Edits a game as fast as it can and tells each edit that was answered, until it is killed. */
const [root = "", from = "0"] = process.argv.slice(2);
const session = await openGame(root);
for (let n = Number(from); ; n++) {
  const result = await session.edit(step(n));
  if (!result.ok || session.notSaved) throw new Error(`edit ${n}: ${result.ok ? session.notSaved : result.error}`);
  process.stdout.write(`${n}\n`);
}
