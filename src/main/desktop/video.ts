import { findBrowser } from "./browser.ts";
import { launchBrowser } from "./launch.ts";

const DECODE_LIMIT_MS = 120_000;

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

  async function load(address) {
    const clip = URL.createObjectURL(await (await fetch(address)).blob());
    window.players = await Promise.all(Array.from({ length: ${PLAYERS} }, async () => {
      const video = document.createElement("video");
      const isShown = nextPicture(video);
      await new Promise((loaded, failed) => {
        video.muted = true;
        video.preload = "auto";
        video.onloadeddata = loaded;
        video.onerror = failed;
        video.src = clip;
      });
      await isShown();
      const canvas = document.createElement("canvas");
      canvas.width = video.videoWidth;
      canvas.height = video.videoHeight;
      return { video, canvas };
    }));
    return players[0].video.duration;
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
    await page.evaluate(PAGE_SCRIPT);
    const address = `data:video/mp4;base64,${Buffer.from(mp4).toString("base64")}`;
    const seconds = (await page.evaluate(`load("${address}")`)) as number;
    const count = Math.max(1, Math.floor(seconds * framesPerSecond));
    const frames: Uint8Array[] = new Array(count);
    const play = async (player: number) => {
      for (let i = player; i < count; i += PLAYERS) {
        const png = await page.evaluate(`frameAt(${player}, ${(i + 0.5) / framesPerSecond})`);
        frames[i] = Buffer.from(png as string, "base64");
      }
    };
    await Promise.all(Array.from({ length: PLAYERS }, (_, player) => play(player)));
    return frames;
  } catch (error) {
    throw new Error("this video can't be decoded", { cause: error });
  } finally {
    clearTimeout(limit);
    await browser.close();
  }
}
