// The one command that tells whether the studio is sound: types, lint with the import rules, and every test,
// those that drive the built studio through its window among them. Arguments go to the tests: npm test -- games
import { runPackage, setup } from "./setup.mjs";

await setup();
const checks = [
  ["typescript", "bin/tsc", ["-p", "src/shared"]],
  ["typescript", "bin/tsc", ["-p", "src/renderer"]],
  ["typescript", "bin/tsc", ["-p", "src/renderer/tsconfig.tests.json"]],
  ["typescript", "bin/tsc", ["-p", "."]],
  ["typescript", "bin/tsc", ["-p", "test"]],
  ["@biomejs/biome", "bin/biome", ["ci", "--error-on-warnings", "."]],
  ["vitest", "vitest.mjs", ["run", ...process.argv.slice(2)]],
];
const failed = checks.filter(([name, bin, args]) => runPackage(name, bin, args) !== 0);
process.exit(failed.length > 0 ? 1 : 0);
