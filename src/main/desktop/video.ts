import type { Page } from "puppeteer-core";
import { findBrowser } from "./browser.ts";
import { launchBrowser } from "./launch.ts";

const DECODE_LIMIT_MS = 120_000;

/** The code of the error where the browser ended over a clip: that can be the clip's fault, or the computer's. */
export const PLAYER_ENDED = "EPLAYER";

/** Browsers hand out decoders only to pages with a safe address. This one exists nowhere: all it has is answered here. */
const PAGE_ADDRESS = "https://clip.invalid/";
const LIBRARY_ADDRESS = `${PAGE_ADDRESS}library.js`;

/** A decoder that gives nothing for so long has got stuck. */
const STUCK_MS = 15_000;

/** So close to a frame's beginning, it depends on the player whether that frame or the one before it is shown. */
const BORDER_SECONDS = 1e-5;

/**
 * To seek, the browser decodes everything since the last key frame, and generated clips have few. So several players
 * work side by side.
 */
const PLAYERS = 4;

/** A picture that has been sought is there by then, if it is another one at all. */
const PICTURE_MS = 250;

/** Runs in a page of its own. Frames leave it one by one, since a long clip's together are too large for one message. */
const PAGE_SCRIPT = `
  // The events of a video can come a moment before its new picture, and what is drawn then is the old one.
  function nextPicture(video) {
    const picture = new Promise((shown) => video.requestVideoFrameCallback(shown));
    return () => Promise.race([picture, new Promise((pass) => setTimeout(pass, ${PICTURE_MS}))]);
  }

  async function newPlayer() {
    const video = document.createElement("video");
    const isShown = nextPicture(video);
    await new Promise((loaded, failed) => {
      video.muted = true;
      video.preload = "auto";
      video.onloadeddata = loaded;
      video.onerror = failed;
      video.src = URL.createObjectURL(clip);
    });
    await isShown();
    const canvas = document.createElement("canvas");
    canvas.width = video.videoWidth;
    canvas.height = video.videoHeight;
    return { video, canvas };
  }

  async function load(address) {
    window.clip = await (await fetch(address)).blob();
    window.players = [await newPlayer()];
    return players[0].video.duration;
  }

  async function addPlayers() {
    players.push(...(await Promise.all(Array.from({ length: ${PLAYERS - 1} }, newPlayer))));
  }

  async function startDecoding(times) {
    const { BlobSource, Input, MP4, QTFF, VideoSampleSink } = await import("${LIBRARY_ADDRESS}");
    const track = await new Input({ source: new BlobSource(clip), formats: [MP4, QTFF] }).getPrimaryVideoTrack();
    const config = await track.getDecoderConfig();
    // Where a clip doesn't say how its colours are meant, players go by its height, but decoders don't.
    if (!config.colorSpace?.matrix && config.codedHeight < 720) {
      const colorSpace = { ...config.colorSpace, primaries: "smpte170m", transfer: "smpte170m", matrix: "smpte170m" };
      track.getDecoderConfig = async () => ({ ...config, colorSpace });
    }
    window.samples = new VideoSampleSink(track).samplesAtTimestamps(times.map((time) => time + ${BORDER_SECONDS}));
  }

  // Null where only a player knows what is shown: before the clip's first frame, and where one frame follows another.
  async function nextFrame(seconds) {
    const stuck = new Promise((_, failed) => setTimeout(failed, ${STUCK_MS}, new Error("the decoder got stuck")));
    const { value: sample } = await Promise.race([samples.next(), stuck]);
    if (!sample) return null;
    const isClear = sample.timestamp < seconds - ${BORDER_SECONDS};
    const { canvas } = players[0];
    if (isClear) sample.draw(canvas.getContext("2d"), 0, 0, canvas.width, canvas.height);
    sample.close();
    return isClear ? canvas.toDataURL("image/png").split(",")[1] : null;
  }

  async function frameAt(player, seconds) {
    const { video, canvas } = players[player];
    const isShown = nextPicture(video);
    await new Promise((sought) => {
      video.onseeked = sought;
      video.currentTime = seconds;
    });
    await isShown();
    canvas.getContext("2d").drawImage(video, 0, 0);
    return canvas.toDataURL("image/png").split(",")[1];
  }
`;

/** Whether the browser plays the clips that are made: one that comes without licences may not. */
async function playsClips(browserPath: string): Promise<boolean> {
  const browser = await launchBrowser(browserPath, ["about:blank"], true);
  try {
    const [page] = await browser.pages();
    const canPlay = `document.createElement("video").canPlayType('video/mp4; codecs="avc1.64001f"')`;
    return (await page?.evaluate(canPlay)) !== "";
  } finally {
    await browser.close();
  }
}

async function openPage(page: Page): Promise<void> {
  const { default: library } = await import("../../../node_modules/mediabunny/dist/bundles/mediabunny.min.mjs?raw");
  const answers = new Map([
    [PAGE_ADDRESS, { contentType: "text/html", body: "<!doctype html>" }],
    [LIBRARY_ADDRESS, { contentType: "text/javascript", body: library }],
  ]);
  await page.setRequestInterception(true);
  page.on("request", (request) => {
    const answer = answers.get(request.url());
    // It fails when the browser has ended, which whoever waits for the page hears, too.
    (answer ? request.respond(answer) : request.continue()).catch(() => {});
  });
  await page.goto(PAGE_ADDRESS).catch(() => page.goto("about:blank")); // a company's rules can forbid addresses
  await page.evaluate(PAGE_SCRIPT);
}

/** The frames that can be had by decoding each one once. */
async function decodeThrough(page: Page, times: readonly number[]): Promise<(Uint8Array | undefined)[]> {
  const frames: (Uint8Array | undefined)[] = [];
  try {
    await page.evaluate(`startDecoding(${JSON.stringify(times)})`);
    for (const seconds of times) {
      const png = (await page.evaluate(`nextFrame(${seconds})`)) as string | null;
      frames.push(png === null ? undefined : Buffer.from(png, "base64"));
    }
  } catch (error) {
    console.warn(
      `a clip's frames are sought one by one, which takes longer: ${(error as Error).message.split("\n")[0]}`,
    );
  }
  return frames;
}

/** Clips as the window's browser plays them. */
export function clipsIn(browserPath = findBrowser() ?? "") {
  let plays: Promise<boolean> | undefined;
  return {
    canDecode() {
      plays ??= playsClips(browserPath);
      plays.catch(() => {
        plays = undefined; // it couldn't start: asked anew
      });
      return plays;
    },
    decode: (mp4: Uint8Array, framesPerSecond: number) => decodeVideo(browserPath, mp4, framesPerSecond),
  };
}

/**
 * An MP4 clip's frames as PNG files, each from the middle of its time slot. The clip came from outside, so a browser of
 * its own decodes it: one that breaks on it doesn't take the studio's window along.
 */
export async function decodeVideo(
  browserPath: string,
  mp4: Uint8Array,
  framesPerSecond: number,
  limitMs = DECODE_LIMIT_MS,
): Promise<Uint8Array[]> {
  const browser = await launchBrowser(browserPath, ["about:blank"], true).catch((cause) => {
    // With a code, as what the disk can't do has one: the clip has no part in it.
    throw Object.assign(new Error("the browser that plays clips couldn't start: try again", { cause }), {
      code: "EPLAY",
    });
  });
  const limit = setTimeout(() => browser.process()?.kill("SIGKILL"), limitMs);
  try {
    const [page] = await browser.pages();
    if (!page) throw new Error("the browser has no page");
    await openPage(page);
    const address = `data:video/mp4;base64,${Buffer.from(mp4).toString("base64")}`;
    const seconds = (await page.evaluate(`load("${address}")`)) as number;
    const count = Math.max(1, Math.floor(seconds * framesPerSecond));
    const times = Array.from({ length: count }, (_, i) => (i + 0.5) / framesPerSecond);
    const frames = await decodeThrough(page, times);
    const missing = [...times.keys()].filter((i) => !frames[i]);
    if (missing.length > 0) await page.evaluate("addPlayers()");
    const play = async (player: number) => {
      for (let next = missing.shift(); next !== undefined; next = missing.shift()) {
        const png = await page.evaluate(`frameAt(${player}, ${times[next]})`);
        frames[next] = Buffer.from(png as string, "base64");
      }
    };
    await Promise.all(Array.from({ length: PLAYERS }, (_, player) => play(player)));
    return frames as Uint8Array[];
  } catch (error) {
    // A system short of memory ends browsers, too.
    const code = browser.connected ? undefined : { code: PLAYER_ENDED };
    throw Object.assign(new Error("this video can't be decoded", { cause: error }), code);
  } finally {
    clearTimeout(limit);
    await browser.close();
  }
}
