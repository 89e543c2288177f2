import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Design } from "../../../shared/design/design.ts";
import { loadDesignValue } from "../../../shared/design/load.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { canonicalHash } from "../../../shared/entities/canonical.ts";
import { isRecord } from "../../../shared/record.ts";
import { artOrder, orderHash } from "../export/art-order.ts";
import { syncData } from "../export/data.ts";
import { contentHash, designHash } from "./content-hash.ts";
import { scaleConfig, scaleScript } from "./scale-script.ts";

type Place = (string | number)[];

/** The place of every value in a design that isn't a list or a record. */
function placesIn(value: unknown, place: Place = []): Place[] {
  if (Array.isArray(value)) return value.flatMap((item, n) => placesIn(item, [...place, n]));
  if (isRecord(value)) return Object.entries(value).flatMap(([key, item]) => placesIn(item, [...place, key]));
  return [place];
}

/** What stands for one of a few words may be one of these as well. */
const WORDS = ["top-down", "pixel-16", "item", "drawn", "throw", "piece", "music", "boss", "topdown"];

/** The same design with other values there, as far as a design can have them. */
function changedAt(design: Design, place: Place): Design[] {
  const value = place.reduce<unknown>((record, key) => (record as Record<string, unknown>)[key], design);
  if (typeof value === "number") return withValue(design, place, value + 1);
  if (typeof value === "boolean") return withValue(design, place, !value);
  const free = withValue(design, place, /^#/.test(`${value}`) ? "#123456" : `${value}x`);
  return free.length > 0 ? free : WORDS.flatMap((word) => withValue(design, place, word));
}

function withValue(design: Design, place: Place, value: unknown): Design[] {
  const raw = structuredClone(design) as unknown as Record<string | number, unknown>;
  const holder = place.slice(0, -1).reduce<typeof raw>((record, key) => record[key] as typeof raw, raw);
  holder[place.at(-1) as string] = value;
  try {
    return [loadDesignValue(raw, { path: "changed" }).design];
  } catch {
    return []; // it isn't one of the words that can stand there
  }
}

test("whatever changes an exported file changes the hash by which the window offers to update the game", async () => {
  const dir = await mkdtemp(join(tmpdir(), "hash-"));
  const exported = async (design: Design) => {
    const { files } = await syncData(dir, design, { assets: [], sounds: [] });
    const data = files.filter((file) => !file.endsWith("manifest.json")); // which holds a hash of the whole design
    const orders = design.board.flatMap((node) =>
      node.image ? [orderHash(artOrder(dir, design, { ...node, image: node.image }), "")] : [],
    );
    const texts = await Promise.all(data.map((file) => readFile(join(dir, file), "utf8")));
    return JSON.stringify([texts, orders, scaleScript(design), scaleConfig(design)]);
  };
  const image = {
    id: "img_sword",
    source: "uploaded",
    createdAt: "2026-03-01T10:00:00Z",
    sprite: { width: 9, height: 40 },
  };
  const sword = {
    ...{ id: "n_sword", key: "sword", name: "Sword", kind: "item", image, cells: 2, footprint: { w: 1, h: 2 } },
    ...{
      solid: true,
      held: "swing",
      grip: { x: 1, y: 2, tipX: 3, tipY: 4, source: "user" },
      light: { color: "#ffffff", radius: 3 },
    },
  };
  const fuller = { ...structuredClone(smallGame), board: [...structuredClone(smallGame.board), sword] };
  const game = loadDesignValue(fuller, { path: "fuller" }).design;
  const [files, hash] = [await exported(game), contentHash(game)];
  const [noticed, missed]: [string[], string[]] = [[], []];
  for (const place of placesIn(game)) {
    for (const changed of changedAt(game, place)) {
      if (contentHash(changed) !== hash) noticed.push(place.join("."));
      else if ((await exported(changed)) !== files) missed.push(place.join("."));
    }
  }
  expect(missed).toEqual([]);
  expect(designHash(game)).toBe(canonicalHash(game));
  expect(noticed).toEqual(expect.arrayContaining(["title", "board.3.grip.tipX", "board.3.held", "style.camera"]));
  await rm(dir, { recursive: true });
});
