/*
 * Lets tests have films made without a video model or a browser. `filmFor` has the generation
 * server answer orders for videos and motions with an id, and hand out under that id a JSON
 * description of the film instead of a video. `playsFilms` reads that JSON back from the clip's
 * bytes and draws PNG frames from the pictures in it. An order thus reaches the frames through the
 * clip alone, and both halves have to agree on the shape of `Film`. Finished drawings are shared
 * by all tests of the process.
 */
import type { GenerationServer, Received, Reply } from "../../../../test/generation-server.ts";
import { json } from "../../../../test/generation-server.ts";
import { blank, bounds, type Raster } from "../../../shared/pictures/raster.ts";
import { decodePng, encodePng } from "../../imaging/files.ts";
import { layOver, resize } from "../../imaging/resize.ts";
import type { Clips } from "../../session/project-session.ts";

/**
 * Clips that need no browser: the account hands out what it was sent, and whoever plays that draws the frames. The figures
 * sway, once in a stride, unless they are told to stand still.
 */
export type Film = {
  pictures: string[];
  frames: number;
  /** The pictures are figures, to stand side by side. */
  isGuided: boolean;
  isStill?: boolean;
  /** Shows someone else. */
  isMixedUp?: boolean;
};

const [WIDTH, HEIGHT] = [320, 180];
/**
 * Frames in one sway. Two of them take 44 frames, which fits into the 48 that each move gets,
 * behind its lead of 4.
 */
const STRIDE = 22;
/**
 * A plain green, opaque block, which can't be taken for a figure that was sent.
 */
const STRANGER = {
  width: 60,
  height: 90,
  data: new Uint8Array(60 * 90 * 4).map((_, at) => [0, 220, 0, 255][at % 4] ?? 0),
};

/** Has the account film. `next` changes the clips that are ordered after it is set. */
export function filmFor(server: GenerationServer): { next: Partial<Film>[]; content: Reply } {
  const films = new Map<string, Film>();
  const orders = { next: [] as Partial<Film>[] };
  // Each order uses up one entry of `next`, whose fields win over those of the order. With none
  // left, `shift` gives undefined and the spread adds nothing.
  const order = (film: Film) => {
    const id = `clip-${films.size + 1}`;
    films.set(id, { ...film, ...orders.next.shift() });
    return id;
  };
  server.always("POST /videos", (response, request) => {
    const pictures = [request.body.frame_images[0].image_url.url];
    return json(200, { id: order({ pictures, frames: 60, isGuided: false }) })(response, request);
  });
  server.always("POST /motions", (response, request) => {
    const { guide, characters } = request.body;
    // Every move gets 48 frames. The second of two starts at 52, ends at 96 and has its `to` at
    // 78, in a film of 96 frames.
    const frames = 48 * guide.moves.length;
    const segments = guide.moves.map((move: string, at: number) => ({
      move,
      start: 48 * at + 4,
      end: 48 * at + 4 + 2 * STRIDE,
      to: 48 * at + 30,
    }));
    const heights = characters.map(() => Array<number>(frames).fill(100));
    const id = order({ pictures: characters, frames, isGuided: true });
    return json(200, { id, guide: { fps: 24, segments, heights } })(response, request);
  });
  const filmOf = ({ url }: Received) => films.get(/videos\/([^/?]+)/.exec(url)?.[1] ?? "");
  const content: Reply = (response, request) => void response.end(JSON.stringify(filmOf(request)));
  server.always("GET /videos/:id/content", content);
  // This has to stay the same object that `order` reads: a test sets `next` on it, and a copy
  // would leave the orders unchanged.
  return Object.assign(orders, { content });
}

/** Films of the same pictures are drawn once, however many tests play them. */
const strides = new Map<string, Promise<Uint8Array[]>>();

export const playsFilms: Clips = {
  canDecode: async () => true,
  async decode(clip) {
    // The length is kept out of the key, so films that differ only in length share their drawings.
    const { frames, ...film }: Film = JSON.parse(`${Buffer.from(clip)}`);
    const shown = JSON.stringify(film);
    const stride = strides.get(shown) ?? strideOf(film);
    // The promise is stored before it is awaited, so clips decoded at the same time wait for one
    // drawing.
    strides.set(shown, stride);
    const drawn = await stride;
    // 60 frames from 22 drawings are two full rounds and the first 16 again.
    return Array.from({ length: frames }, (_, i) => drawn[i % drawn.length] as Uint8Array);
  },
};

async function strideOf({ pictures, isGuided, isStill, isMixedUp }: Omit<Film, "frames">): Promise<Uint8Array[]> {
  const sent = await Promise.all(
    pictures.map((url) => decodePng(Buffer.from(url.slice(url.indexOf(",") + 1), "base64"))),
  );
  // A guided film shows its own figures even if it is marked as mixed up.
  const first = isGuided ? inRow(sent) : isMixedUp ? inRow([STRANGER]) : resize(sent[0] as Raster, WIDTH, HEIGHT);
  // The sine starts at 0 and covers one full turn in 22 frames, so the last frame leads back into
  // the first without a jump.
  return Promise.all(
    Array.from({ length: isStill ? 1 : STRIDE }, (_, i) =>
      encodePng(swaying(first, Math.sin((2 * Math.PI * i) / STRIDE)), 1),
    ),
  );
}

function inRow(figures: readonly Raster[]): Raster {
  const picture = blank(WIDTH, HEIGHT);
  picture.data.fill(255);
  const slot = WIDTH / figures.length;
  for (const [i, figure] of figures.entries()) {
    // A figure takes at most 0.6 of the picture's height and 0.6 of its slot's width. The stranger
    // alone could be 288 high by its width, so the height decides: 108 high, 72 wide.
    const height = Math.min(0.6 * HEIGHT, (0.6 * slot * figure.height) / figure.width);
    const scaled = resize(figure, Math.round((height * figure.width) / figure.height), Math.round(height));
    const box = bounds(scaled) ?? { y: 0, h: scaled.height };
    layOver(
      picture,
      scaled,
      Math.round(slot * (i + 0.5) - scaled.width / 2),
      Math.round(0.88 * HEIGHT) - box.y - box.h,
    );
  }
  return picture;
}

/** The higher a row, the further it goes aside. */
function swaying(picture: Raster, far: number): Raster {
  const out = blank(picture.width, picture.height);
  for (let y = 0; y < picture.height; y++) {
    // The top row moves up to 12 pixels. From 0.85 of the height down nothing moves, which is row
    // 153 of 180, so feet on row 158 stay put.
    const shift = Math.round(12 * far * Math.max(0, 1 - y / (0.85 * picture.height)));
    for (let x = 0; x < picture.width; x++) {
      // Beyond the edge the outermost pixel is repeated, so no gap opens at the side.
      const from = (y * picture.width + Math.min(picture.width - 1, Math.max(0, x - shift))) * 4;
      out.data.set(picture.data.subarray(from, from + 4), (y * picture.width + x) * 4);
    }
  }
  return out;
}
