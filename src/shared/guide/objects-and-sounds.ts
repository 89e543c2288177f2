/** How a game is taken apart into objects, how these are drawn and animated, and how its sounds are made. */
import { animationMethods, videoOnly } from "../brief/animation-methods.ts";
import { MOTION_MOVES } from "../design/records/animation.ts";
import { STANDARD_SOUND_KEYS, STANDARD_SOUND_PROMPTS } from "../design/records/sound.ts";
import { GUIDE_MIN_SECONDS } from "../moves/guided.ts";
import {
  DEFAULT_ARTIST_CENTS,
  DEFAULT_VIDEO_CENTS,
  GUIDED_CENTS_PER_SECOND,
  MUSIC_CENTS,
  priceMark,
  SOUND_CENTS_PER_SECOND,
  VIDEO_TAKES,
} from "../planning/prices.ts";
import { BREAK_DOWN } from "./game.ts";

/**
 * A mark, not an amount, shared by the rig sheet and the concept sheet below, so that both quote
 * the same price for one image with the default artist.
 */
const IMAGE = priceMark(DEFAULT_ARTIST_CENTS.key);
/**
 * The price of one finished clip, all its takes included. It must stay the same product as the one
 * in prices() in game.ts, which quotes a clip in the section on costs.
 */
const CLIP = priceMark(VIDEO_TAKES * DEFAULT_VIDEO_CENTS);
/**
 * The shortest guided clip times the rate for a second: 5 seconds at 3 cents, say, would give a
 * mark for 15. The words "five-second clip" in animationLine are typed by hand and don't follow
 * GUIDE_MIN_SECONDS, so look at both when that number changes.
 */
const GUIDED_CLIP = priceMark(GUIDE_MIN_SECONDS * GUIDED_CENTS_PER_SECOND);

/**
 * One list item, from the kinds of object to how small to cut them. It keeps two fields apart:
 * imagePrompt says how a thing looks, description how it plays. The later line on mechanics builds
 * on that split, since a change to how something plays never puts its concept out of date.
 * BREAK_DOWN comes last, so the explanation is read before the instruction to start the list.
 */
const BREAKING_DOWN = [
  "- Objects: a game is made of many small objects, the building blocks of its levels and screens. A single room already takes floor textures (one or two), wall pieces (from above: a piece of back wall seen face-on, 1 cell by 2 or 3, and a 1x1 top for side and front walls), a doorway and several props.",
  'Kinds: tile (grid pieces: floors, walls, doorways, stairs, water; with their footprint in cells, floors usually 2x2 so that one sees the repeat less; whether solid; and tiling: "floor" for what fills the ground, "piece" for blocks, "marking" for paint on the floor such as bay lines, arrows and lettering, drawn as paint alone); prop (what stands in the world: pillars, furniture, signs, switches, save points); item (pickups); character and creature; ui (dialogue box, buttons, icons, bars); effect; vehicle.',
  "Looks like (imagePrompt): one or two plain sentences with the few large shapes, the main colour and what is odd about it, in the shape language of the reference if the game follows one (get_reference, under look). No illustration brief: the style decides how it is drawn.",
  "How it plays (description): what it is and does, in words: the player's movement, attacks and controls, an enemy's movement and fighting, an item's use.",
  "Animations: characters and creatures get those that their mechanics need. A player seen from the side has idle, run, jump, fall, land, attack (if it fights), hurt and death, each its own: a walk used as a run makes the feet slide. The game's code plays each when it applies.",
  "Cut pieces as small as they can be reused: a wall section, not a wall; a door, not a room.",
  BREAK_DOWN,
].join(" ");

/**
 * Goes into the guide only where rigs are among the methods, so nothing outside this text should
 * count on the reader having seen it. The two leading spaces make it a continuation of the Objects
 * item, and the guide test looks for its label "Rigs:" to tell whether it is there. The count of
 * seven body plans is typed beside their names, so a new plan changes both. Front and back moves
 * are mentioned apart from the side ones because a top-down character has its own for each facing.
 */
const RIGS = [
  "  Rigs: side-view characters and creatures, except in pixel art, are cut-out rigs: drawn once as parts (head, body, limbs, cloak, wings, weapon) that the game poses, so that motion is smooth and the character never changes between frames.",
  `generate_animations or generate_rig draws the parts on one sheet (${IMAGE} with the default artist; view_object has the real price) and fits one of seven body plans with all its moves: biped (people), cloaked (a cloak over short legs), brute (a heavy body and a weapon arm), crawler (a shell on six legs), flyer (body and wings), quadruped, solid (one piece: slimes, ghosts). Parts belong to the rig and are no objects; what is drawn in a hand becomes a hand part.`,
  "The parts are found in the object's own image, which is the rest pose (view_object tells how well it fits). fit_rig fits them again or changes the plan, free; the user moves parts, pivots, sizes and order by hand under the rig's Details. set_rig edits parts and motion (a custom rig moves its parts by their roles until it has moves of its own; defaults fills in missing ones), set_rig_animation adds or edits a move as poses at times, view_object shows them.",
  "Top-down and isometric characters are rigs too. Their concept is a sheet of three views, from which the parts are drawn from the side, front and back, so that they walk every way and every move is free; front and back have moves of their own (set_rig_animation facing).",
  "Pixel art, and characters with drawn frames, keep drawn frames unless changed: remove_stage rig or update_object animateBy frames leaves rigs, add_stage rig enters them. A rigged pixel-art character has its moves rendered as crisp frames in its sprite's colours.",
].join(" ");

/**
 * Shared by both versions of animationLine, so the advice on motion is the same whether video is
 * one choice among several or the only one. The two examples after "calm sentence" are read by the
 * guide test and put through animationWordProblems, the first as a looping idle and the second as
 * an attack that doesn't loop. Keep that phrase, the brackets and the quotes around them, and
 * choose new examples that the check accepts.
 */
const ANIMATION_SHAPES = [
  "Motion is natural and smooth, and each kind has its shape: an idle breathes and comes back to its first pose; an attack winds up, strikes (a hit event on the frame where it lands) and recovers; a hurt is a flinch; a death plays out; a jump clip includes the way down and the landing, from which fall and land are cut, free.",
  "All begin and end on one pose, so that changing between them never jumps, and a character that holds things keeps the mark of its hand, so that held items follow the arm.",
  'Name and description say what the clip shows, in a short, physical and calm sentence ("breathes slowly, shoulders rising a little", "one step forward and a downward slash"), never bouncy, brisk or energetic: clips overdo such words into goofiness. loop says whether it repeats.',
  "Video models have learned from 3D and live footage and tend to give flat art soft, round shading in motion.",
].join(" ");

/**
 * Chooses between two texts with different labels. With video alone the line begins "Animation:",
 * as the one way there is; with rig or frames beside video it begins "Video animation:", as an
 * option next to the others.
 */
function animationLine(isVideoOnly: boolean): string {
  // Here video is an extra: the object has to be moved to it with update_object before
  // generate_animations makes clips. The text therefore also says when to prefer drawn frames or a
  // rig, which the other version can't suggest.
  if (!isVideoOnly) {
    return [
      `  Video animation: update_object animateBy video moves an object to animations made from video; generate_animations then makes a clip an animation (${CLIP} with the default video model, a minute or two each), for a top-down character one a direction. It suits painted and softly shaded styles best.`,
      ANIMATION_SHAPES,
      "For flat ink, line art or pixel art, warn the user before you offer it, and prefer drawn frames or a rig. Offer video for main characters and creatures when the user wants richer animation; it costs more than drawn frames, so ask first.",
    ].join(" ");
  }
  // Tells the agent outright not to offer rigs or drawn frames, since other tools and texts may
  // still speak of them. The names of the guided moves come from MOTION_MOVES, so a move added
  // there appears here without an edit. Two prices stand side by side: CLIP for a plain clip in
  // one direction, GUIDED_CLIP for a guided one that covers all directions together.
  return [
    `  Animation: objects animate from video clips only for now; rigs and drawn frames are off, so don't offer them. generate_animations makes a clip an animation (${CLIP}, about a minute each), seen from above one a direction: front, side and back.`,
    `Common moves of characters are guided: motion-captured and fitted to the body, a five-second clip a move (two short ones may share one) for all directions together (${GUIDED_CLIP}). The moves: ${MOTION_MOVES.join(", ")}. Name one (move) where the animation's name leaves it open: a boxer's attack is a punch. Creatures that aren't humanoid, and moves without a capture, get plain clips.`,
    ANIMATION_SHAPES,
    "Tell the user so when the game is flat ink, line art or pixel art. Every clip is paid: ask first.",
  ].join(" ");
}

/**
 * The methods decide two things here: whether the rig text is included, and which version of the
 * animation line is used. Everything else is the same for all sets. For rig and video, for
 * example, the result has both "Rigs:" and "Video animation:"; for frames and video only the
 * latter. Without an argument the methods in force at the time of the call are used.
 */
export function guideObjectsSection(methods = animationMethods()): string {
  // Each entry becomes one line, the first with a dash and the rest indented under it. The rig
  // text is spread from a list so that leaving it out adds no entry at all. An empty string in its
  // place would leave a blank line, which designGuide's readers take for the end of a block, and
  // the lines after it would be cut off from their heading.
  return [
    BREAKING_DOWN,
    "  Mechanics and blueprints: an object's mechanics are numbers made from its How it plays. Set them yourself, free, in the game's units: its own (health, damage, speed, ranges, timings) with write_mechanic and object, the player's movement and abilities with set_scale, the Story character it plays with write_character and object. view_object and get_entity show the blueprint: its stages, what is out of date or missing, and each fix with its tool and price. When you change how an object looks, say which concepts went out of date and what redrawing costs; redraw only when asked, or call keep_as_is when the user is happy with the old one. How it plays never puts a concept out of date.",
    "  Sizes are in cells: each object has its height on screen, a cell being one ground tile. The player 2 to 3 from the side, 1.5 to 2 from above; items 1 at most; props as they are in life; enemies beside the player, over twice its height only for bosses and giants. size, in pixels, is for ui objects alone, which lie on the screen. Without cells an object gets the usual height of its kind. The player's height is the scale's (set_scale): resizing the player changes it.",
    `  Concept sheets: a character or creature gets its sheet before its first sprite (draw_concept_sheet, ${IMAGE}): front, three-quarter, side and back in the game's look. Show it (view_object); concept and animations are then drawn from the approved sheet, so that they agree. If the look is wrong, redraw the sheet, not the sprite.`,
    '  Hands: a character whose held things change in play (a hotbar, found weapons) is drawn with empty hands, the default, and each thing is an item of its own with held (swing, thrust, aim, hold, throw), which the game\'s code puts into the hand. A weapon that is always there may be part of the drawing (hands: drawn). Animations show body and arms, never the item, and one "use" animation serves all items.',
    ...(methods.includes("rig") ? [RIGS] : []),
    animationLine(videoOnly(methods)),
    "  Backgrounds: objects of format background have a depth in backdrop: sky, far, mid, near (layers behind a side view, paler and hazier with distance), under (beneath a map seen from above), stage (a front view). No ground to walk on, platforms or props in them. They are drawn like any object, and the game's code stacks them behind play with a Parallax2D for each depth, slower the farther away.",
  ].join("\n");
}

/**
 * Builds its lists from the standard sounds at each call, so a key added to that table reaches the
 * guide without a change here. It needs no animation methods. The same text is the audio topic and
 * one entry of the workspace list.
 */
export function guideAudioSection(): string {
  // The bare keys go into the first line, as the sounds to write first.
  const keys = STANDARD_SOUND_KEYS.join(", ");
  // The same keys in the same order, each with its prompt in brackets and quotes, as starting
  // points for the agent's own wording. A key without an entry in STANDARD_SOUND_PROMPTS would
  // show up as "undefined" in the text, which the guide test looks for.
  const prompts = STANDARD_SOUND_KEYS.map((key) => `${key} ("${STANDARD_SOUND_PROMPTS[key]}")`).join(", ");
  // Three lines come out: what to write, how to make it, and when it plays. The middle one is a
  // list of its own, joined by spaces, so that its four pieces stay on one line. An effect is
  // quoted at one and a half times the rate for a second, so a rate of 2 cents would be marked as
  // 3; music has one price for a track, whatever its length.
  return [
    `- Sounds (the Library's Sounds page): the game's code plays a sound by its key, such as jump, door_creak, rat_bite or cave_music (res://data/sounds.json has each one's file, volume and looping). Most games use the standard ones, so write these first: ${keys}. Then one for everything else that needs it: each weapon and spell, each enemy's attack and death, a boss's roar, doors, switches, shops, menus, and music for the title, every area and the bosses.`,
    [
      `  Making them: write_sounds with a prompt, then generate_sounds with the keys. Zint makes effects and ambience (${priceMark(SOUND_CENTS_PER_SECOND * 1.5)} an effect), Murl makes music that loops on the beat (${priceMark(MUSIC_CENTS)} a track); the user pays, and every call is a new take.`,
      'An effect\'s prompt is the sound itself, concretely and in the game\'s style: source, material and size, action, space ("a heavy iron gate slams shut in a stone hall", "an 8-bit coin pickup, two quick rising notes").',
      "A track's prompt is genre, instruments, mood, tempo in BPM and where it plays (\"slow harp and low strings, uneasy, 70 BPM, a flooded cave\"): music, not story, since words of fighting or blood can set off Murl's filter.",
      `Prompts to start from: ${prompts}. The user can also upload files of their own, in the sound's inspector.`,
    ].join(" "),
    "  When sounds play is up to the game's code (music crossfades between areas, an animation's sound events fire on their frames). Before you make many, say what they cost.",
  ].join("\n");
}
