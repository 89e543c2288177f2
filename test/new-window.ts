import { afterAll, vi } from "vitest";

// What a window remembers stands in its modules: the next test file has a window of its own.
afterAll(() => vi.resetModules());
