/*
 * Makes games with real art for tests, from SVG drawings to a loaded Design and the files that it
 * refers to. The design is loaded twice: first without art, because the sizes for cutting depend
 * on the loaded style and nodes, then with records of the pictures that were cut and stored in
 * between. A hero in separate parts is made in a similar way, but comes back as a rig for the
 * caller to place.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { terrainTileSize } from "../../src/main/art/terrain/terrain-looks.ts";
import { dataPath, imagePath } from "../../src/main/games/game-folder.ts";
import { encodePng } from "../../src/main/imaging/files.ts";
import { measurePart } from "../../src/main/imaging/rig/measure-part.ts";
import { drawnParts } from "../../src/main/imaging/testing/drawn-parts.ts";
import { drawn, MARKER, strip } from "../../src/main/imaging/testing/drawn-pictures.ts";
import { picturesHere } from "../../src/main/imaging/testing/pictures-here.ts";
import { sine, sound } from "../../src/main/sound/testing/sounds.ts";
import { encodePcmWav } from "../../src/main/sound/wav.ts";
import type { Design } from "../../src/shared/design/design.ts";
import { loadDesignValue } from "../../src/shared/design/load.ts";
import { anchorOf } from "../../src/shared/design/node-facts.ts";
import type { BoardNode } from "../../src/shared/design/records/node.ts";
import type { Sound } from "../../src/shared/design/records/sound.ts";
import { isPixelArt } from "../../src/shared/look/styles.ts";
import { fitRig } from "../../src/shared/rig/bodies/fit.ts";
import { assetHeight } from "../../src/shared/scale/sizes.ts";

/** In pixels, of one drawing and of several side by side: all have more than the game shows. */
const [SIZE, SHEET_SIZE] = [512, 1024];

const AT = "2026-03-01T10:00:00Z";

/**
 * Image and animations are left out because they are made here from svg and moves. Only the key is
 * required; id and name follow from it unless the piece brings its own.
 */
type Piece = Partial<Omit<BoardNode, "image" | "animations">> & {
  key: string;
  /** Its drawing, or one from the front, one from the side and one from behind. */
  svg?: string | readonly [string, string, string];
  /** By name, the poses of each animation. */
  moves?: Record<string, { poses: readonly string[]; loop?: boolean; events?: object[] }>;
};

/** A game whose art went the way that drawn art goes: laid out as image models draw it, cut out, and stored. */
export async function drawnGame(
  dir: string,
  style: { preset: "cartoon" | "pixel-16"; camera: "side" | "top-down"; [field: string]: unknown },
  pieces: readonly Piece[],
  { sounds = {} }: { sounds?: Record<string, Sound["kind"]> } = {},
): Promise<Design> {
  const put = async (path: string, bytes: Uint8Array) => {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, bytes);
  };
  const tone = encodePcmWav(sound(0.5, sine(440, -20)));
  // Every sound gets the same half second of tone; only its key and kind tell it from the others.
  for (const key of Object.keys(sounds)) await put(dataPath(dir, "sounds", `${key}.wav`), tone);
  const heard = Object.entries(sounds).map(([key, kind]) => {
    return { id: `snd_${key}`, key, name: key, kind, source: "uploaded", file: `.plumora/sounds/${key}.wav` };
  });
  const load = (board: readonly object[]) =>
    loadDesignValue({ version: 3, schemaRev: 4, style, board, sounds: heard }, { path: "drawn" }).design;
  // The drawings and moves are taken off, as they aren't part of a node. The piece is spread last
  // so that its own id or name wins over the derived one.
  const bare = load(
    pieces.map(({ svg: _, moves: _moves, ...piece }) => ({ id: `n_${piece.key}`, name: piece.key, ...piece })),
  );
  const pixel = isPixelArt(bare.style) ? { colours: 16 } : undefined;
  const board = await Promise.all(
    bare.board.map(async (node, i) => {
      // Pairs by position, which holds only while loading keeps the board's order and drops no
      // node.
      const { svg, moves = {} } = pieces[i] as Piece;
      // Without a drawing the node stays as it was loaded, and any moves given for it are not
      // made.
      if (!svg) return node;
      const id = `img_${node.key}`;
      const views = typeof svg !== "string";
      // Three views are laid side by side in one wide picture, as a single sheet to be cut apart
      // later.
      const picture = await encodePng((await drawn(views ? strip(svg) : svg, views ? SHEET_SIZE : SIZE)).picture);
      await put(imagePath(dir, id), picture);
      const image = { id, source: "generated", createdAt: AT };
      if (node.kind === "environment") {
        const { png } = await picturesHere.run("prepareBackground", picture, 960, 540, pixel);
        await put(imagePath(dir, id, "cut"), png);
        return { ...node, image };
      }
      if (node.kind === "tile") {
        const tile = terrainTileSize(bare.style);
        const made = await picturesHere.run("makeTerrain", picture, tile, { view: "side" });
        await put(imagePath(dir, id, "cut"), made.interior);
        // The atlas has a fixed id, so give a game at most one tile piece with a drawing; a second
        // would write to the same file.
        await put(imagePath(dir, "ter_1", "terrain"), made.atlas);
        const sheet = { id: "ter_1", tile: made.tile, layout: "blob47", source: "synth", createdAt: AT };
        return { ...node, image, terrain: { layout: "blob47", sheet } };
      }
      // The same spec goes to the figure and to each of its animation strips, so that both are cut
      // for one height and anchor.
      const spec = { height: assetHeight(bare.style, node), anchor: anchorOf(node), ...(pixel && { pixel }) };
      const figure = await picturesHere.run("prepareFigure", picture, { spec, marker: MARKER, views });
      if (!figure) throw new Error(`${node.key} can't be cut out`);
      const { sprite, side, up } = figure;
      await put(imagePath(dir, id, "cut"), sprite.png);
      for (const [view, cut] of Object.entries({ side, up })) if (cut) await put(imagePath(dir, id, view), cut.png);
      // The design stores only the facts about a cut picture; its bytes are already in the file.
      const size = ({ png: _, ...facts }: typeof sprite) => facts;
      const animations = await Promise.all(
        Object.entries(moves).map(async ([name, { poses, loop = true, events = [] }], k) => {
          const drawing = await encodePng((await drawn(strip(poses), SHEET_SIZE)).picture);
          // The finished sprite is passed along with the strip, so the figure has to be cut before
          // any of its moves.
          const sheet = await picturesHere.run("prepareStrips", [drawing], [poses.length], sprite.png, spec, {});
          if (!sheet) throw new Error(`${node.key}'s ${name} can't be cut`);
          const { png, frames, frameWidth, frameHeight, hands } = sheet;
          // The file and its record share one id, numbered within the piece: the second move of a
          // piece with key hero is img_hero_1.
          await put(imagePath(dir, `${id}_${k}`, "sheet"), png);
          const stored = { id: `${id}_${k}`, frames, frameWidth, frameHeight, createdAt: AT, ...(hands && { hands }) };
          return { id: `a_${k}`, name, frames, fps: 8, loop, events, sheet: stored };
        }),
      );
      // Views are recorded only when both exist, so a piece with a single drawing has none.
      const drawnViews = side && up && { side: size(side), up: size(up) };
      return {
        ...node,
        image: { ...image, sprite: size(sprite), ...(drawnViews && { views: drawnViews }) },
        animations,
      };
    }),
  );
  return load(board);
}

/** A hero who moves by the parts that he is drawn in. */
export async function riggedHero(dir: string, height: number) {
  const pictures = await drawnParts();
  // The rig is fitted to the measured drawings, so all parts are measured before any is stored.
  const rig = fitRig("biped", height, new Map([...pictures].map(([name, picture]) => [name, measurePart(picture)])));
  const parts = await Promise.all(
    rig.parts.map(async (part) => {
      const picture = pictures.get(part.name as never);
      // A rig part that has no drawing is kept unchanged, without an image.
      if (!picture) return part;
      const id = `part_${part.name}`;
      await mkdir(dataPath(dir, "images"), { recursive: true });
      await writeFile(imagePath(dir, id), await encodePng(picture));
      // Width and height are the drawing's own pixels, not the size that the part has in the rig.
      return { ...part, image: { id, width: picture.width, height: picture.height, createdAt: AT } };
    }),
  );
  return { ...rig, parts };
}
