/*
 * Gathers what one run tells about the game into the record that the findings read.
 * measurePlaytest validates the reported facts, has the pool examine the files, and adds
 * playtestDesign's summary of the board and the art ledger. Each source may fail by itself: its
 * part is then left out and the rest is still returned.
 */
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { fitOf, fitShare, lookFrame, sceneLit } from "../../shared/look/look-in-use.ts";
import { recordOf } from "../../shared/record.ts";
import { scaleOf } from "../../shared/scale/resolve.ts";
import { readText } from "../games/files.ts";
import { dataPath, hasImage, imagePath } from "../games/game-folder.ts";
import type { ParsedRun } from "../godot/markers.ts";
import type { PicturePool } from "../imaging/pool.ts";
import { type Playtest, type PlaytestDesign, RunFacts, ScreenFacts } from "./record.ts";

type Measured = Pick<Playtest, "facts" | "screens" | "heard" | "pictures" | "textures" | "design" | "frame">;

/** What a run says about the game: the harness's facts, and what is seen and heard in the files that it left. */
export async function measurePlaytest(
  game: string,
  design: Design | undefined,
  run: ParsedRun,
  pool: Pick<PicturePool, "run">,
  recording?: string,
): Promise<Measured> {
  const facts = RunFacts.safeParse(run.facts).data;
  // Screens are validated one by one, so a malformed one is dropped without losing the others; the
  // facts above pass or fail as a whole.
  const screens = run.screens.flatMap((screen) => ScreenFacts.safeParse(screen).data ?? []);
  const frame = design && lookFrame(design.style);
  const { shots, probes } = run;
  const evidence = {
    game,
    screens,
    shots,
    probes,
    ...(recording !== undefined && { recording }),
    ...(frame && (await hasImage(game, frame.id)) && { frame: imagePath(game, frame.id) }),
  };
  // What the game itself said is worth a report, whatever became of its pictures and its sound.
  const seen = await pool.run("examineRun", evidence).catch(() => ({}));
  const ledger = design ? await ledgerOf(game) : null;
  return {
    ...(facts && { facts }),
    screens,
    ...seen,
    ...(design && ledger && { design: playtestDesign(design, ledger) }),
  };
}

/** What the art export wrote. Null when its ledger is damaged: every picture would seem to have come past the export. */
async function ledgerOf(game: string): Promise<unknown[] | null> {
  try {
    // An absent file reads as an empty ledger, and so does valid JSON that isn't a list. Only a
    // failed read or parse gives null, which leaves out the design summary.
    const ledger: unknown = JSON.parse((await readText(dataPath(game, "assets.json"))) ?? "[]");
    return Array.isArray(ledger) ? ledger : [];
  } catch {
    return null;
  }
}

/** The design as the findings need it, with the art ledger's entries. */
export function playtestDesign(design: Design, ledger: readonly unknown[]): PlaytestDesign {
  const objects: PlaytestDesign["objects"] = new Map();
  for (const node of design.board) {
    // Objects are keyed by the node's key, as levels report them, while ledger entries find their
    // node by id below.
    objects.set(node.key, { name: node.name, kind: node.kind, stands: standsOnGround(node), lit: sceneLit(node) });
  }
  const nodes = byId(design.board);
  const fit = fitOf(design.style);
  const assets: PlaytestDesign["assets"] = new Map();
  for (const entry of ledger) {
    // A malformed entry isn't refused: it yields no path and no files, so it adds no picture.
    const { nodeId, kind, format, path, files, lit, cutout } = recordOf(entry);
    const node = nodes.get(`${nodeId}`);
    // One object is shared by all pictures of an entry, so it must not be changed for a single
    // picture. Without a node the fit counts in full; a background is never fitted.
    const asset = {
      kind: `${kind}`,
      ...(typeof lit === "string" && { litPath: lit }),
      fitted: format !== "background" && fit * (node ? fitShare(node) : 1) > 0,
      cutout: cutout === true,
      ...(node?.tiling === "piece" && { block: true }),
    };
    // Files are listed relative to the project; the prefix gives them the same form as the path,
    // so the two collapse into one key.
    const written = Array.isArray(files) ? files.map((file) => `res://${file}`) : [];
    for (const picture of [path, ...written]) {
      // Keeps crate.png and crate.frames.png, and leaves out crate.normal.png and anything that
      // isn't a .png.
      if (typeof picture === "string" && /(?<!\.normal)\.png$/.test(picture)) assets.set(picture, asset);
    }
  }
  const { movement, tile } = scaleOf(design);
  const platformer = movement.mode === "platformer";
  // The jump height is in cells: 3 cells of 32 px give 96 px. Outside a platformer 0 switches off
  // the jump check.
  return { objects, assets, jump: platformer ? movement.jumpHeight * tile : 0, platformer };
}

const STANDING_KINDS = new Set(["character", "creature", "prop", "vehicle"]);

/**
 * Matches whole words only: "bats" counts, "battle" doesn't. There is no global flag, so repeated
 * tests keep no position between nodes.
 */
const AIRBORNE = new RegExp(
  `\\b(${[
    "hang|hangs|hanging|hung|chandeliers?|banners?|vines?|stalactites?|cobwebs?|webs?|chains?|ceiling",
    "clouds?|floating|floats|hover|hovers|hovering|fly|flying|flies|wisps?|ghosts?|spirits?|firefly|fireflies",
    "butterfly|butterflies|moths?|bats?|birds?|balloons?|kites?|drones?|suspended|dangle|dangles|dangling",
  ].join("|")})\\b`,
  "i",
);

function standsOnGround(node: BoardNode): boolean {
  if (formatOf(node) !== "sprite" || !STANDING_KINDS.has(node.kind)) return false;
  // One airborne word in the name, the description or the image prompt is enough. Absent texts
  // join as empty strings.
  return !AIRBORNE.test([node.name, node.description, node.imagePrompt].join(" "));
}
