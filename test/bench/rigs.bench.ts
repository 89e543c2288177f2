import { join } from "node:path";
import puppeteer from "puppeteer-core";
import type { createServer } from "vite";
import { findBrowser } from "../../src/main/desktop/browser.ts";
import { AS_ROOT } from "../../src/main/desktop/call-window.ts";
import { Rig, RigAnim } from "../../src/shared/design/records/rig.ts";
import { RigPart } from "../../src/shared/design/records/rig-part.ts";
import { sampleRig } from "../../src/shared/rig/pose.ts";
import { median, middle, type Report } from "./measure.ts";

const PARTS = 40;
const POSES = 1000;
const FRAMES = 40;

/** What moving bodies cost: posing a large rig, and a page full of mannequins. */
export async function bench(report: Report): Promise<void> {
  const rig = largeRig();
  const time = await median((round) => {
    for (let n = 0; n < POSES; n++) sampleRig(rig, "run", n / 60 + round, { vx: 100 });
  });
  report(`rig.poses.${PARTS}-parts`, (POSES / time) * 1000, "a second");
  report("mannequin.12.page", await mannequinTime(), "ms");
}

/** Every other part bends, and an animation keys all of them. */
function largeRig(): Rig {
  const parts = Array.from({ length: PARTS }, (_, i) =>
    RigPart.parse({
      name: `part_${i}`,
      ...(i > 0 && { parent: `part_${i >> 1}` }),
      at: { x: 3, y: -5 },
      pivot: { x: 0.5, y: 0.1 },
      height: 20,
      z: i % 7,
      ...(i % 2 && { bend: { at: 0.5, end: 0.9 } }),
    }),
  );
  const keys = Array.from({ length: 12 }, (_, k) => ({
    t: k / 12,
    poses: parts.map(({ name }, i) => ({ part: name, r: 20 * Math.sin(k + i), b: k, f: -k, y: i % 3 })),
  }));
  return { ...Rig.parse({}), parts, anims: [RigAnim.parse({ name: "run", keys })] };
}

/** The page's own time for a frame of twelve mannequins, each at another move. */
async function mannequinTime(): Promise<number> {
  const vite = "vite"; // found when this runs: it can't be built into a program
  const make: typeof createServer = (await import(/* @vite-ignore */ vite)).createServer;
  const cacheDir = join(import.meta.dirname, "vite");
  const settings = { host: "127.0.0.1", port: 0, hmr: false as const, watch: null };
  const server = await make({ cacheDir, logLevel: "error", server: settings });
  await server.listen();
  const browser = await puppeteer.launch({
    executablePath: findBrowser() ?? "",
    // As where there is a graphics card: it draws beside the page, which has only its own part to do.
    args: [
      ...AS_ROOT,
      "--use-gl=angle",
      "--use-angle=swiftshader",
      "--ignore-gpu-blocklist",
      "--enable-gpu-rasterization",
    ],
  });
  const page = await browser.newPage();
  await page.setViewport({ width: 1480, height: 920 });
  await page.goto(`${server.resolvedUrls?.local[0]}moves/testing/stage.html`);
  await page.waitForFunction("window.stage");
  const times = await page.evaluate(`(async () => {
    const moves = ["idle", "walk", "run", "roll", "slash", "jab", "cast", "hurt", "death", "jump", "push", "dance"];
    for (const [i, move] of moves.entries()) stage.attach({ move, pitch: 8 }, i % 2 ? 160 : 280, i % 2 ? 160 : 280);
    await stage.ready();
    const times = [];
    for (let n = 0; n < ${FRAMES}; n++) {
      const start = performance.now();
      stage.frames(1);
      times.push(performance.now() - start);
      await new Promise((wake) => setTimeout(wake, 250)); // until the pictures are drawn
    }
    return times.slice(5);
  })()`);
  await browser.close();
  await server.close();
  return middle(times as number[]);
}
