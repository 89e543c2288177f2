import sharp from "sharp";
import { decodePng } from "../../src/main/imaging/files.ts";
import { lookTarget } from "../../src/main/imaging/light/look.ts";
import { ScreenFacts } from "../../src/main/playtest/record.ts";
import { measureShot } from "../../src/main/playtest/screenshots.ts";
import { finishMusic } from "../../src/main/sound/finish.ts";
import { listen, readHeard } from "../../src/main/sound/listen.ts";
import { integratedLoudness } from "../../src/main/sound/loudness.ts";
import { noise, sound } from "../../src/main/sound/testing/sounds.ts";
import { encodePcmWav } from "../../src/main/sound/wav.ts";
import { blank } from "../../src/shared/pictures/raster.ts";
import { median, type Report } from "./measure.ts";

const MINUTES = 3;

/** A painted landscape: soft colours, hills, and the grain of a brush. */
const PAINTED = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720">
  <defs>
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="#6fa8d8"/><stop offset="1" stop-color="#f3dcb4"/></linearGradient>
    <filter id="grain"><feTurbulence baseFrequency="0.06" numOctaves="3"/><feComposite in2="SourceGraphic" operator="in"/></filter>
  </defs>
  <path fill="url(#sky)" d="M0 0h1280v720H0z"/>
  <path fill="#7d9a8c" d="M0 420Q300 260 640 400T1280 360V720H0z"/>
  <path fill="#4f7a4c" d="M0 560Q400 480 800 560T1280 540V720H0z"/>
  <path opacity="0.25" filter="url(#grain)" d="M0 0h1280v720H0z"/>
</svg>`;

/** What a play-test's files take to be looked at and listened to, and a track to be made a loop. */
export async function bench(report: Report): Promise<void> {
  const drum = noise(0.5);
  const track = (t: number) => drum() * Math.exp(-20 * ((t * 2) % 1)) + 0.2 * Math.sin(2 * Math.PI * 220 * t);
  const pcm = sound(MINUTES * 60, track, track);
  const file = encodePcmWav(pcm);
  const speed = async (job: () => unknown) => (MINUTES * 60_000) / (await median(job));
  report("sound.loudness", await speed(() => integratedLoudness(pcm)), "times real time");
  report("sound.listen", await speed(() => listen(readHeard(file) ?? pcm)), "times real time");
  report("sound.loop", await median(() => finishMusic(pcm)), "ms");

  const [width, height, size] = [1280, 720, 80];
  const shot = await decodePng(await sharp(Buffer.from(PAINTED)).png().toBuffer());
  const [ids, texture] = [blank(width, height), blank(size, size)];
  texture.data.fill(255);
  const pieces = Array.from({ length: 40 }, (_, n) => {
    const rect = [(n % 8) * 2 * size, Math.floor(n / 8) * 1.6 * size, size, size];
    return {
      name: `thing_${n}`,
      role: n === 0 ? "player" : "object",
      tex: "res://a.png",
      rect,
      order: n,
      probe: n + 1,
    };
  });
  for (let pixel = 0; pixel < width * height; pixel++) {
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    const inside = pieces.findIndex(
      ({ rect: [left = 0, top = 0] }) => x >= left && x < left + size && y >= top && y < top + size,
    );
    ids.data.set([inside + 1, 0, 0, 255], pixel * 4);
  }
  const screen = ScreenFacts.parse({ shot: "end", t: 1, window: [width, height], pieces });
  report("screenshot.look", await median(() => lookTarget(shot)), "ms");
  report("screenshot.measure", await median(() => measureShot(shot, screen, () => texture, ids)), "ms");
}
