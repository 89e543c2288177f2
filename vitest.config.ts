import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { configDefaults, defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

mkdirSync("test/.artifacts", { recursive: true }); // where tests leave pictures to look at

/** The longest first, so that the run doesn't end with one core at work: those that have a studio or an engine beside them. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const isLong = ({ project }: TestSpecification) => project.name === "studio";
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

/** A module that a test file puts another in place of would stay so for the files after it. */
const replacing = readdirSync("src", { recursive: true, encoding: "utf8" })
  .map((path) => `src/${path.replaceAll("\\", "/")}`)
  .filter((path) => /^src\/(?!renderer\/).*\.test\.ts$/.test(path) && readFileSync(path, "utf8").includes("vi.mock("));

export default defineConfig({
  test: {
    // What drives a real browser or another process gets room, on a busy computer too; everything else is over in
    // milliseconds.
    testTimeout: 240_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
    setupFiles: ["test/patience.ts"],
    // A shared machine can stand still for longer than any limit here. What is really broken fails twice.
    retry: process.env.CI ? 1 : 0,
    sequence: { sequencer: LongestFirst },
    // What many tests need and none of them changes is made once a run, before them or when the first asks for it: that is
    // `globalSetup`, which tells them in the environment where it is.
    projects: [
      {
        // A process and its modules cost more than most files' tests, so these have them in common: each file leaves no
        // state behind that another would see.
        extends: true,
        test: {
          name: "rooms",
          include: ["src/{shared,main,worker}/**/*.test.ts"],
          exclude: [...configDefaults.exclude, ...replacing],
          isolate: false,
          setupFiles: ["test/tidy.ts"],
        },
      },
      { extends: true, test: { name: "rooms apart", include: replacing } },
      {
        // What a window remembers stands in its modules: each file has a window of its own.
        extends: true,
        test: { name: "window", include: ["src/renderer/**/*.test.{ts,tsx}"], globalSetup: "test/stage-pages.ts" },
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
