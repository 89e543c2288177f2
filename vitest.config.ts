import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    globalSetup: "scripts/setup.mjs",
    include: ["src/**/*.test.{ts,tsx}", "test/**/*.test.ts"],
    // What drives a real browser or another process gets room; everything else is over in milliseconds.
    testTimeout: 30_000,
    hookTimeout: 60_000,
    // A shared machine can stand still for longer than any limit here. What is really broken fails twice.
    retry: process.env.CI ? 1 : 0,
  },
});
