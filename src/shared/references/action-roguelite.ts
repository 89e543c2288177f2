/*
 * Describes a side-view action roguelite as plain data: its look, camera, movement, combat,
 * interface, levels, and how well the engine supports what it needs. Nothing is computed here
 * except the page paths, which get a common prefix, and the support list, which `rows` expands
 * from short tuples grouped by area. The parts lean on each other: distances follow from the pixel
 * sizes under `look`, and several values in `juice`, `area` and `widgets` repeat in numbers what
 * the prose beside them says. Whoever changes one of them has to change its counterpart by hand.
 */
import type { z } from "zod";
import type { GameReference, Support } from "./reference.ts";

/**
 * A short form of `Support` without its area, which `rows` adds. The order matters: feature and
 * how are both strings, so swapping them would still compile.
 */
type Row = [feature: string, how: string, status?: Support["status"]];

/**
 * Turns the tuples of one area into full entries, in the same order. A row without a third element
 * counts as "supported", so a gap must be marked "partial" or "missing" explicitly: ["Double
 * jump", "a counter that is_on_floor resets"] under "movement" becomes an entry with that area and
 * the status "supported".
 */
function rows(area: Support["area"], list: readonly Row[]): Support[] {
  return list.map(([feature, how, status = "supported"]) => ({ feature, area, status, how }));
}

/**
 * Typed as the schema's input, so this is the form before parsing. The figures hang together: the
 * player is 54 pixels high and a tile 24, so 1 ph is 54 / 24 = 2.25 cells. The view is 640 / 54 =
 * 11.85 ph wide and 360 / 54 = 6.67 high, and running at 4.4 ph/s makes 4.4 × 2.25 = 9.9 cells a
 * second. A change to `playerHeight` or `tile` therefore touches the camera, the movement and
 * their notes. In `juice`, `look_ahead`, `fall_look` and `combat_cells` are the 4.2, 2.3 and 5.8
 * cells of the camera notes, not ph.
 */
export const ACTION_ROGUELITE_1: z.input<typeof GameReference> = {
  id: "action-roguelite-1",
  name: "Action roguelite 1",
  genre: "side-view action roguelite (levels rebuilt every run from hand-made rooms; fast melee combat)",
  angle: "side",
  wiki: "genres/action-roguelite/1",
  was: { id: "cinderwake-bastion", name: "Cinderwake Bastion" },
  source: {
    pages: [
      "README.md",
      "units.md",
      "player.md",
      "combat.md",
      "weapons.md",
      "enemy-ai.md",
      "enemies.md",
      "bosses.md",
      "level-generation.md",
      "levels.md",
      "rooms.md",
      "presentation.md",
      "lighting-and-effects.md",
      "interface-and-systems.md",
      "progression.md",
      "items.md",
      "affixes.md",
      "tuning.md",
    ].map((page) => `genres/action-roguelite/1/${page}`),
    notes:
      "The wiki has no frame counts of hits, no fonts, no button prompts and no music, so these are left out here rather than guessed.",
  },
  summary:
    "A side-view run through a doomed fortress that is different every time. The player is quick, light and never stuck: every button answers at once, a roll cancels nearly anything, and a fight is over in seconds, won or lost by reading one wind-up. Death costs the whole run but never the evening: something small was unlocked, the start is two seconds away, and the next build is already tempting.",
  pillars: [
    "Control first: the hero reaches full speed in 0.3 s, stops in 0.1 s and can roll out of an attack, so a hit taken is always the player's own mistake.",
    "Readable danger: every enemy shows its attack half a second or more before it lands, in a pose that can be told apart at 54 pixels.",
    "Momentum: rooms are crossed at 4.4 body heights a second, and doors, ladders and ledges never make the player wait.",
    "Builds, not levels: one of 3 stats is chosen at a time, and two weapons and two skills that feed each other matter more than any number.",
    "Loss that pays: a run lasts 30 to 60 minutes, and what was banked between areas stays for good.",
  ],
  look: {
    direction:
      "Dark-fantasy pixel art of big, dark shapes with a few saturated accents, so that every figure reads at a glance against a hazy distance. Forms are modelled in three or four tones with cool shadows and warm lit planes, edges are crisp, and detail gathers where the eye should go while large surfaces stay calm. Colour tells the place: each area keeps to one hue for its air and shadows and one opposite hue for what glows. Old stone, iron, rope and cloth, worn and overgrown, a little grotesque and never gory.",
    preset: "pixel-hd",
    pixel: {
      screenHeight: 360,
      playerHeight: 54,
      tile: 24,
      onTop: "Text, the HUD, light cones and soft fog are drawn over it at full screen resolution.",
    },
    palette: [
      { role: "first area, flooded vaults (ambient, shadow, fog)", colors: ["#4a7f96", "#12283a", "#7fb0b8"] },
      { role: "second area, overgrown ramparts (ambient, shadow, fog)", colors: ["#8f9a55", "#24301f", "#c9c48a"] },
      { role: "third area, the burning spire (ambient, shadow)", colors: ["#a6566b", "#2b1531"] },
      {
        role: "lights (torch, lamp, crystal, poison, magic)",
        colors: ["#ff9a3d", "#ffd584", "#62dcff", "#a4f55a", "#ff5aa5"],
      },
      { role: "item stats (force, cunning, endurance)", colors: ["#d9483f", "#8e5fd8", "#41b06e"] },
      { role: "currencies (coins, shards)", colors: ["#f4c445", "#4fd3c4"] },
    ],
    lighting: [
      "The area's ambient colour darkens everything; only placed lights bring back the true colours.",
      "One soft light from the upper left shapes every figure, so that its lit edge stands clear of the wall behind.",
      "Torches and lamps are small and warm, 3 to 5 cells wide, and flicker by about a tenth.",
      "What can be picked up, opened or used gives off a little light of its own.",
      "The ground and walls near the player stay almost black, which frames the room and makes the cast stand out.",
      "Enemies about to strike and shots in the air are brighter than anything around them.",
    ],
    depth: [
      "A flat sky or cavern colour with one large landmark in it.",
      "Distant architecture in two tones, faded far into the fog colour.",
      "The room's back wall: arches, windows, chains and roots, darker and softer than the play plane.",
      "The play plane: ground, platforms, doors, the cast and everything that can be touched.",
      "A few black shapes close to the camera (a beam, a grate, leaves) that pass faster than the ground.",
    ],
    characters:
      "A lean figure with a small head, long limbs and one bold shape that marks it from afar: a hood, a scarf, a horned helmet. Dark clothes in two close tones, one bright accent near the head or hands. Weight forward, knees bent, ready to move.",
    enemies:
      "One idea each, pushed far: huge arms on a small body, a shell with legs, a robe with nothing in it. The silhouette says how it attacks, and the weapon or limb that strikes is its largest and lightest part. Sickly skin, rusted metal, glowing eyes or wounds in a single accent colour.",
    terrain:
      "Large worn stone blocks and packed earth, nearly black inside and lighter only along the walkable top edge, which is broken by moss, bones and loose bricks. Big calm shapes, little texture, no bright colours.",
    props:
      "Sturdy handmade things of wood, iron and cloth, a little oversized, with thick edges and one readable purpose: a barrel, a chest, a lever, a cage. Worn corners, two or three tones, an accent only on what can be used.",
    effects: [
      "Slashes are single wide crescents, white at the edge and coloured inside, gone in a few frames.",
      "Hits throw a burst of short sharp sparks in the direction of the blow.",
      "A dying enemy bursts into chunky pieces that bounce and fade.",
      "Fire, poison and frost are drawn as a few large flat shapes in one colour with a light core.",
      "Dust puffs up in small round clouds where feet land or slide.",
      "Healing and unlocked things rise in thin bright motes.",
    ],
    backgrounds:
      "Towering ruined architecture in layers that fade into coloured fog, each layer two or three flat tones, with one distant landmark and no small detail that could be taken for a platform.",
    areas: [
      "Each area has its own hue for air, shadow and fog, so that a screenshot shows at once how far a run has come.",
      "Light grows rarer with depth: open windows and torches at first, then lamps far apart, at last only what glows by itself.",
    ],
    area: {
      darkness: 1,
      ambient: "#4a7f96",
      fog: "#12283a",
      light_angle: -45,
      shadow: "#12283a",
      silhouette: 0.85,
    },
  },
  camera: {
    width: { value: 11.85, unit: "ph", how: "exact", note: "640 game pixels, 26.7 cells" },
    height: { value: 6.67, unit: "ph", how: "exact", note: "360 game pixels, 15 cells" },
    playerAt: { x: 0.34, y: 0.52 },
    notes: [
      "It follows softly, closing about four fifths of the distance in 0.4 s, and never lags so far that the player nears an edge.",
      "Running moves the view 4.2 cells ahead, so there is always more to see in front than behind; turning back swings it over in about half a second.",
      "A long fall moves it 2.3 cells down, so that the landing is seen before it comes.",
      "In a fight it leans toward the enemies within 5.8 cells and keeps them and the player on screen.",
      "It stops at the level's edges and at walls, and shakes briefly only for heavy blows.",
    ],
  },
  movement: {
    run: { value: 4.4, unit: "ph/s", how: "exact", note: "9.9 cells a second" },
    jumpHeight: {
      value: 0.79,
      unit: "ph",
      how: "exact",
      note: "1.8 cells with the button held; the second jump adds as much",
    },
    jumpDistance: {
      value: 2.3,
      unit: "ph",
      how: "inferred",
      note: "a single running jump, from run speed and time in the air",
    },
    timeToApex: { value: 0.23, unit: "s", how: "exact", note: "short and snappy: gravity is strong" },
    abilities: [
      {
        kind: "air_jump",
        name: "Double jump",
        note: "one more jump in the air from the start, as high as the first, also after walking off a ledge",
      },
      {
        kind: "roll",
        name: "Roll",
        note: "nothing can hit the player during it; it passes through enemies and breaks off an attack",
        value: { value: 2.4, unit: "ph", how: "inferred", note: "its speed over its 0.4 s" },
      },
      {
        kind: "ledge_grab",
        name: "Ledge grab",
        note: "a jump that falls just short catches the edge and pulls the player up at once",
      },
    ],
    feel: [
      {
        key: "coyote",
        value: 0.12,
        unit: "s",
        how: "exact",
        note: "a jump still counts this long after leaving a ledge",
      },
      { key: "accel_time", value: 0.3, unit: "s", how: "inferred", note: "from standing to full speed" },
      { key: "decel_time", value: 0.1, unit: "s", how: "exact", note: "from full speed to standing" },
      {
        key: "jump_cut",
        value: 2.7,
        unit: "x",
        how: "inferred",
        note: "gravity while rising with the button let go, for short hops",
      },
      { key: "roll_time", value: 0.4, unit: "s", how: "exact" },
      { key: "roll_cooldown", value: 0.37, unit: "s", how: "exact" },
      { key: "ledge_grab", value: 0.9, unit: "ph", how: "inferred", note: "how far below the edge the feet may be" },
      {
        key: "landing_lock_height",
        value: 5.3,
        unit: "ph",
        how: "exact",
        note: "falls from higher than this end in a crouch",
      },
      { key: "landing_lock", value: 1, unit: "s", how: "exact" },
    ],
    notes: [
      "Steering in the air is as strong as on the ground.",
      "A press of jump, roll or attack just before it is possible is kept and done as soon as it is.",
      "Holding down drops through thin platforms; in the air it slams to the ground.",
      "Ladders and ropes are climbed at nearly run speed and left by jumping.",
      "There is no damage from falling, only the short crouch after a very long drop.",
    ],
  },
  combat: {
    loop: "See the wind-up, roll through or block it, strike while the enemy recovers, and leave before its friends arrive. Common enemies fall in two to four blows; a full clear of a room takes five to fifteen seconds. Quick kills in a row make the player a little faster, which rewards going on over waiting.",
    weapons: [
      "Two weapons (one may be a bow or a shield) and two skills with a recharge time, swapped freely for what is found.",
      "A melee weapon strikes in a chain of three or four blows: each is a little stronger, and the last one is slow, wide and staggers.",
      "Most weapons hit for extra damage under one condition (from behind, on burning enemies, just after a roll), and good builds set up each other's conditions.",
    ],
    feedback: [
      {
        what: "A hit",
        note: "the game holds still for a moment, the enemy flashes white and slides back, sparks fly along the blow, and the damage jumps up as a number",
      },
      { what: "A critical hit", note: "a larger yellow number, a deeper sound and a short shake" },
      {
        what: "A kill",
        note: "the enemy bursts apart in the direction of the blow, and coins spring out and fly to the player",
      },
      {
        what: "Being hurt",
        note: "the screen's edges flash red, the lost health stays visible as a lighter strip, and hitting back quickly wins part of it back",
      },
    ],
    enemies: [
      "Each kind has one or two attacks with a clear wind-up and a recovery that leaves it open; nobody attacks from off screen.",
      "They notice the player within about a screen, chase along their own platform, and the stronger ones follow by jumping or teleporting.",
      "Rooms mix roles (a fighter in front, a shooter behind, a flyer above), and a rare elite with a coloured glow guards better loot.",
    ],
    juice: {
      numbers: "all",
      camera_smoothing: 4,
      look_ahead: 4.2,
      fall_look: 2.3,
      fall_speed: 7.5,
      combat_lean: 0.4,
      combat_cells: 5.8,
      poi: 0.5,
      wall_lean: 1,
      land_dust: true,
    },
  },
  hud: {
    style:
      "Small, flat and in the corners: what keeps the player alive at the bottom left, what the run has brought at the top right, and nothing over the middle of the screen. It is drawn at full resolution over the pixel art, dark plates with light numbers.",
    elements: [
      {
        what: "Health bar",
        where: "bottom left",
        look: "a wide green bar with the numbers on it and a lighter strip for health just lost",
      },
      {
        what: "Healing flask",
        where: "bottom left, beside the health",
        look: "a round bottle icon with its charges left",
      },
      {
        what: "Weapons and skills",
        where: "bottom left, above the health",
        look: "four square slots with the item, its button and a dark sweep while it recharges",
      },
      {
        what: "Coins and shards",
        where: "top right",
        look: "a small icon and a number each, which counts up and swells when something is added",
      },
      {
        what: "Minimap",
        where: "top right",
        look: "rooms already seen as thin outlines, with doors, shops and exits marked",
      },
      { what: "Run time", where: "top right, under the map", look: "small grey digits" },
    ],
    widgets: {
      health: { anchor: "bottom_left", numbers: true },
      currencies: { anchor: "top_right" },
      timer: { anchor: "top_right" },
      minimap: { anchor: "top_right" },
      loadout: { anchor: "bottom_left" },
    },
  },
  ui: {
    panels:
      "Dark, slightly transparent plates with a thin lighter border and square corners; the chosen row is filled with the accent colour, and an item's panel has a strip in the colour of its stat.",
    colors: [
      { role: "panel", color: "#161b26" },
      { role: "border", color: "#46536a" },
      { role: "text", color: "#e9e4d6" },
      { role: "faint text", color: "#8e97a6" },
      { role: "chosen row", color: "#e0a13a" },
      { role: "health", color: "#5cc15a" },
      { role: "lost health", color: "#e8d27a" },
      { role: "danger", color: "#e2453c" },
      { role: "better than what is worn", color: "#6fd672" },
      { role: "cursed item", color: "#b04fc4" },
    ],
  },
  screens: [
    {
      id: "title",
      name: "Title menu",
      layout:
        "the fortress at night, slowly drifting, the title in the upper third and a short list at the lower left: continue, new run, options, quit",
    },
    {
      id: "pause",
      name: "Pause menu",
      layout:
        "the game darkened behind three pages side by side: what is worn with its effects, the map of the area, and what is unlocked for good",
    },
    {
      id: "options",
      name: "Options",
      layout:
        "one column of rows with the value at the right (sound, screen, controls, help for the eyes and hands), changed without leaving the row",
    },
    {
      id: "stat",
      name: "Stat choice",
      layout:
        "three tall cards in the three stat colours, each with the new value, the health it adds and the worn items it makes stronger; one press chooses",
    },
    {
      id: "stop",
      name: "The stop between areas",
      layout:
        "a quiet, safe corridor walked through: a figure who takes shards to unlock items for all later runs, a refill of the flask, a choice of one lasting bonus, and the door to the next area",
    },
  ],
  flow: [
    "Start with a plain sword and choose a bow or a shield, standing in the same small cell as every time.",
    "Cross an area: fight or avoid what is there, look for weapons, stat scrolls and side rooms, find one of its exits.",
    "Stop between areas: bank the shards for lasting unlocks, refill the flask, choose a bonus.",
    "Beat a boss every second or third area; it opens new paths and hurts enough to test the build.",
    "Die or win, see what the run brought, and start again with more kinds of items in the pool.",
  ],
  systems: [
    {
      name: "Stats",
      what: "three stats, each raised by scrolls; a weapon's damage grows with the stat of its colour, and health with all three",
    },
    {
      name: "Item effects",
      what: "weapons carry one to three random effects, chosen so that items of one colour tend to work together",
    },
    {
      name: "Two currencies",
      what: "coins are spent in the run's shops and lost at death; shards are banked between areas for lasting unlocks",
    },
    {
      name: "Timed doors",
      what: "a few rich rooms stay open only for a quick run, so speed is a way to play and not a duty",
    },
    { name: "Curses", what: "the best chests make the next hit deadly until ten enemies are beaten" },
    {
      name: "Difficulty steps",
      what: "each win opens a harder mode with stronger enemies, fewer flasks and better rewards",
    },
  ],
  levels: {
    structure:
      "An area is a graph drawn by hand (entrance, main path, two or three side branches, exits, a shop, a treasure) whose places are filled each run with fitting rooms from a pool of hand-made ones, joined door to door. So the shape of a level can be trusted while its rooms surprise. A level takes three to six minutes.",
    traversal: [
      "Floors lie at most two jumps apart, and every pit has a way back up.",
      "Thin platforms, ladders and ropes join the storeys; no way up takes longer than two seconds.",
      "Teleporters at both ends of long branches save the way back.",
      "Doors and breakable floors show what lies behind them by a glimmer or a crack.",
      "Lasting abilities open old areas' side paths in later runs.",
    ],
    rooms: [
      "Corridors of one screen with one group of enemies",
      "Towers of several storeys with shooters on the ledges",
      "Halls with a few platforms for large groups and elites",
      "Treasure rooms behind a trap, a timer or a curse",
      "Shops and other quiet rooms without enemies",
      "Boss arenas: one flat floor, at most two platforms, no way out until it is over",
    ],
  },
  support: [
    ...rows("look", [
      ["Darkness with an ambient colour", "a CanvasModulate in the area's ambient colour"],
      ["Placed lights that flicker", "PointLight2D with a soft texture, its energy moved a little by a Tween or noise"],
      ["Layers of depth that scroll apart", "one Parallax2D for each layer, with its own scroll scale"],
      ["Fog between the layers", "a half-transparent gradient in the fog colour between the Parallax2D layers"],
      ["Silhouetted ground", "the TileMapLayer's own modulate, with its light mask off the placed lights"],
      ["Dust, sparks and embers", "CPUParticles2D or GPUParticles2D, one scene for each effect"],
      ["Lit edges on figures", "PointLight2D works with normal maps; pictures without one are lit flat", "partial"],
      [
        "Glow around bright things",
        "an additive sprite behind them does it in every build; screen-wide glow doesn't run everywhere",
        "partial",
      ],
      [
        "Bodies that burst into their own pieces",
        "nothing cuts a sprite up: draw a few pieces for each enemy and throw them as RigidBody2D",
        "missing",
      ],
    ]),
    ...rows("camera", [
      ["A soft camera that looks ahead", "Camera2D with position smoothing and an offset that follows the speed"],
      ["Limits and shake", "Camera2D's limits, and a short random offset that dies away"],
    ]),
    ...rows("movement", [
      ["Running with quick starts and stops", "CharacterBody2D with move_toward on its velocity and move_and_slide"],
      ["Jumps cut short, late jumps and kept presses", "stronger gravity once the button is up, and two small timers"],
      ["Double jump", "a counter that is_on_floor resets"],
      ["Roll through enemies", "a fixed speed for its time, with the enemies' collision layer off the mask"],
      ["Thin platforms", "one-way collision on their tiles or shapes, off for a moment to drop through"],
      ["Ladders and ropes", "an Area2D that changes the player's state to climbing"],
      [
        "Ledge grab",
        "no body notices ledges: two RayCast2D (a wall at the chest, none above the head) find one",
        "missing",
      ],
    ]),
    ...rows("combat", [
      ["Blows that hit on their frame", "an Area2D switched on and off by the animation's hit events"],
      ["Chains of blows", "a state for each blow, and a short window in which the next press goes on"],
      [
        "Holding still on a hit",
        "Engine.time_scale near 0 for a few hundredths of a second, ended by a timer that ignores it",
      ],
      ["White flash and knockback", "a small canvas_item shader on the sprite, and a velocity that dies away"],
      ["Damage numbers", "a Label that a Tween lifts and fades"],
      ["Shots and their trails", "an Area2D that moves itself, with a Line2D behind it"],
      ["Burning, poison and frost", "a list of effects on each fighter, counted down in _physics_process"],
      [
        "Enemies that chase over platforms",
        "NavigationAgent2D knows no jumps: give each level jump points, or an AStar2D over its ledges",
        "partial",
      ],
      [
        "Several attackers taking turns",
        "groups find the others; who may attack next is for the game's own director",
        "partial",
      ],
    ]),
    ...rows("hud", [
      ["Health bar with a strip for what was lost", "two TextureProgressBar, the lower one following by a Tween"],
      ["Slots with a recharge sweep", "a TextureProgressBar in clockwise mode over the item's icon"],
      ["Counters and the run's time", "Labels on a CanvasLayer, told by signals"],
      ["Minimap", "there is none ready: draw the seen rooms' rectangles in a Control's _draw", "missing"],
    ]),
    ...rows("screens", [
      ["Menus by keys, pad and mouse", "Control nodes with focus neighbours and one Theme for them all"],
      ["Pausing with the game behind", "get_tree().paused, with the menu's process mode set to always"],
    ]),
    ...rows("world", [
      ["Ground from tiles that join up", "TileMapLayer with the game's own terrain sheets"],
      ["Hand-made rooms as scenes", "one PackedScene for each room, with Marker2D nodes as its doors"],
      [
        "The same run from the same seed",
        "one RandomNumberGenerator with a stored seed for everything that is drawn by lot",
      ],
      ["Doors, levers, chests and traps", "Area2D and AnimatableBody2D with signals"],
      ["Teleporters and exits", "an Area2D that moves the player or changes the scene"],
      [
        "Things that break",
        "the tile or scene is replaced by its broken one; how a wall's pieces fall is the game's own",
        "partial",
      ],
      [
        "Areas built anew from rooms",
        "nothing lays out levels: fill a hand-made graph with fitting rooms and join them door to door",
        "missing",
      ],
    ]),
    ...rows("systems", [
      ["Items with random effects", "Resource files for the kinds, and a Dictionary for what one item rolled"],
      ["Unlocks that last", "a JSON file in user://, written through FileAccess after every stop"],
      ["Stats that scale items and health", "the numbers in the game's mechanics, worked out in one place"],
      [
        "Shops and shared loot tables",
        "weights and prices are plain data; keeping them fair over a run takes trying out",
        "partial",
      ],
      ["Difficulty steps", "multipliers are easy; new attacks for old enemies have to be made", "partial"],
    ]),
  ],
};
