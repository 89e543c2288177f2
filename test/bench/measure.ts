import type { Page } from "puppeteer-core";

export type Report = (measure: string, value: number, unit: string) => void;

/** The median time of a job in milliseconds, over enough rounds to trust it and no more than it is worth. */
export async function median(job: (round: number) => unknown, enoughMs = 1500): Promise<number> {
  await job(0); // the first run compiles
  const times: number[] = [];
  const end = performance.now() + enoughMs;
  for (let round = 1; times.length < 5 || (performance.now() < end && times.length < 200); round++) {
    const start = performance.now();
    await job(round);
    times.push(performance.now() - start);
  }
  return middle(times);
}

export function middle(times: number[]): number {
  return times.sort((a, b) => a - b)[times.length >> 1] as number;
}

/** How long the page's own thread works while a job runs. */
export async function busy(page: Page, job: () => Promise<unknown>): Promise<number> {
  const before = await page.metrics();
  await job();
  const after = await page.metrics();
  return ((after.TaskDuration ?? 0) - (before.TaskDuration ?? 0)) * 1000;
}
