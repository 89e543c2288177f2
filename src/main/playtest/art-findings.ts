import { listed } from "../../shared/words.ts";
import { type Finding, nameOf, percent, plural } from "./finding.ts";
import { MAIN_LIGHT_LAYER } from "./light-findings.ts";
import { isPicture, type PieceFacts, type PieceMeasure, type Playtest, type PlaytestDesign } from "./record.ts";
import { seamFindings } from "./seam-findings.ts";

/** How far a piece may differ from what is round it, in lightness and in colour. Who must be seen may differ more. */
const STANDS_OUT_L = 14;
const STANDS_OUT_C = 20;
const READS = 1.5;
/** Pixels of an outline, and their share of it, that may be tinted by the magenta a picture was drawn on. */
const FRINGE_PX = 12;
const FRINGE_SHARE = 0.03;
const SOLID_SHARE = 0.01;
const HIDES_SHARE = 0.15;

const CUTOUT_KINDS = new Set(["character", "creature", "item", "prop", "vehicle"]);
const BEHIND_PLAYER = new Set(["back", "objects", "decor_back"]);
/** Whoever meets the player, and what bursts or is picked up there, may be in front for a moment; so is the cart they ride in. */
const PASSES_BY = new Set(["character", "creature", "effect", "item", "vehicle"]);

/** What in the screenshots looks wrong with the art. */
export function artFindings(playtest: Playtest): Finding[] {
  const standing = standingOut(playtest);
  return [
    ...seamFindings(playtest),
    ...standing.findings,
    ...unlitFindings(playtest, standing.names),
    ...textureFindings(playtest),
    ...ghostFindings(playtest),
    ...coverFindings(playtest),
  ];
}

function problem(text: string, where: string, severity: Finding["severity"] = 2): Finding {
  return { area: "art", kind: "problem", severity, where, text };
}

function placeOf(name: string, id: string | undefined, otherwise: string): string {
  return id === undefined ? otherwise : `${name} (${id})`;
}

function standingOut({ pictures = [], screens, design }: Playtest): { findings: Finding[]; names: Set<string> } {
  const worst = new Map<string, { piece: PieceMeasure; facts?: PieceFacts; score: number }>();
  for (const { shot, pieces } of pictures) {
    const drawn = screens.find((screen) => screen.shot === shot)?.pieces ?? [];
    const factsOf = new Map(drawn.map((piece) => [piece.name, piece]));
    for (const piece of pieces) {
      if (piece.role === "player" || piece.role === "backdrop" || !isPicture(piece)) continue;
      const kind = design?.objects.get(piece.object ?? "")?.kind;
      const factor = piece.role === "enemy" || kind === "character" || kind === "creature" ? READS : 1;
      const { dL, dC } = piece.around;
      if (Math.abs(dL) < STANDS_OUT_L * factor && dC < STANDS_OUT_C * factor) continue;
      const name = nameOf(design, piece.object, piece.name);
      const score = Math.abs(dL) / STANDS_OUT_L + dC / STANDS_OUT_C;
      const before = worst.get(name);
      if (!before) worst.set(name, { piece, facts: factsOf.get(piece.name), score });
      else if (score > before.score) Object.assign(before, { piece, facts: factsOf.get(piece.name), score });
    }
  }
  const findings = [...worst]
    .sort(([, a], [, b]) => b.score - a.score)
    .map(([name, { piece, facts, score: _ }]): Finding => {
      const { dL, dC } = piece.around;
      const { isFault, reason } = reasonOf(piece, facts, design);
      const difference = `${dL >= 0 ? "lighter" : "darker"} by ${Math.abs(Math.round(dL))} and ${Math.round(dC)} apart in colour`;
      const text = `${name} stands out from the scene round it: ${difference} (out of 100): ${reason}.`;
      const where = placeOf(name, piece.id, piece.tex);
      return isFault ? problem(text, where) : { area: "art", kind: "note", where, text };
    });
  return { findings, names: new Set(worst.keys()) };
}

/** Why a piece stands out. Only what the game does wrong is a fault: colourful things may well be meant to be seen. */
function reasonOf(
  { tex, object }: PieceMeasure,
  facts: PieceFacts | undefined,
  design: PlaytestDesign | undefined,
): { isFault: boolean; reason: string } {
  const exported = design?.assets.get(tex);
  const isLit = design?.objects.get(object ?? "")?.lit;
  const fault = (reason: string) => ({ isFault: true, reason });
  if (design && !exported) {
    const never = "never came through the art export, so it was never fitted to the game's look or given a light map";
    return fault(`its picture (${tex}) ${never}`);
  }
  if (isLit && facts && isFlat(facts, design)) {
    return fault("it's drawn without its light map, so the scene's light never shapes it");
  }
  if (isLit && facts && isOffLightLayer(facts)) {
    return fault("the area's main light never falls on it (its light mask leaves out layer 2)");
  }
  if (exported && !exported.fitted) return { isFault: false, reason: "the export doesn't fit it to the game's look" };
  return {
    isFault: false,
    reason:
      "its picture is far from the game's look. Leave it if it's meant to be seen, or else redraw it in that look",
  };
}

/** Drawn as it is, though there is a light map for it. Without lights in the scene the game doesn't say. */
function isFlat({ lit, tex }: PieceFacts, design: PlaytestDesign | undefined): boolean {
  return lit === false && design?.assets.get(tex)?.litPath !== undefined;
}

function isOffLightLayer({ mask }: PieceFacts): boolean {
  return mask !== undefined && (mask & MAIN_LIGHT_LAYER) === 0;
}

function drawnPieces({ screens }: Playtest): PieceFacts[] {
  return screens.flatMap(({ pieces = [] }) => pieces).filter(({ role }) => role !== "backdrop");
}

function unlitFindings(playtest: Playtest, reported: ReadonlySet<string>): Finding[] {
  const { design } = playtest;
  const textures = new Map<string, string>();
  for (const piece of drawnPieces(playtest)) {
    const object = design?.objects.get(piece.object ?? "");
    if (!object?.lit || reported.has(object.name)) continue;
    if (isFlat(piece, design) || isOffLightLayer(piece)) textures.set(object.name, piece.tex);
  }
  const [first, ...others] = textures;
  if (!first) return [];
  const [name, tex] = first;
  const count = textures.size;
  const litPath = others.length === 0 ? design?.assets.get(tex)?.litPath : undefined;
  const text =
    `${listed([...textures.keys()], 4)} ${plural(count, "are", "is")} drawn without ${plural(count, "their", "its")} light map ` +
    `or off the main light's layer, so the scene's light never shapes ${plural(count, "them", "it")}` +
    `${litPath ? ` (draw ${litPath}, not ${tex})` : ""}.`;
  return [problem(text, count === 1 ? name : "the game code that draws them", 1)];
}

function textureFindings(playtest: Playtest): Finding[] {
  const { textures = [], design } = playtest;
  const users = new Map<string, { names: Set<string>; kind?: string }>();
  for (const piece of drawnPieces(playtest)) {
    const user = users.get(piece.tex) ?? { names: new Set() };
    user.names.add(nameOf(design, piece.object, piece.name));
    user.kind = design?.objects.get(piece.object ?? "")?.kind ?? design?.assets.get(piece.tex)?.kind ?? user.kind;
    users.set(piece.tex, user);
  }
  return textures.flatMap(({ tex, fringe, clear }) => {
    const user = users.get(tex);
    if (!user) return [];
    const name = listed([...user.names], 2);
    const findings: Finding[] = [];
    const share = fringe.count / Math.max(1, fringe.edge);
    if (fringe.count >= FRINGE_PX && share >= FRINGE_SHARE) {
      const size = `${fringe.count} px, ${percent(share)}% of its outline`;
      findings.push(
        problem(`${name} keeps a pink edge from the magenta it was drawn on: ${size}. Cut it out again.`, tex),
      );
    }
    // A crate that was cut out fills its picture too.
    if (clear < SOLID_SHARE && CUTOUT_KINDS.has(user.kind ?? "") && !design?.assets.get(tex)?.cutout) {
      findings.push(problem(`${name} is drawn as a solid rectangle: its picture's background was never cut out.`, tex));
    }
    return findings;
  });
}

const BLENDS: Record<string, string | undefined> = { add: "additive", sub: "subtractive" };

function isMixed({ blend = "" }: PieceFacts): boolean {
  return ["mix", "premul", "shader"].includes(blend);
}

function ghostFindings(playtest: Playtest): Finding[] {
  const { design } = playtest;
  const ghosts = new Map<string, string>();
  const pieces = drawnPieces(playtest);
  // A ship with a glowing flame is no ghost: its own picture is drawn mixed.
  const figureOf = ({ id, role, name }: PieceFacts) => id ?? (role === "player" ? role : name);
  const solid = new Set(pieces.filter(isMixed).map(figureOf));
  for (const piece of pieces) {
    const { blend, object, name, role } = piece;
    if (blend === undefined || isMixed(piece) || solid.has(figureOf(piece))) continue;
    const kind = design?.objects.get(object ?? "")?.kind ?? (role === "player" || role === "enemy" ? "character" : "");
    if (CUTOUT_KINDS.has(kind) && kind !== "item") ghosts.set(nameOf(design, object, name), blend);
  }
  return [...ghosts].map(([name, blend]) => {
    const ghost = `${name} is drawn with ${BLENDS[blend] ?? "multiply"} blending, so it shows as a ghost over what's behind it`;
    return problem(`${ghost}: characters and props are drawn mixed (blend mode Mix).`, name);
  });
}

function coverFindings({ pictures = [], design }: Playtest): Finding[] {
  const worst = new Map<string, { share: number; where: string }>();
  for (const { player } of pictures) {
    for (const { name: node, id, object, role, layer = "", share, rect } of player?.covered ?? []) {
      if (role === "enemy" || share < HIDES_SHARE || !BEHIND_PLAYER.has(layer)) continue;
      if (PASSES_BY.has(design?.objects.get(object ?? "")?.kind ?? "")) continue;
      // Seen from above, what stands lower on the screen is nearer, and covers whoever walks behind it.
      const isNearer = !!player && rect[1] + rect[3] > player.rect[1] + player.rect[3];
      if (!design?.platformer && isNearer) continue;
      const name = nameOf(design, object, node);
      if (share > (worst.get(name)?.share ?? 0)) worst.set(name, { share, where: placeOf(name, id, name) });
    }
  }
  return [...worst].map(([name, { share, where }]) => {
    const text = `${name} is drawn over the player and hides ${percent(share)}% of them: it belongs behind them (draw it first, or lower its z index).`;
    return problem(text, where);
  });
}
