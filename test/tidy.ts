import { afterAll, vi } from "vitest";
import { registerOwnMoves } from "../src/shared/moves/library.ts";
import {
  DEFAULT_ART_LAB,
  setAnimatorModel,
  setArtLab,
  setPainterModel,
  showPricesInCredits,
} from "../src/shared/planning/prices.ts";

// For test files that follow one another in one process: the next finds all as a new process has it.
const environment = { ...process.env };

afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name];
  Object.assign(process.env, environment);
  for (const reset of [showPricesInCredits, setPainterModel, setAnimatorModel]) reset();
  setArtLab(DEFAULT_ART_LAB);
  registerOwnMoves([]);
});
