/** What is made besides objects' pictures, and paid for: the audio of sounds, and the ground of the game. */

import type { SoundOutcome, TerrainOutcome } from "../../shared/art.ts";
import { soundAudio, toMake } from "../../shared/brief/sounds.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId, byKey } from "../../shared/design/lookup.ts";
import { isTile } from "../../shared/design/node-facts.ts";
import type { Sound } from "../../shared/design/records/sound.ts";
import { isPixelArt } from "../../shared/look/styles.ts";
import { formatUsed, soundCents } from "../../shared/planning/prices.ts";
import { type ToolImage, type ToolOutput, toolError, toolOk } from "../../shared/tools/tool.ts";
import { counted } from "../../shared/words.ts";
import { artHost } from "../art/road/art-host.ts";
import { makeSounds } from "../art/sounds/sounds.ts";
import { generateTerrainArt, terrainTargets } from "../art/terrain/terrain-art.ts";
import { NO_SOUND } from "../models/audio.ts";
import { plumoraNames } from "../models/names.ts";
import { type AskedFor, artJob, makeAgreed, needKey, stillToMake } from "./call/art-job.ts";
import type { ToolContext, ToolHandlers } from "./handler.ts";
import { pictureCents } from "./looks.ts";
import { writeRender } from "./object-pictures.ts";

/** The largest cell of the picture that shows what the ground looks like. */
const ISLAND_CELL = 32;

/**
 * Both handlers settle first what can be made and refuse early, then hand artJob the same four
 * pieces: ask is fixed text for the request, while price, start and answer are functions, so that
 * they read the game when they're called and not when the tool was.
 */
export const MAKING_HANDLERS: Pick<ToolHandlers, "generate_sounds" | "generate_terrain_art"> = {
  async generate_sounds({ keys: asked }, call) {
    const { game } = call;
    const { sounds } = game.design;
    // Reads game.design on each call, unlike the sounds kept above, so a second call tells what is
    // still missing by then.
    const missing = () => game.design.sounds.filter(toMake).map(({ key }) => key);
    const silent = missing();
    // No keys, or an empty list, means every sound that waits to be made. Keys given by name are
    // taken even if their sound has audio already, which is how a new take is asked for. A list of
    // blanks only comes out empty and ends in the next line.
    const keys = asked?.length ? plain(asked) : silent;
    if (keys.length === 0) return toolOk(nothingToMake(sounds));
    // Only whether needKey refuses counts here: its own answer is dropped for the one about sound.
    if (await needKey(call)) return toolError(NO_SOUND);
    // A key that the design lacks drops out of wanted, and so out of the title and the count, but
    // it stays in keys.
    const wanted = keys.flatMap((key) => byKey(sounds).get(key) ?? []);
    const [first] = wanted;
    const names = wanted.map(({ key }) => key).join(", ");
    // False or undefined unless exactly one sound is wanted, so that the title below falls back to
    // the count and the names move into lines.
    const one = first && wanted.length === 1 && `Make the ${first.key} ${first.kind === "music" ? "music" : "sound"}`;
    /** Somebody may have made some before the user agrees. */
    const stillAsked = () => {
      const still = missing();
      // A key that had nothing to make at the start was asked for as a new take and stays. One
      // that was silent stays only while it's still missing. With keys a and b, where only a was
      // silent, a made in the meantime leaves just b, so a isn't paid for twice.
      return keys.filter((key) => !silent.includes(key) || still.includes(key));
    };
    return artJob(call, {
      ask: {
        title: one || `Make ${counted(wanted.length, "sound")}`,
        lines: one ? [] : [names],
        makes: { count: wanted.length, noun: "sound" },
      },
      price() {
        // Looks the sounds up again in the present design, so the sum is for the same keys that
        // start would make. With nothing left it's 0 cents.
        const all = stillAsked().flatMap((key) => byKey(game.design.sounds).get(key) ?? []);
        return all.reduce((sum, sound) => sum + soundCents(sound), 0);
      },
      start: () => makeSounds(artHost(game), stillAsked()),
      // An empty result means that nothing was left to make by the time of the start, which is no
      // failure, so it's answered as such and not with a report on 0 sounds.
      answer: (made) => (made.length > 0 ? soundsReport(game.design, made) : toolOk(nothingToMake(game.design.sounds))),
    });
  },

  async generate_terrain_art({ tiles, cap = "" }, call) {
    // Unlike for sounds, the refusal goes back as it is.
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    const { design } = game;
    const references = plain(tiles);
    if (references.length === 0) return toolError(`tiles: name at least one tile object. Tiles: ${tileList(design)}.`);
    const targets = terrainTargets(design, references);
    // One bad tile refuses the whole call, before anything is priced or asked. All the errors are
    // told at once, with the tiles there are, so that the next call can be right.
    const errors = targets.flatMap((target) => ("error" in target ? [target.error] : []));
    if (errors.length > 0) return toolError(`${errors.join(" ")} Tiles: ${tileList(design)}.`);
    const names = targets.map(({ id }) => byId(design.board).get(id)?.name ?? id);
    const isOne = names.length === 1;
    // Price and start both work from this one list, so the pictures that are counted and those
    // that are made are chosen by the same ids and jobs.
    const asked: AskedFor = { design, ids: targets.map(({ id }) => id), jobOf: (id) => ({ kind: "autotile", id }) };
    return artJob(call, {
      ask: {
        title: isOne ? `Paint ${names[0]}'s terrain art` : `Paint terrain art for ${names.length} tiles`,
        lines: isOne ? [] : [names.join(", ")],
        makes: { count: names.length, noun: "picture" },
      },
      // Counts only what stillToMake gives at that moment: with 3 tiles asked for and 2 left, the
      // price is two pictures.
      price: () => stillToMake(call, asked).length * pictureCents(call),
      start: () => makeAgreed<TerrainOutcome>(call, asked, (ids) => generateTerrainArt(artHost(game), ids, { cap })),
      answer: (made) => terrainReport(call, made),
    });
  },
};

/**
 * Trims, drops blanks and keeps the first of equals in the order given: " jump", "jump" and ""
 * come out as just "jump". Without this a repeated name would be counted twice.
 */
function plain(texts: readonly string[]): string[] {
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))];
}

function nothingToMake(sounds: readonly Sound[]): string {
  if (sounds.length === 0) {
    return "The design has no sounds yet: write_sounds adds them, each with a prompt to make it from.";
  }
  // These have no audio at all, neither made nor uploaded; they're named so that the caller knows
  // what the sound still needs.
  const silent = sounds.filter((sound) => soundAudio(sound) === null).map(({ key }) => key);
  const still =
    silent.length > 0 ? `; ${silent.join(", ")} still need a prompt (write_sounds) or an uploaded file` : "";
  return `Every sound with a prompt has been made. Pass keys for new takes${still}.`;
}

function soundsReport({ sounds }: Design, given: readonly SoundOutcome[]): ToolOutput {
  // The error is reworded once, ahead of everything else, so the lines of text and the failed list
  // in the data carry the same words.
  const outcomes = given.map((one) => (one.ok ? one : { ...one, error: plumoraNames(one.error) }));
  const lines = outcomes.map((outcome) => {
    if (!outcome.ok) return `- ${outcome.id}: ${outcome.error || "failed"}`;
    const model = byKey(sounds).get(outcome.id)?.kind === "music" ? "Murl" : "Zint";
    // An unknown cost is left out, but a cost of 0 is still shown here, whereas the total below is
    // left out at 0.
    const cost = outcome.costUsd === undefined ? "" : ` (${formatUsed(outcome.costUsd)})`;
    return `- ${outcome.id}: made by ${model}${cost}`;
  });
  const made = outcomes.filter(({ ok }) => ok).map(({ id }) => id);
  // Outcomes without a cost add 0, so costs of 0.02, 0.03 and none make 0.05.
  const total = outcomes.reduce((sum, { costUsd = 0 }) => sum + costUsd, 0);
  const price = total > 0 ? `, for ${formatUsed(total)}` : "";
  const text = [`Made ${made.length} of ${counted(outcomes.length, "sound")}${price}:`, ...lines].join("\n");
  const failed = outcomes.filter(({ ok }) => !ok);
  // One success is enough for an ok answer, with the failures beside it in the data. Only when
  // none was made is it an error.
  return made.length > 0 ? toolOk(text, { made, failed }) : toolError(text);
}

function tileList({ board }: Design): string {
  const tiles = board.filter(isTile).map(({ name, id }) => `${name} (${id})`);
  return tiles.join(", ") || "none yet (add_objects with kind tile makes one)";
}

async function terrainReport(call: ToolContext, outcomes: readonly TerrainOutcome[]): Promise<ToolOutput> {
  // Taken when the job has ended, so the names, sheets and caps are those of the design as it
  // stands now.
  const { design } = call.game;
  const named = outcomes.map((outcome) => {
    const object = byId(design.board).get(outcome.id);
    return { outcome, object, name: object?.name ?? outcome.id };
  });
  const lines = named.map(({ outcome, object, name }) => {
    if (!outcome.ok) return `- ${name}: failed (${whyNot(outcome)})`;
    // The object may be gone from the design by now; then there's no sheet or cap to tell, and the
    // line goes by the id.
    const { sheet, cap } = object?.terrain ?? {};
    const details = [
      `47-tile sheet${sheet ? ` at ${sheet.tile} px` : ""}`,
      ...(cap ? [`cap "${cap}"`] : []),
      ...(object
        ? [`exported as res://assets/${object.key}.terrain.png with ${object.key}.terrain.json (which tile goes where)`]
        : []),
    ].join(", ");
    const notes = outcome.warnings?.length ? `; note: ${outcome.warnings.join("; ")}` : "";
    return `- ${name}: ${details}${notes}`;
  });
  const failed = named.flatMap(({ outcome, name }) => (outcome.ok ? [] : { name, error: whyNot(outcome) }));
  const ids = outcomes.filter(({ ok }) => ok).map(({ id }) => id);
  // Drawn for the tiles that succeeded only; with none there's no picture, and the answer below is
  // an error.
  const picture = ids.length > 0 ? await islands(call, ids) : null;
  const text = [
    `Drew terrain art for ${ids.length} of ${counted(outcomes.length, "tile")} (one image each):`,
    ...lines,
    ...(ids.length > 0
      ? [
          "The game's code autotiles with these sheets (a TileMapLayer with terrain sets, or picking each cell's tile by its neighbours): outlined edges, rounded corners and the surface on exposed sides.",
        ]
      : []),
    ...(picture ? ["The picture shows each sheet painted as a sample island."] : []),
  ].join("\n");
  if (ids.length === 0) return toolError(text);
  // The warnings stand in the text too, but here each carries its tile's name, as the list is read
  // apart from the lines.
  const warnings = named.flatMap(({ outcome, name }) => (outcome.warnings ?? []).map((words) => `${name}: ${words}`));
  return {
    ok: true,
    text,
    data: { ids, ...(failed.length > 0 && { failed }) },
    ...(warnings.length > 0 && { warnings }),
    ...(picture && { images: [picture] }),
  };
}

/**
 * An empty message counts as none, hence || and not ??.
 */
function whyNot({ error }: { error: string }): string {
  return plumoraNames(error) || "unknown error";
}

/** An island of each ground; null when no sheet can be read. */
async function islands({ deps, game }: ToolContext, ids: readonly string[]): Promise<ToolImage | null> {
  const { board, style } = game.design;
  // Each tile gives a list of one sheet or of none, so flattening drops the tiles whose sheet is
  // absent or can't be read.
  const sheets = ids.map(async (id) => {
    const sheet = byId(board).get(id)?.terrain?.sheet;
    const png = sheet && (await artHost(game).readImage(sheet.id, "terrain"));
    return png ? [{ png, tile: sheet.tile }] : [];
  });
  // Promise.all keeps the order of the ids, whichever file is read first, so the islands follow
  // the order of the lines in the report.
  const atlases = (await Promise.all(sheets)).flat();
  const pixel = isPixelArt(style);
  // The smallest tile sets the cell, up to the limit: tiles of 16 and 64 give 16, and tiles of 48
  // and 64 give 32. With no sheets it's 32.
  const cell = Math.min(ISLAND_CELL, ...atlases.map(({ tile }) => tile));
  const png = await deps.pictures.run("previewTerrain", atlases, { cell, pixel });
  if (!png) return null;
  const path = await writeRender(game, "terrain-art.png", png);
  return { path, label: "terrain art (sample islands)", pixel, max: 1024 };
}
