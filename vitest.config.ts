import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import type { Plugin } from "vite";
import { configDefaults, defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

mkdirSync("test/.artifacts", { recursive: true }); // where tests leave pictures to look at

/**
 * The longest first, so that the run doesn't end with one core at work: those that have a studio or an engine beside them,
 * then the window's in a browser. Each project's stand together, or they would have no process in common.
 */
const ORDER = ["studio", "window", "rooms apart", "rooms"];

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ project }: TestSpecification) => ORDER.indexOf(project.name);
    return (await super.sort(files)).sort((a, b) => place(a) - place(b));
  }
}

/**
 * Vitest looks an imported name up in its module at every use. Picture work does so for each pixel, and takes a tenth longer.
 * Here each file looks once, when it is loaded.
 */
const lookedUpOnce: Plugin = {
  name: "looked-up-once",
  enforce: "post",
  transform: {
    filter: { id: { exclude: [/node_modules/, /\.test\.tsx?$/] } },
    handler: (code) => ({
      code: code.replace(
        /^import \{ (.+) \} from "(\..+)";$/gm,
        (_, names: string, path, at) =>
          `import * as _${at} from "${path}"; const { ${names.replaceAll(" as ", ": ")} } = _${at};`,
      ),
      map: null, // every line stays where it was
    }),
  },
};

/** A module that a test file puts another in place of would stay so for the files after it. */
const replacing = readdirSync("src", { recursive: true, encoding: "utf8" })
  .map((path) => `src/${path.replaceAll("\\", "/")}`)
  .filter((path) => /^src\/(?!renderer\/).*\.test\.ts$/.test(path) && readFileSync(path, "utf8").includes("vi.mock("));

export default defineConfig({
  plugins: [lookedUpOnce],
  test: {
    // What drives a real browser or another process gets room, on a busy computer too; everything else is over in
    // milliseconds.
    testTimeout: 240_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    // A process and its modules cost more than most files' tests, so these have them in common: each file leaves no state
    // behind that another would see.
    isolate: false,
    setupFiles: ["test/patience.ts", "test/tidy.ts"],
    // A shared machine can stand still for longer than any limit here. What is really broken fails twice.
    retry: process.env.CI ? 1 : 0,
    sequence: { sequencer: LongestFirst },
    // What many tests need and none of them changes is made once a run, before them or when the first asks for it: that is
    // `globalSetup`, which tells them in the environment where it is.
    projects: [
      {
        extends: true,
        test: {
          name: "rooms",
          include: ["src/{shared,main,worker}/**/*.test.ts"],
          exclude: [...configDefaults.exclude, ...replacing],
        },
      },
      { extends: true, test: { name: "rooms apart", include: replacing, isolate: true } },
      {
        extends: true,
        test: {
          name: "window",
          include: ["src/renderer/**/*.test.{ts,tsx}"],
          globalSetup: "test/stage-pages.ts",
          setupFiles: ["test/new-window.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "studio",
          include: ["test/**/*.test.ts"],
          globalSetup: ["scripts/setup.mjs", "test/engine/install.ts", "test/engine/host.ts"],
        },
      },
    ],
  },
});
