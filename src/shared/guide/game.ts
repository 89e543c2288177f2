/** The world on the Story tab, the game that comes of it, and what things cost. */
import { animationMethods } from "../brief/animation-methods.ts";
import { SHEET_PIECES } from "../planning/concepts.ts";
import { DEFAULT_ARTIST_CENTS, DEFAULT_VIDEO_CENTS, priceMark, VIDEO_TAKES } from "../planning/prices.ts";

/** The Story step. */
const MCP_STEP = [
  "It comes first, before the rest of the Game document and before anything is made:",
  "the player character (write_character with role player: in bio who they are and how they speak, looks, the Details panel with the Goal, Personality, Backstory, and as parent the place they belong to, which must exist by then) and the people they meet;",
  "then the creatures (each with a Behaviour panel, how it acts, from which its mechanics follow), the places and the items (write_lore), each with looks, a parent and panels, from the user's words and your own decisions.",
  "Everything else (the Game document, objects, art, dialogue, code) is made from that world.",
  'A game without a world (an abstract puzzle without characters or creatures) says "None" in its World and story part.',
].join(" ");

/**
 * The inner pieces are joined by spaces into one long list item, and the outer join puts the
 * dialogue line under it as a continuation with two leading spaces. Keep those two openings and
 * add no empty line: designGuide separates its blocks by blank lines, and the guide test wants
 * list lines to start with a dash or exactly two spaces. MCP_STEP sits inside the item, so what it
 * says about the first step reaches the reader together with the tools that carry it out.
 */
const STORY = [
  [
    "- Story (the Story tab): the world's bible, built from modules. Characters are written with write_character (bio for who they are, looks for how they look, parent for where they live or belong, object for the object that plays them), everything else with write_lore and its kind: creatures, locations of any size (from a world or kingdom down to a shop, a room or a dungeon), items, factions, cultures, religions, philosophies, magic, maps, timeline events (when) and lore (myths, legends, languages).",
    'type is the user\'s own word for it ("Kingdom", "Tavern", "Thieves\' guild"), parent what contains it: a shop and a guild in their city, the city in its kingdom, so that the world is a tree.',
    "An element is a page of panels that begins with its module's template (a character's Details, Personality, Relationships and Backstory; a religion's Deities, Beliefs, Rituals and holidays). What the user tells you goes into the panel it belongs to (panels, by title), links panels tie elements together (a guild's Members, a religion's Deities), and what fits nowhere gets a new panel.",
    "The user draws each element's concept art there, after the moodboard and what it is part of, from its looks: so write looks concretely (shapes, materials, colours, light, clothes).",
    "Then they send it to the Library: characters, creatures and items become objects (the art of the first two is their concept sheet), a location the pieces it consists of; the rest stays knowledge for the game.",
    "The Game document's World and story part is a summary; the Story tab is the world itself. The design names only the characters: read_content of kind lore lists the other entries.",
    MCP_STEP,
    "When the user tells you more of the world, add it in the same way, and don't draw for them.",
  ].join(" "),
  "  Dialogue and the game's other texts live in the game's own files, written from the Story's entries and played by the game's code (read_skill dialogue).",
].join("\n");

/**
 * Serves both the workspace part of the whole guide and the story topic by itself, so the text has
 * to make sense without its neighbours. It takes no animation methods, since nothing in it depends
 * on them.
 */
export function guideStorySection(): string {
  return STORY;
}

/**
 * Four list items, one a line, in the order of the work: test with run_game, play live, write the
 * code, finish. The last one lists the grounds on which finish_request refuses, so that the agent
 * can meet them before it calls; if those conditions change, this wording has to change with them.
 */
const GAME = [
  "- Game: it is yours from start to finish. Play it yourself with run_game, which runs off the user's screen and without sound, takes screenshots that you see, and returns a playtest report of the problems in the sound (music dropouts, short loops, silent keys, clipping), the screen (black bars, anything off it or cut off, at three shapes) and the level (lights that never light, stutter, errors). Read the report and the pictures, and fix what they show in the art, the sound, the design or the code; check_game compiles the code, and run_game plays it again.",
  "- To play as a player does (menus, a whole level or day, a talk), play it live: play_start, then play_do, one move at a time (a click on a thing by its name, a key, a drag). You see the screen after every move, and the game waits while you think. Judge as you go, then play_stop, and tell the user what you played and what went wrong. After a fix, play_start from the last session comes back to the same spot.",
  "- You write the game's code yourself with the file tools; the first of them prepares the project. Before your first code in a game read get_guide build (the programmer's guide) and the skills for what you are about to write, and read the design as you need it (get_design, get_entity). Before you design or write a system (camera, movement, combat, enemy AI, rooms and levels, light), search_wiki for what makes it work in shipped games, the reference game's own if there is one, and use their numbers and rules where they fit.",
  "- When the request is done and checked, call finish_request: if the code or the game's content changed, it runs the final check and exports the game, so that the Play tab has what you made. It refuses, and says what is left, when code hasn't been played since it changed, when the last playtest found something that breaks the game, when art hasn't been looked at (in the game, if it has code), and when you changed code in a game whose document has no Signature section: then ask the user what the player does only here, and write it in their words; told to just go, write what the game already has.",
].join("\n");

/**
 * The build topic puts this text in front of the programmer's instructions, with a blank line
 * between, and the whole guide uses it as the last entry under the workspace heading.
 */
export function gameSection(): string {
  return GAME;
}

/**
 * Gives a sentence without its beginning: costsSection ends the piece before it with a colon,
 * which is why this one may open with a price. The amounts are marks that pricedText turns into
 * words later, so no number of cents is fixed in the text.
 */
function prices(methods = animationMethods()): string {
  // Drawn frames win when they are among the methods, even beside video: frames and video quote a
  // strip, while rig and video quote a clip. A clip's price covers VIDEO_TAKES takes, so at 2
  // takes of 4 cents each the mark would stand for 8. CLIP in objects-and-sounds.ts is the same
  // product, and the two must stay equal or the guide names two prices for one clip.
  const animation = methods.includes("frames")
    ? `frames ${priceMark(DEFAULT_ARTIST_CENTS.low)} a strip`
    : `an animation ${priceMark(VIDEO_TAKES * DEFAULT_VIDEO_CENTS)} a video clip`;
  // The sheet's capacity comes from SHEET_PIECES, so the sentence follows the planner when that
  // number changes. The exceptions after it are typed by hand and don't.
  return `${priceMark(DEFAULT_ARTIST_CENTS.key)} is the price of an image with the default artist (the user may pick a dearer one; view_object and get_entity give each object's real price); a sheet holds up to ${SHEET_PIECES} pieces for the price of one image, but an object with a style of its own, a top-down character's sheet and a background each take one to themselves; ${animation}.`;
}

/**
 * Defines what counts as consent to spend the user's money. It has to agree with the rule in
 * opening.ts for a user who says to just go, which also has the art made without another question.
 */
const AGREE =
  'Make images when the user asks or agrees, and offer them when new objects have none. "Just go", "make it", "let\'s go", "do it", "keep going" and "surprise me" all agree: then make the art that the next step lacks without asking again (the game\'s screenshot, the first level\'s concepts, the player\'s animations, then the sounds) and say what it cost.';

/**
 * The same order as steps 3 and 4 of the workflow in opening.ts. The rule to redraw only when
 * asked comes back in guideObjectsSection, so a change to it belongs in both places.
 */
const ART_RULES =
  "First the style with its screenshot, then the concepts, then the animations. Nothing out of date is redrawn by itself: say what is, and what redrawing costs, and redraw only when asked.";

/**
 * The methods can be passed in to get the text for another set, as the guide test does; guide.ts
 * passes none. MCP_INSTRUCTIONS is built once, when guide.ts loads, and keeps the wording of that
 * moment, while getGuide("workflow") works the text out again at each call.
 */
export function costsSection(methods = animationMethods()): string {
  // Joined by spaces, so the five pieces form a single list item and only the first carries the
  // dash. A line break inside one of them would start a line that the guide test rejects unless it
  // is indented.
  return [
    "- What the studio's models make (pictures, animations, sounds, music) is what costs the user money, from their account:",
    prices(methods),
    AGREE,
    ART_RULES,
    "Image tools return within a minute, and wait_for_art waits for what is still being made. Everything else you do here is free.",
  ].join(" ");
}

/**
 * Closes the whole guide, being the last entry of its last block.
 */
const LAST =
  "- Look before you judge: view_style shows the style references, view_object an object's art, animations and blueprint, run_game the game as it plays, get_selection what the user has selected; get_design has the whole design, with every object's id.";

/**
 * A function like its neighbours, because guide.ts builds its blocks from lists of functions that
 * it calls in order.
 */
export function lastSection(): string {
  return LAST;
}

/** How the objects step starts. */
export const BREAK_DOWN =
  "Begin the objects step with break_down_game: its checklist names every kind of piece that the game needs, beside what it has. Add all that is missing with add_objects (30 to 60 objects in all is usual), then go through the list with the user.";
