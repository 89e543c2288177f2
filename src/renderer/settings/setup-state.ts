import { createStore } from "zustand/vanilla";
import type { SetupReport } from "../../shared/setup.ts";

/** What the studio needs on this computer, as it was looked at last; null before that. */
export const setupReport = createStore<SetupReport | null>(() => null);

let asked = 0;

/** Looks at it anew; with `recheck` also at what was found to work before. Of two answers, the one asked for last counts. */
export async function checkSetup(recheck?: boolean): Promise<SetupReport> {
  const number = ++asked;
  const report = await plumora.setup.report(recheck);
  if (number === asked) setupReport.setState(report, true);
  return report;
}
