// Kills studios again and again and looks for what was lost. One that edits a game: npm run torture -- --kills 200
// And three computers that keep one game in step through the account: npm run torture -- --sync 200
// And two computers that share a games folder through a cloud drive: npm run torture -- --drive 1000
// And the studio itself while it has art made, to see that nothing is paid twice: npm run torture -- --art 50
// And one that makes, names and clears away pictures: npm run torture -- --pictures 1000
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, installPackages, prepare } from "./setup.mjs";

await installPackages();
const given = (name) => Number(process.argv[process.argv.indexOf(name) + 1]) || 0;
const program = (folder, name) => import(pathToFileURL(join(folder, name)).href);

if (process.argv.includes("--sync")) {
  const folder = await buildProgram(["test/torture/sync.ts", "test/torture/computer.ts"]);
  const { tortureSync } = await program(folder, "sync.js");
  const { kills, steps, lost, differing } = await tortureSync(given("--sync") || 60, join(folder, "computer.js"));
  console.log(`kills ${kills} steps ${steps} lost ${lost} differing ${differing}`);
  process.exit(lost + differing === 0 ? 0 : 1);
}

if (process.argv.includes("--drive")) {
  const { tortureDrive } = await program(await buildProgram(["test/torture/drive.ts"]), "drive.js");
  const { words, copies, lost } = await tortureDrive(given("--drive") || 300);
  console.log(`words ${words} in copies ${copies} lost ${lost}`);
  process.exit(lost === 0 ? 0 : 1);
}

if (process.argv.includes("--art")) {
  process.env.STUDIO_BUILD = await prepare();
  const { tortureArt } = await program(await buildProgram(["test/torture/art.ts"]), "art.js");
  const { kills, priced, paid, lost, late, surplus } = await tortureArt(given("--art") || 20);
  console.log(
    `kills ${kills} priced ${priced} paid ${paid} lost on their way ${lost} (one answered ${late} ms before the end) surplus ${surplus}`,
  );
  process.exit(surplus === 0 ? 0 : 1);
}

if (process.argv.includes("--pictures")) {
  const worker = join(await prepare(), "main", "pictures.js");
  const folder = await buildProgram(["test/torture/pictures.ts", "test/torture/drawer.ts"]);
  const { torturePictures } = await program(folder, "pictures.js");
  const { steps, kills, gone, left } = await torturePictures(
    given("--pictures") || 200,
    join(folder, "drawer.js"),
    worker,
  );
  console.log(`steps ${steps} kills ${kills} gone ${gone} left ${left}`);
  process.exit(gone + left === 0 ? 0 : 1);
}

const wanted = given("--kills") || 20;
const folder = await buildProgram(["test/torture/torture.ts", "test/torture/editor.ts"]);
const { torture } = await program(folder, "torture.js");
const { kills, lost, unreadable } = await torture(wanted, join(folder, "editor.js"));
console.log(`kills ${kills} lost ${lost} unreadable ${unreadable}`);
process.exit(kills === wanted && lost + unreadable === 0 ? 0 : 1);
