import { mkdirSync } from "node:fs";
import { defineConfig } from "vitest/config";

mkdirSync("test/.artifacts", { recursive: true }); // where tests leave pictures to look at

export default defineConfig({
  test: {
    // What drives a real browser or another process gets room, on a busy computer too; everything else is over in
    // milliseconds.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
    setupFiles: "test/patience.ts",
    // A shared machine can stand still for longer than any limit here. What is really broken fails twice.
    retry: process.env.CI ? 1 : 0,
    projects: [
      { extends: true, test: { name: "rooms", include: ["src/**/*.test.{ts,tsx}"] } },
      {
        extends: true,
        test: {
          name: "studio",
          include: ["test/**/*.test.ts"],
          globalSetup: "scripts/setup.mjs", // only these start the built studio, so only they wait for its build
          // Each has a studio, a browser or a game engine beside it, which work as much as it does.
          maxWorkers: "50%",
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
