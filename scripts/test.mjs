// The one command that tells whether the studio is sound: types, lint with the import rules, and every test,
// those that drive the built studio through its window among them. Arguments go to the tests: npm test -- games
import { spawn } from "node:child_process";
import { join } from "node:path";
import { installPackages, root, setup } from "./setup.mjs";

// Vitest takes it for the start of an encoded letter.
if (root.includes("%")) {
  console.error(`The tests can't run in "${root}": the folder's path has a "%" in it.`);
  process.exit(1);
}
await installPackages();
const checks = [
  ["typescript", "bin/tsc", "-p", "src/shared"],
  ["typescript", "bin/tsc", "-p", "src/renderer"],
  ["typescript", "bin/tsc", "-p", "src/renderer/tsconfig.tests.json"],
  ["typescript", "bin/tsc", "-p", "."],
  ["typescript", "bin/tsc", "-p", "test"],
  ["@biomejs/biome", "bin/biome", "ci", "--error-on-warnings", "."],
].map((command) => runPackage(command, "pipe")); // beside one another, the build and the first tests
await setup();
// Certificates that every Node process would read first, for 50 ms and more. Tests ask this computer alone.
delete process.env.NODE_EXTRA_CA_CERTS;
const [tests, ...checked] = await Promise.all([
  runPackage(["vitest", "vitest.mjs", "run", ...process.argv.slice(2)], "inherit"),
  ...checks,
]);
for (const { said } of checked) process.stdout.write(said); // once more: the tests' own words stand above it by now
process.exit([tests, ...checked].some(({ code }) => code !== 0) ? 1 : 0);

/** A package's own command, without npm's half second in front. One that isn't shown at work says at its end what is wrong. */
async function runPackage([name, bin, ...args], output) {
  const child = spawn(process.execPath, [join(root, "node_modules", name, bin), ...args], {
    cwd: root,
    stdio: ["inherit", output, output],
  });
  let said = "";
  for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", (text) => (said += text));
  const code = await new Promise((ended) => child.on("close", ended));
  if (code === 0) return { code, said: "" };
  process.stdout.write(said);
  return { code, said };
}
