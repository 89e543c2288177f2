import { createStore } from "zustand/vanilla";
import type { SetupReport } from "../../shared/setup.ts";

/** What the studio needs on this computer, as it was looked at last; null before that. */
export const setupReport = createStore<SetupReport | null>(() => null);

/** Looks at it anew; with `recheck` also at what was found to work before. */
export async function checkSetup(recheck?: boolean): Promise<SetupReport> {
  const report = await plumora.setup.report(recheck);
  setupReport.setState(report, true);
  return report;
}
