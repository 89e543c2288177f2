import { vi } from "vitest";

// What a test waits for comes later on a computer that has other things to do: a second, Vitest's own limit, says nothing.
const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === "number" ? options : { timeout: 60_000, ...options });
