// Kills studios again and again and looks for what was lost. One that edits a game: npm run torture -- --kills 200
// And three computers that keep one game in step through the account: npm run torture -- --sync 200
// And two computers that share a games folder through a cloud drive: npm run torture -- --drive 1000
// And one whose games are opened, closed, moved and deleted at once: npm run torture -- --folders 200
// And the studio itself while it has art made, to see that nothing is paid twice: npm run torture -- --art 50
// And one that makes, names and clears away pictures: npm run torture -- --pictures 1000
// Those that are named together go on beside one another.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { buildProgram, setup } from "./setup.mjs";

await setup();
const files = ["tortures", "editor", "computer", "drawer"].map((name) => `test/torture/${name}.ts`);
const programs = await buildProgram(files);
const { TORTURES } = await import(pathToFileURL(join(programs, "tortures.js")).href);

const options = Object.fromEntries(Object.keys(TORTURES).map((name) => [name, { type: "string" }]));
const { values } = parseArgs({ options });
const asked = Object.keys(values).length > 0 ? Object.entries(values) : [["kills", 20]];
const faults = await Promise.all(
  asked.map(async ([name, wanted]) => {
    const { run, faults } = TORTURES[name];
    if (!(Number(wanted) > 0)) throw new Error(`say how much: --${name} 20`);
    const outcome = await run(Number(wanted), programs);
    console.log(`${name}: ${Object.entries(outcome).flat().join(" ")}`);
    return faults.some((fault) => outcome[fault] > 0);
  }),
);
process.exit(faults.includes(true) ? 1 : 0);
