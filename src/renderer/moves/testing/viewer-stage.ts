import mannequinFile from "../../../../resources/mannequin/mannequin.glb?url";
import { attach, type MannequinHandle, type MannequinShow } from "../mannequin-viewer.ts";

/** The page's frames come when the test asks for them. */
let due: FrameRequestCallback | undefined;
let now = 1000;
window.requestAnimationFrame = (callback) => {
  due = callback;
  return 1;
};
window.cancelAnimationFrame = () => {
  due = undefined;
};

const AT_REST: MannequinShow = { move: "idle", loop: true, turn: 0, pitch: 0 };

const stage = {
  handles: [] as (MannequinHandle | null)[],
  /** The own moves that were asked for. */
  asked: [] as string[],
  /** Gives the file that an own move is waiting for. */
  arrive: (_file: Uint8Array | null): void => {},
  isWaiting: () => due !== undefined,

  attach(show: Partial<MannequinShow> = {}, width = 100, height = 100): void {
    const canvas = document.body.appendChild(document.createElement("canvas"));
    Object.assign(canvas, { width, height });
    stage.handles.push(attach(canvas, { ...AT_REST, ...show }));
  },

  /** Lets the page have frames, a 24th of a second apart, until everything is drawn that can be. */
  async ready(): Promise<void> {
    for (const until = Date.now() + 20_000; Date.now() < until; await new Promise((wake) => setTimeout(wake, 20))) {
      stage.frames(1, 0);
      if (stage.pictures().some((picture) => picture.some((value) => value > 0))) return;
    }
    throw new Error("nothing was drawn");
  },

  frames(count: number, ms = 1000 / 24): void {
    for (let n = 0; n < count; n++) {
      const callback = due;
      due = undefined;
      now += ms;
      performance.now = () => now; // however slow this computer is, a frame is enough for all
      callback?.(now);
      Reflect.deleteProperty(performance, "now");
    }
  },

  /** Read from copies: a canvas that is read itself stops being drawn by the graphics card. */
  pictures(): Uint8ClampedArray[] {
    return [...document.querySelectorAll("canvas")].map((canvas) => {
      const { width, height } = canvas;
      const ctx = new OffscreenCanvas(width || 1, height || 1).getContext("2d", { willReadFrequently: true });
      if (width > 0 && height > 0) ctx?.drawImage(canvas, 0, 0);
      return ctx?.getImageData(0, 0, width || 1, height || 1).data ?? new Uint8ClampedArray();
    });
  },

  /** How much of two pictures differs, from 0 to 1. */
  difference(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
    let [apart, drawn] = [0, 0];
    for (let i = 0; i < a.length; i += 4) {
      const gap = Math.max(...[0, 1, 2, 3].map((k) => Math.abs((a[i + k] ?? 0) - (b[i + k] ?? 0))));
      if ((a[i + 3] ?? 0) > 128 || (b[i + 3] ?? 0) > 128) drawn++;
      if (gap > 48) apart++;
    }
    return apart / Math.max(1, drawn);
  },

  /** The mannequin's own file with this move as its first, as somebody's pack could have it. */
  async fileOf(move: string): Promise<Uint8Array> {
    const bytes = new Uint8Array(await (await fetch(mannequinFile)).arrayBuffer());
    const length = new DataView(bytes.buffer).getUint32(12, true);
    const gltf = JSON.parse(new TextDecoder().decode(bytes.subarray(20, 20 + length)));
    gltf.animations.sort((a: { name: string }, b: { name: string }) => +(b.name === move) - +(a.name === move));
    bytes.set(new TextEncoder().encode(JSON.stringify(gltf)), 20); // as long as before
    return bytes;
  },
};
Object.assign(window, { stage });
Object.assign(globalThis, {
  plumora: {
    motions: {
      clip(id: string) {
        stage.asked.push(id);
        return new Promise((resolve) => {
          stage.arrive = resolve;
        });
      },
    },
  },
});
