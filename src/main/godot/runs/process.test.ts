import { expect, test } from "vitest";
import { runGodot } from "./process.ts";

test("a run whose time is up was slow when the game still told of itself, and hung otherwise", async () => {
  const outcome = async (line: string) => {
    const script = `setInterval(() => console.log(${JSON.stringify(line)}), 20)`;
    const { timedOut, slow } = await runGodot(process.execPath, ["--eval", script], { timeoutMs: 1000 });
    return { timedOut, slow };
  };
  expect(await outcome('PLUMORA_ALIVE {"t":1}')).toEqual({ timedOut: true, slow: true });
  expect(await outcome("the game's own words")).toEqual({ timedOut: true, slow: false });
});
