/** Pictures of the game as a whole: a look tried out, the screenshot that all art is fitted to, the cover. */
import { pitchOf, plain } from "../../shared/brief/pitch.ts";
import { playerNode } from "../../shared/design/cast.ts";
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Snapshot, SnapshotShot } from "../../shared/design/records/style.ts";
import { PANEL_STYLES, UI_FONTS } from "../../shared/design/records/ui-theme.ts";
import { CAMERAS, SPRITE_STYLES } from "../../shared/look/styles.ts";
import { MAX_REFERENCES } from "../../shared/paid-models.ts";
import { scaleOf } from "../../shared/scale/resolve.ts";
import { formatCells, playerCells } from "../../shared/scale/sizes.ts";
import { percent } from "../../shared/scale/text.ts";
import { listed } from "../../shared/words.ts";
import { isActor } from "./objects.ts";
import { sideOn } from "./pieces.ts";
import { asSentence, COPY_NOTHING, cameraWords, coloursLine, lineOf, promptOf, withoutStop } from "./words.ts";

/**
 * Position n - 1 holds the words for one nth of the screen, so the order of the entries is what
 * fractionWords relies on. Twelve entries cover one whole to one twelfth.
 */
const FRACTION = [
  ...["the whole", "half", "a third", "a quarter", "a fifth", "a sixth"],
  ...["a seventh", "an eighth", "a ninth", "a tenth", "an eleventh", "a twelfth"],
];

/** A share of the screen in words. The large ones in per cent: between a half and the whole lies much. */
export function fractionWords(share: number): string {
  // Exactly 1 and exactly 0.25 skip this branch and get words: "the whole" and "a quarter".
  if (share > 0.25 && share < 1) return `${percent(share, 1)}%`;
  // Finds the nearest unit fraction: a share of 0.125 gives n = 8, "an eighth". The floor of 1e-6
  // keeps a share of zero from dividing by zero, and the outer maximum keeps n at 1 when the share
  // is far above 1, where the rounding would give 0.
  const n = Math.max(1, Math.round(1 / Math.max(share, 1e-6)));
  // Past a twelfth the list runs out and the fraction is written in figures: 0.05 gives n = 20,
  // "1/20".
  return FRACTION[n - 1] ?? `1/${n}`;
}

/**
 * Both numbers are in grid cells, so their quotient is a plain share: a player of 2 cells in a
 * view of 16 rows gives 0.125, "an eighth".
 */
function playerShare(design: Design): string {
  return fractionWords(playerCells(design) / scaleOf(design).view.rows);
}

/** The scale that the game's screenshot is drawn at. */
export function scaleFrameNote(design: Design): string {
  const { cols, rows } = scaleOf(design).view;
  return `The screen shows ${Math.round(cols)} by ${Math.round(rows)} grid cells; ground tiles are one cell; the player is about ${formatCells(playerCells(design))} cells tall, about ${playerShare(design)} of the screen height; objects are drawn at that scale.`;
}

/**
 * Each pattern needs its g flag, because matchAll throws without it. In order they catch pixel
 * sizes ("64 px tall"), dimensions ("320x180 screen"), words for zoom or distance, and figures
 * called tiny.
 */
const SCALE_CLAIMS = [
  /\b\d+(?:\.\d+)?\s*-?\s*(?:px|pixels?)\b(?:\s+(?:tall|high|wide|across)\b)?/gi,
  /\b\d{2,4}\s*[x×]\s*\d{2,4}\b(?:\s*(?:px|pixels?)\b)?(?:\s*screen\b)?/gi,
  /\b(?:zoomed[- ]out|zoomed[- ]in|wide[- ]shot|close[- ]up|bird'?s[- ]eye(?: view)?|aerial view|from high above|from far above|seen from afar)\b/gi,
  /\btiny (?:figure|character|hero|player|sprite)s?\b/gi,
];

/** What a description says of sizes and zoom, which the game's scale already settles. */
export function frameScaleClaims(text: string): string[] {
  // The matches come out pattern by pattern, not in the order of the text. Their start and end are
  // kept because the next step compares ranges, not words.
  const found = SCALE_CLAIMS.flatMap((claim) =>
    [...text.matchAll(claim)].map((match) => ({
      text: match[0].trim(),
      from: match.index,
      to: match.index + match[0].length,
    })),
  );
  // Drops a match that lies within a longer one. In "64 x 64 px" the second pattern takes 0 to 10
  // and the first finds "64 px" at 5 to 10, so only the longer claim stays. Matches that merely
  // overlap are both kept.
  const whole = found.filter(
    ({ from, to }) => !found.some((other) => other.from <= from && other.to >= to && other.to - other.from > to - from),
  );
  // A claim made twice is listed once, but only if it is spelled alike: the comparison minds upper
  // and lower case.
  return [...new Set(whole.map((claim) => claim.text))];
}

/** The hero, if the game has one, then its characters and creatures, bosses first. */
export function castOf(design: Design, max = 6): BoardNode[] {
  // The hero takes one of the max places. Without a hero, the id test below excludes nobody, and
  // the list starts with the best-ranked character or creature.
  const hero = playerNode(design);
  const others = design.board
    .filter((object) => isActor(object) && object.id !== hero?.id)
    .toSorted((a, b) => rank(a) - rank(b));
  return [...(hero ? [hero] : []), ...others].slice(0, max);
}

/**
 * Lower comes first: boss character 0, other character 1, boss creature 2, other creature 3. Kind
 * outweighs being a boss, so an ordinary villager precedes a boss creature. Equal ranks keep their
 * order on the board, since toSorted is stable.
 */
function rank({ kind, name, description }: BoardNode): number {
  // Only the whole word counts, in the name or the description: "Boss of the mine" matches,
  // "embossed shield" doesn't.
  const isBoss = /\bboss\b/i.test(`${name} ${description}`);
  return (kind === "character" ? 0 : 2) + (isBoss ? 0 : 1);
}

/**
 * Falls back from the picture prompt to the description, then to the name itself, so there is
 * something after the colon even for an undescribed object. Callers put the result in the middle
 * of a sentence, which is why it goes through withoutStop.
 */
function memberLine({ name, imagePrompt, description }: BoardNode): string {
  return `${name}: ${withoutStop(plain(imagePrompt, 180) || plain(description, 180)) || name}`;
}

/** The hero and whom they meet. Nobody is called a hero in a game without one. */
function roles(design: Design, cast: readonly BoardNode[]) {
  const hero = playerNode(design);
  // Compares objects, not ids, so the hero is left out only if playerNode gives the very object
  // that castOf put into the cast.
  const others = cast.filter((member) => member !== hero);
  // The friend is simply the first of the others and may itself be a creature, so it means company
  // only where no foe was found. Both are undefined when the hero is alone.
  return { hero, foe: others.find(({ kind }) => kind === "creature"), friend: others[0] };
}

/**
 * Passes over locations with nothing written about them, so whoever gets a place can count on
 * non-blank looks. The looks win over the description if both are there.
 */
function firstPlace({ lore }: Design): { name: string; looks: string } | undefined {
  const place = lore.find(
    ({ kind, looks, description }) => kind === "location" && (looks.trim() || description.trim()),
  );
  return place && { name: place.name, looks: place.looks.trim() || place.description.trim() };
}

/** The notes, colours and sprite style of a snapshot, or of the game's style. */
type Look = Pick<Snapshot, "preset" | "direction" | "palette">;

/**
 * Serves both a snapshot being tried out and the game's own style, which coverPrompt passes in. A
 * missing preset or blank notes drop their part.
 */
function lookWords({ preset, direction, palette }: Look): string {
  const words = preset && SPRITE_STYLES[preset].prompt;
  const notes = plain(direction, 700);
  return lineOf([
    words ? `Art style: ${words}` : "",
    notes && `Notes on the look: ${asSentence(notes)}`,
    coloursLine(palette),
  ]);
}

/** The pictures that a look can be tried out in, by the names that users know. */
export const SNAPSHOT_SHOT_INFO: Readonly<Record<SnapshotShot["kind"], { label: string }>> = {
  title: { label: "Title screen" },
  level: { label: "A level" },
  cast: { label: "The cast" },
  ui: { label: "UI close-up" },
  moment: { label: "Key moment" },
};
export const DEFAULT_SNAPSHOT_SHOTS = ["title", "level", "cast"] as const;

const SIDE_DEPTH =
  "Built in depth, like a hand-painted side-scroller's stage: far away, the sky and distant land, hazy and soft; behind the play area, big scenery (trees, ruins, buildings), darker and simpler; the play area, the ground the characters walk along, its top surface seen slightly from above so it has depth and they stand inside it, its front face falling away below it, darkening with depth; and in front of everything, along the bottom edge, a few dark, soft-focus silhouettes (bushes, rocks, roots). A scene without ground, such as space or the open sea, has its own things in these places.";
const ONE_LIGHT =
  "One light for the whole scene, from somewhere it can be seen coming from (the sky, the moon, a fire): everything is lit by it the same way, and each light source lights what's around it.";

/**
 * The caption is trimmed here, once, so the functions in SHOTS can test it for emptiness directly.
 * SHOTS is a constant declared further down: calling this while the module is still loading would
 * throw.
 */
export function snapshotPrompt(
  design: Design,
  look: Look,
  { kind, caption }: Pick<SnapshotShot, "kind" | "caption">,
  { references }: { references?: boolean } = {},
): string {
  const camera = cameraWords(design.style);
  const pitch = pitchOf(design);
  return promptOf([
    `A concept picture for the 2D game "${design.title}"${camera && `, ${camera}`}: what the finished game could look like in one art style. It's an illustration for choosing the look, painted as a polished mock-up, not a sheet of game assets.`,
    pitch && `The game: ${pitch}`,
    SHOTS[kind](design, caption.trim()),
    lookWords(look),
    kind === "title" || kind === "ui" ? uiLook(design) : "",
    references
      ? `Paint it in exactly the style of the attached reference images, as their own artist would: their brushwork, shape language, level of detail, colour and lighting. ${COPY_NOTHING}`
      : "",
    "A wide 16:9 landscape picture, full colour, finished and consistent, as one artist's work. No watermark, no signature, no frame, no captions or notes about the picture.",
  ]);
}

/** What each picture of a look shows. */
const SHOTS: Readonly<Record<SnapshotShot["kind"], (design: Design, caption: string) => string>> = {
  // The world comes from the caption if there is one, else from the pitch in brackets. With
  // neither, the sentence just ends after "world".
  title(design, caption) {
    const pitch = pitchOf(design);
    const world = caption ? `: ${caption}` : pitch && ` (${pitch})`;
    return `The game's title screen: the name "${design.title}" as a logo, and a short menu under it (New game, Continue, Settings, Quit) on the game's own UI panels, over key art of its world${world}. The game's name and the menu are the only text, spelled exactly.`;
  },
  level(design, caption) {
    const place = firstPlace(design);
    const looks = place && plain(place.looks, 240);
    // A caption replaces the place altogether. Otherwise the first described location is used,
    // with its looks if any text is left of them after shortening.
    const where = caption || (place ? `${place.name}${looks && `: ${looks}`}` : "the first level");
    // The foe is sought among at most six cast members. It is only mentioned together with a hero,
    // since it is the hero who faces it.
    const { hero, foe } = roles(design, castOf(design));
    return lineOf([
      `A moment of play, exactly as the game's screen shows it: ${asSentence(where)}`,
      hero ? `The player, ${memberLine(hero)}, in the play area${foe ? `, facing ${memberLine(foe)}` : ""}.` : "",
      `At the game's own scale: the player is about ${playerShare(design)} of the screen's height, and everything else is sized to match.`,
      sideOn(design) ? SIDE_DEPTH : "",
      ONE_LIGHT,
      "No HUD, menus or text over it: only the game's world.",
    ]);
  },
  cast(design, caption) {
    const cast = castOf(design);
    const background = `on a plain neutral background${caption && ` (${caption})`}`;
    // An empty cast still needs a picture, so the prompt asks for a hero and enemies in general
    // and leaves their design to the image model.
    if (cast.length === 0) {
      return `A lineup of the game's hero and its enemies, side by side at the same scale, full body, ${background}. No names or labels.`;
    }
    const members = cast.map((member, index) => `${index + 1}. ${asSentence(memberLine(member))}`).join(" ");
    return `A lineup of the game's cast, side by side at the same scale, full body, each clearly distinct, ${background}: ${members} No names or labels.`;
  },
  ui(design, caption) {
    return `A close look at ${caption || uiFocus(design)}. Only the UI's own words, short and spelled exactly.`;
  },
  moment(design, caption) {
    // Blank parts are dropped before counting, so told[1] is the second part that has text: bodies
    // "A", "", "B" give "B". With fewer than two, the pitch steps in, then the stock phrase.
    const told = design.concept.filter(({ body }) => body.trim());
    const scene = caption || plain(told[1]?.body ?? "", 300) || pitchOf(design) || "its most dramatic moment";
    return `A key scene of the game, framed like a still from it: ${asSentence(scene)}`;
  },
};

/**
 * Guesses from the game's own words which piece of UI is worth a close look. Cards are tested
 * before dialogue, so a card game with dialogue shows a card.
 */
function uiFocus({ concept, mechanics, board }: Design): string {
  const words = [
    ...concept.map(({ body }) => body),
    ...mechanics.map(({ name, description }) => `${name} ${description}`),
    ...board.filter(({ kind }) => kind === "ui").map(({ name }) => name),
  ].join(" ");
  // Named up front because it is used twice: as the default, and as the way out within the card
  // wording when a match on "card" or "deck" was misleading.
  const hud = "the HUD over a bit of play: health, money and the items or abilities in hand, crisp and readable";
  if (/\b(?:cards?|deck)\b/i.test(words)) {
    // Ships have decks, and doors key cards.
    return `one of the game's playing cards, large and centred, with its art, name, cost and numbers, and a few more fanned behind it (or, if it isn't played with cards, ${hud})`;
  }
  if (/\bdialogue|visual novel\b/i.test(words)) {
    return "a dialogue box at the bottom of a scene, a speaker's portrait beside it and two answers to pick from";
  }
  return hud;
}

/**
 * Gives an empty string when the style has no UI settings, so the prompt then says nothing of
 * fonts or panels.
 */
function uiLook({ style }: Design): string {
  const { heading, body, panel } = style.ui ?? {};
  const parts: string[] = [];
  if (heading)
    parts.push(`titles in a ${UI_FONTS[heading].label.toLowerCase()} typeface like ${UI_FONTS[heading].name}`);
  // A body font equal to the heading's isn't mentioned again.
  if (body && body !== heading) parts.push(`text in a ${UI_FONTS[body].label.toLowerCase()} face`);
  if (panel) {
    const { label, blurb } = PANEL_STYLES[panel];
    // The blurb goes into brackets in the middle of a sentence, so its closing full stop is cut
    // off.
    parts.push(`${label.toLowerCase()} panels (${blurb.toLowerCase().replace(/\.$/, "")})`);
  }
  return parts.length > 0 ? `UI: ${parts.join(", ")}.` : "";
}

/** The pictures that go along with a cover, in their order: the game's screenshot or style pictures, then the cast's. */
export type CoverPictures = { screenshot?: boolean; style?: number; cast?: readonly string[] };

export function coverPrompt(design: Design, pictures: CoverPictures = {}, idea = ""): string {
  const { title, style } = design;
  const wish = idea.trim();
  const pitch = pitchOf(design);
  // False whenever the user gave an idea of their own: the picture may then show no hero, and the
  // line on lighting has to speak of "the subject".
  const hero = !wish && playerNode(design);
  return promptOf([
    `Cover art for the 2D game "${title}"${style.camera ? ` (${CAMERAS[style.camera].prompt})` : ""}: the picture on the front of its box and its tile in a game library. One finished key-art illustration that says at a glance what the game is and makes you want to play it.`,
    pitch && `The game: ${pitch}`,
    wish ? `It shows ${asSentence(wish)}` : coverSubject(design),
    `The game's name, "${title}", as its logo across the top: bold lettering made for this game (its shapes, colours and materials), big enough to read on a small thumbnail. Spell it exactly; it's the only text in the picture.`,
    lookWords(style),
    picturesNote(pictures),
    `Lit like key art: one strong light that shapes ${hero ? "the hero" : "the subject"}, the world falling away into atmosphere behind.`,
    "A tall 3:4 portrait picture, full colour, the art filling it edge to edge: flat artwork, not a photo or mock-up of a box, case or poster. One clear focal point and a strong silhouette that still reads small, with the logo clear of faces. No other words, no tagline, no rating or platform badges, no barcode, no studio logos, no border, watermark or signature.",
  ]);
}

function coverSubject(design: Design): string {
  // Three places leave room for two besides the hero. Characters rank before creatures, so two
  // characters crowd out every creature; then there is no foe, and the hero stands beside the
  // first of them.
  const { hero, foe, friend } = roles(design, castOf(design, 3));
  const found = firstPlace(design);
  const looks = found && plain(found.looks, 160);
  const place = found && `${found.name}${looks && ` (${looks})`}`;
  // Decided before any company is chosen, so a game without a hero gets its world and no
  // characters, even if its board has some.
  if (!hero) {
    return `It shows the game's world at its most striking${place ? `: ${place}` : ""}, a scene that says what playing it is like.`;
  }
  const company = foe
    ? `, with ${memberLine(foe)} looming behind them`
    : friend
      ? `, beside ${memberLine(friend)}`
      : "";
  return `It shows the hero, ${memberLine(hero)}, front and centre, in a pose that says what the game is about${company}, in ${place ?? "the game's world"}.`;
}

const ORDINALS = ["first", "second", "third", "fourth", "fifth", "sixth"];

/** What the attached pictures are. No more are named than are sent. */
function picturesNote({ screenshot, style = 0, cast = [] }: CoverPictures): string {
  // How many pictures come before the cast's. A screenshot counts as one and makes the style count
  // irrelevant, so the pictures must really be attached that way for the ordinals to be right.
  const before = screenshot ? 1 : style;
  // The maximum matters: a negative end would make slice count from the back and keep names whose
  // pictures aren't sent.
  const names = cast.slice(0, Math.max(0, MAX_REFERENCES - before));
  let look = "";
  if (screenshot) {
    look =
      "The first attached picture is a screenshot of this game: paint the cover in exactly its art style (its brushwork, shape language, level of detail, colours and light), so it's unmistakably the same game, but as a composed illustration, never a copy of that scene.";
  } else if (style > 0) {
    // The cast's own pictures may follow, whose characters are to be copied.
    const which = style === 1 ? "The first attached picture shows" : `The first ${style} attached pictures show`;
    look = `${which} the game's look: paint the cover in exactly that style, as their own artist would (brushwork, shape language, level of detail, colour and lighting). Never copy ${style === 1 ? "that picture's" : "those pictures'"} characters, creatures, places or content: only the style.`;
  }
  // With 2 style pictures and 3 names, before is 2: first is ORDINALS[2], "third", and last is
  // ORDINALS[4], "fifth", giving "The third to fifth attached pictures". Beyond the sixth, the
  // plain words "next" and "last" take over.
  const [first, last] = [ORDINALS[before] ?? "next", ORDINALS[before + names.length - 1] ?? "last"];
  const all = listed(names);
  const keep = "keep each design exactly (face, outfit, colours, proportions), posed and lit for the cover.";
  // Must come before the sentences below, which need at least one name. Without any pictures this
  // returns an empty string.
  if (names.length === 0) return look;
  if (names.length === 1)
    return `${look} The ${first} attached picture shows ${all} as the game draws them: ${keep}`.trim();
  const range = `${first} ${names.length === 2 ? "and" : "to"} ${last}`;
  // The trim removes the leading space that is left when there is neither a screenshot nor a style
  // picture.
  return `${look} The ${range} attached pictures show ${all} as the game draws them, in that order: ${keep}`.trim();
}
