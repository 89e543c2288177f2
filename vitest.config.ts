import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    // What drives a real browser or another process gets room; everything else is over in milliseconds.
    testTimeout: 30_000,
    hookTimeout: 60_000,
    // A shared machine can stand still for longer than any limit here. What is really broken fails twice.
    retry: process.env.CI ? 1 : 0,
    projects: [
      { extends: true, test: { name: "rooms", include: ["src/**/*.test.{ts,tsx}"] } },
      // Only these start the built studio, so only they wait for its build.
      { extends: true, test: { name: "studio", include: ["test/**/*.test.ts"], globalSetup: "scripts/setup.mjs" } },
    ],
  },
});
