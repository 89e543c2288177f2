/*
 * Checks which findings a playtest record leads to and how the report words them, using small
 * hand-written records in place of real runs. Each table row gives just the facts it needs; a
 * builder completes them into a finished run without errors, parsing facts and screens through
 * their schemas on the way. The findings are cut down to problems and compared as a whole ordered
 * list, so a missing, extra or reordered problem fails the row. Separate tests then cover
 * severities, the report's layout and its limit of twelve lines, and how badly formed facts are
 * parsed. The fixtures are shared by many rows, which spread them into new objects and override
 * single fields.
 */
import { expect, test } from "vitest";
import type { Playtest, PlaytestDesign } from "./record.ts";
import { RunFacts, ScreenFacts } from "./record.ts";
import { formatPlaytest, playtestFindings } from "./report.ts";

/**
 * Defaults to a prop that stands on the ground and takes light, so that a fixture names only what
 * differs. The lamp below turns `stands` off, and the grounding row then expects no problem for it
 * even with a gap of 300.
 */
const object = (name: string, kind = "prop") => ({ name, kind, stands: true, lit: true });

/**
 * Objects are keyed by the id that placements and pieces carry in `object`, assets by texture
 * path. With an id a finding says "Crate"; without one it falls back to the node's name, "tree_2"
 * becoming "tree". The two assets differ on purpose: only the crate has a `litPath`, so only it is
 * told for being drawn flat, and only the hero lacks `cutout`, so only it is told as a solid
 * rectangle. A texture absent from the map, such as coin.png, stands for art that never went
 * through the export. A highest jump of 48, half of `jump`, passes, while 47 is a problem.
 */
const design: PlaytestDesign = {
  objects: new Map([
    ["crate", object("Crate")],
    ["hero", object("Hero", "character")],
    ["lamp", { ...object("Lamp"), stands: false }],
  ]),
  assets: new Map([
    ["res://assets/crate.png", { kind: "prop", litPath: "res://assets/crate.lit.tres", fitted: true, cutout: true }],
    ["res://assets/hero.png", { kind: "character", fitted: true, cutout: false }],
  ]),
  jump: 96,
  platformer: true,
};

/** Facts as a game prints them; what isn't given wasn't reported. */
type Told = Partial<Omit<Playtest, "facts" | "screens">> & { facts?: object; screens?: object[] };

/**
 * `facts` and `screens` are taken out of `rest` because they come in raw and have to be parsed;
 * left in `rest`, their unparsed form would be spread into the record.
 */
function playtest({ facts, screens = [], ...rest }: Told): Playtest {
  // What a screen has unless its row says otherwise. The name matches the one in the `shot`
  // fixture, which lets a row pair a picture with the screen facts of the same moment, such as the
  // area its interface covers. Moments in messages follow the shot's name and not `t`: "t0012" is
  // told as "at 12s" though its `t` stays 1, and a shot named "start" is told by that name.
  const screen = { shot: "t001", t: 1, window: [1280, 720] };
  // The order of the spreads decides what wins: the defaults come first so that a row's `finished:
  // false` or `errors` replaces them, and the parsed facts and screens come last. Without facts
  // the key is left out altogether, which stands for a run that reported none, while screens
  // become an empty list. A screen that doesn't fit its schema throws here and fails the row
  // before any finding is made.
  return {
    finished: true,
    seconds: 10,
    errors: [],
    ...rest,
    ...(facts && { facts: RunFacts.parse(facts) }),
    screens: screens.map((own) => ScreenFacts.parse({ ...screen, ...own })),
  };
}

/**
 * The bounds start at zero, so their last two numbers serve equally as size and as far corner; a
 * thing at (-5, 3) or a camera limit of -40 lies past the left edge. The tile size matters to the
 * grounding row: with tiles of 20 a gap of 3 raises no problem, gaps of 6 and 8 are merged into
 * "6-8 px", and a gap of 18, nearly a whole tile, is again no problem, since such a thing counts
 * as hanging there.
 */
const level = { key: "cave", t: 0, tile: 20, bounds: [0, 0, 2000, 1000] };
const backtrace = [
  { fn: "_hit", file: "res://player.gd", line: 12 },
  { fn: "_process", file: "res://main.gd", line: 4 },
];
/**
 * A mix that raises no problem by itself: -16 LUFS, no clipping, clicks or spikes. Rows override
 * one part at a time. In the row on clicks the theme loops every 4s, so the clicks at 4.05 and 8
 * are put down to the loop, while the one at 6.07 is near no multiple of 4 and is told separately.
 * The spike at 3s is blamed on "boom", first played at 2.7s.
 */
const heard = { seconds: 10, loudness: -16, peak: -3, clipped: { count: 0 }, silences: [], clicks: [], spikes: [] };
/**
 * A loop of 12s is too short against this 60s track, and the message gives both lengths. With the
 * length cut to 12.5s the loop covers nearly the whole track, so the message leaves the length out
 * but still complains. Loops of 25s and 29.5s raise no problem: they are over the 20s that the
 * message asks for, though under half the track.
 */
const track = { key: "theme", from: 0, length: 60 };
/**
 * The rect is x, y, width and height in window pixels. A player at [1270, 0, 20, 20] in a window
 * 1280 wide has 10 of its 20 px outside, so half of it is off the right edge; one at y 900 in a
 * window 720 high is off entirely, and that worse moment is the one told. No `object` is set, so
 * rows that want the design's name for a piece add it.
 */
const piece = {
  name: "tree_2",
  role: "object",
  layer: "objects",
  tex: "res://assets/crate.png",
  rect: [0, 0, 50, 50],
  order: 1,
};

/** One shot in which the player stands before something, all of it bright enough. */
const shot = {
  shot: "t001",
  size: [1280, 720] as [number, number],
  exposure: { p5: 20, p95: 220, dark: 0.1 },
  marks: 0,
  play: null,
  seams: [],
  pieces: [],
};
/**
 * `share` is the part of the player that is hidden and is given, not worked out from the rects:
 * 0.2 is told as 20%. The rect matters for the view from above. The tree's foot is at y 100 and
 * the player's at 10 + 40 = 50, so the player stands behind the tree and being covered is right;
 * in a side view the same data is a problem.
 */
const covers = {
  name: "tree_2",
  role: "object",
  layer: "objects",
  share: 0.2,
  rect: [0, 0, 40, 100] as [number, number, number, number],
};
/**
 * A player who stands out well, 40 lighter than what is round them. The row on a player nobody
 * sees swaps in -2.4 and 3.6, whose joint distance is the square root of 5.76 + 12.96, about 4.3.
 * `covered` isn't part of the fixture, so each picture that uses it has to add its own list, if
 * only an empty one.
 */
const player = {
  name: "player",
  around: { dL: 40, dC: 0, dE: 40 },
  rect: [10, 10, 20, 40] as [number, number, number, number],
};

// Each row is a title, the facts told and the problems expected, in order. Many expected numbers
// are derived. The designed darkness #7f8994 is white moved 0.6 of the way to the ambient #2a3b4c:
// for red, 255 × 0.4 + 42 × 0.6 = 127, which is 7f. Bars of 20 and 20 px in 1920 make 2%. Values
// from 100 to 147 span 47 of 255, or 18%, and a brightest part of 245 is 96%. Rows that expect an
// empty list matter as much: they hold the thresholds and exceptions in place.
test.each<[string, Told, string[]]>([
  [
    "a crash is told with where the script was",
    { finished: false, ended: { how: "crashed", at: 12.34, signal: 11, backtrace } },
    [
      "The game crashed after 12.3s (signal 11) in _hit (res://player.gd:12), called from _process (res://main.gd:4). Everything below only covers what it saw before that. (res://player.gd:12)",
    ],
  ],
  [
    "a crash of the engine's own",
    { finished: false, ended: { how: "crashed" } },
    [
      "The game crashed, inside the engine (no script was running). Everything below only covers what it saw before that.",
    ],
  ],
  [
    "a hang",
    { finished: false, ended: { how: "hung", at: 3 } },
    [expect.stringContaining("The game hung at 3s: nothing more came out")],
  ],
  [
    "a run that was only slow",
    { finished: false, ended: { how: "slow", at: 6 } },
    [expect.stringMatching(/^The time was up at 6s of the 10 seconds: .* fewer seconds/)],
  ],
  [
    "an early quit",
    { finished: false, ended: { how: "quit" } },
    ["The game quit by itself, before its 10 seconds were up: something calls get_tree().quit()."],
  ],
  [
    "a run that broke off",
    { finished: false },
    [expect.stringMatching(/^The run stopped before its 10 seconds were up/)],
  ],
  ["the first five errors", { errors: ["a", "b", "c", "d", "e", "f"] }, ["a", "b", "c", "d", "e"]],
  ["a frame in a hundred may be slow", { facts: { frames: { count: 100, slow: 1, worst_ms: 50 } } }, []],
  [
    "one in ten may not",
    { facts: { frames: { count: 100, slow: 10, worst_ms: 50.04 } } },
    ["10% of frames took longer than 32 ms (the worst 50 ms): the game stutters."],
  ],
  [
    "runs that part",
    { replay: { same: false, hashes: 9, from: 2.25, parts: ["nodes"], nodes: ["/root/Main/Bat"] } },
    [
      expect.stringMatching(
        /^Two runs with the same seed and input part ways at 2.25s: Bat moved differently\. .*a generator seeded from the run's seed/,
      ),
    ],
  ],
  [
    "a second run that hangs",
    { replayEnded: { how: "hung" } },
    [expect.stringMatching(/didn't come to its end\. The game hung: /)],
  ],

  [
    "black bars are told once for each shape of the window",
    {
      screens: [
        { window: [1920, 1080], bars: { left: 20, right: 20, top: 0, bottom: 0 }, aspect: "keep" },
        { window: [1920, 1080], bars: { left: 20, right: 20, top: 0, bottom: 0 }, aspect: "keep" },
        { window: [1920, 1080], bars: { left: 9, right: 9, top: 0, bottom: 0 }, aspect: "keep" },
      ],
    },
    [
      'Black bars at 16:9: 20 and 20 px down the sides, 2% of the screen. The game doesn\'t fill it (the stretch aspect is "keep"). (16:9)',
    ],
  ],
  [
    "controls off the screen at each shape, and cut texts once",
    {
      screens: [
        [1920, 1080],
        [1920, 1200],
      ].map((window) => ({
        window,
        controls: [
          { path: "/root/Hud/Play", class: "Button", text: "Play", rect: [0, 0, 40, 20], cut: [55, 20] },
          { path: "/root/Hud/Map", class: "Panel", rect: [0, 0, 40, 20], out: 0.03 },
        ],
      })),
    },
    [
      '"Play" is drawn 40x20 but needs 55x20: its text is cut off. (/root/Hud/Play)',
      "Map is 3% off the screen at 16:9. (/root/Hud/Map)",
      "Map is 3% off the screen at 16:10. (/root/Hud/Map)",
    ],
  ],
  [
    "a text that is cut off at every moment, and none that passes by",
    {
      screens: [100, 160].map((height, n) => ({
        shot: `t${n}`,
        controls: [
          { path: "/Credits", class: "Label", text: "Ann", rect: [0, 500, 90, height], cut: [90, 900] },
          { path: "/Ticker", class: "Label", text: "News", rect: [0, 0, 90, 20], out: 0.5 * n },
          { path: "/Line", class: "Label", text: "No", rect: [0, 0, 90, height / 2], cut: [90, height] },
        ],
      })),
    },
    ['"No" is drawn 90x50 but needs 90x100: its text is cut off. (/Line)'],
  ],
  [
    "a player who falls and is brought back",
    {
      screens: [900, 300].map((y, n) => ({
        ...{ shot: `t${n}`, fallen: n === 0 },
        pieces: [{ ...piece, role: "player", rect: [100, y, 20, 20] }],
      })),
    },
    [],
  ],
  [
    "a player who fell out of the picture, at the worst moment",
    {
      screens: [
        { shot: "t004", pieces: [{ ...piece, role: "player", rect: [1270, 0, 20, 20] }] },
        { shot: "t0012", pieces: [{ ...piece, role: "player", rect: [100, 900, 20, 20] }] },
        { shot: "aspect_4", window: [10, 10], pieces: [{ ...piece, role: "player", rect: [500, 0, 20, 20] }] },
      ],
    },
    [expect.stringMatching(/^The player is 100% off the bottom edge of the screen at 12s: the camera stops/)],
  ],
  [
    "a player out of a picture that a scenario named",
    { screens: [{ shot: "start", pieces: [{ ...piece, role: "player", rect: [100, 900, 20, 20] }] }] },
    [expect.stringContaining('off the bottom edge of the screen in the screenshot "start": the camera stops')],
  ],

  [
    "a level that lost its things, its start and its ground",
    {
      facts: {
        levels: [
          {
            ...level,
            placements: {
              asked: 12,
              missing: 5,
              missing_list: ["a", "b", "c", "d", "e"].map((id) => ({ object: "bat", id })),
              outside: 1,
              outside_list: [{ object: "key", id: "k", at: [-5, 3] }],
            },
            spawn: { inside: 1, at: [5, 6] },
            holes: {
              count: 2,
              materials: { grass: 2 },
              at: [
                [1, 2],
                [3, 4],
              ],
            },
          },
        ],
      },
    },
    [
      "5 of the level's 12 placements never appeared in the game: bat (a), bat (b), bat (c), bat (d) and 1 more. Their object scene failed to load, or the level's scene lost them. (level cave)",
      "The player starts inside solid ground at (5, 6): 1 solid cell overlap their body. (level cave)",
      "1 thing stands outside the level: key (k) at (-5, 3). (level cave)",
      "2 cells of grass have no tile drawn: holes in the ground at (1, 2), (3, 4). (terrain material grass)",
    ],
  ],
  [
    "a camera that sees past the level, told once when the player comes back to it",
    {
      facts: {
        levels: [0, 5].map((t) => ({
          ...{ ...level, t },
          camera: { limits: [-40, 0, 10_000_000, 1000], view: [640, 360] },
        })),
      },
    },
    [
      "The camera can show empty space 40 px past the left edge and past the right edge (no limit there) of the level: its limits are wider than the level. (level cave (the camera's limits))",
    ],
  ],
  [
    "a level smaller than the screen",
    {
      facts: {
        levels: [
          { ...level, bounds: [0, 0, 1279, 1000], camera: { limits: [0, 0, 10_000_000, 1000], view: [1284, 360] } },
        ],
      },
    },
    ["The level is narrower than the screen (1279 px against 1284): empty space shows round it. (level cave)"],
  ],
  [
    "things off their ground: within the tolerance, floating, sunk, placed high, and hanging",
    {
      design,
      facts: {
        levels: [
          {
            ...level,
            grounding: [
              { object: "crate", id: "ok", gap: 3 },
              { object: "crate", id: "a", gap: 6 },
              { object: "crate", id: "b", gap: 8 },
              { object: "crate", id: "ok_back", gap: -9, layer: "back" },
              { object: "hero", id: "h", gap: -6, layer: "objects" },
              { object: "lamp", id: "l", gap: 300 },
              { object: "hero", id: "bee", gap: level.tile - 2 },
            ],
          },
        ],
      },
    },
    [
      "2 placements of Crate are drawn floating 6-8 px over the ground: the picture has empty rows under it, or it's placed off its feet. (Crate (a and b))",
      "Hero is drawn 6 px into the ground. (Hero (h))",
    ],
  ],
  [
    "a jump that reaches nothing",
    { design, facts: { jump: { rise: 47 } } },
    [expect.stringMatching(/^The player's highest jump rose 47 px, and the levels are checked for jumps of 96 px\./)],
  ],
  ["a jump that does", { design, facts: { jump: { rise: 48 } } }, []],
  [
    "lights that are off, and too many",
    { screens: [{ scene: { scene: "Cave", lights: { placed: 20, max: 16 }, counts: { lights: 4, lights_on: 0 } } }] },
    [
      "The level places 20 lights but only 16 may burn at once, so 4 are dark. Place fewer. (Cave)",
      "4 lights are in the level and none of them is on. (Cave)",
    ],
  ],

  [
    "music that comes round too soon, or not as a whole",
    {
      facts: {
        sound: {
          tracks: [
            { ...track, loop: 12 },
            { ...track, length: 12.5, loop: 12 },
            { ...track, loop: 25 },
            { ...track, loop: 29.5 },
          ],
        },
      },
    },
    [
      '"theme" loops every 12s though the track is 60s long — short enough to hear it come round. Loop at least 20s, or half the track. (theme)',
      '"theme" loops every 12s — short enough to hear it come round. Loop at least 20s, or half the track. (theme)',
    ],
  ],
  [
    "music that follows the game's time",
    {
      facts: {
        sound: {
          tracks: [
            {
              ...track,
              dips: [
                { from: 2, to: 2.1, pitch: 0.05, db: 0, world: 0 },
                { from: 4, to: 5.5, pitch: 0.8, db: -6, world: 1 },
              ],
            },
          ],
        },
      },
    },
    [
      "The music stops for a moment when a hit freezes the game (at 2s it ran at 5% speed). Music must not follow the hit freeze. (theme)",
      "The music dipped to 80% speed and 6 dB down for 1.5s at 4s. (theme)",
    ],
  ],
  [
    "a bus that clips is told once",
    {
      heard: { ...heard, clipped: { count: 9, t: 1 } },
      facts: { sound: { buses: [{ bus: "Master", peak: -0.1, over: 3 }], silent: [{ key: "hit", why: "no file" }] } },
    },
    [
      '"hit" was played and there is no sound for it (no file): that moment is silent. (hit)',
      "The Master bus hit -0.1 dB on 3 frames: that clips and crackles. (the Master bus)",
    ],
  ],
  [
    "nothing heard though something played",
    { heard: { ...heard, loudness: undefined }, facts: { sound: { played: { hit: { first: 1, last: 1 } } } } },
    [
      "Nothing was heard in the whole run, though 1 sound was played: check the buses' volumes and mutes. (the Master bus)",
    ],
  ],
  [
    "clicks, by the loop that makes them or else together",
    {
      heard: {
        ...heard,
        loudness: -9.5,
        clicks: [4.05, 6.07, 8].map((t) => ({ t, jump: 0.3 })),
        spikes: [{ t: 3, over: 12 }],
      },
      facts: { sound: { tracks: [{ ...track, loop_every: 4 }], played: { boom: { first: 2.7, last: 9 } } } },
    },
    [
      "The mix is too loud: -9.5 LUFS over the run (games sit near -16). Turn the buses down. (the Master bus)",
      '"theme" clicks where it loops (at 4.05s, 8s): the loop doesn\'t meet itself. (theme)',
      "1 click in the sound, at 6.07s: a sound starting or stopping without a fade.",
      'A sound jumps 12 LU over the rest of the mix at 3s (likely "boom"): it drowns everything out. (boom)',
    ],
  ],

  [
    "a dark screen",
    { pictures: [{ ...shot, exposure: { p5: 0, p95: 245, dark: 0.7 } }] },
    [expect.stringContaining("too dark to read: 70% of it is near black and its brightest parts reach only 96%")],
  ],
  [
    "a title on a dark panel",
    {
      pictures: [{ ...shot, exposure: { p5: 40, p95: 46, dark: 0 } }],
      screens: [{ shot: shot.shot, doing: { paused: false, menu: true, coming: false } }],
    },
    [],
  ],
  [
    "space, whose style frame is as dark",
    {
      pictures: [{ ...shot, play: { L: 12, a: 0, b: 0, sL: 20, sC: 5 }, exposure: { p5: 0, p95: 245, dark: 0.7 } }],
      frame: { play: { L: 15, a: 0, b: 0, sL: 20, sC: 5 } },
    },
    [],
  ],
  [
    "a flat picture",
    { pictures: [{ ...shot, exposure: { p5: 100, p95: 147, dark: 0 } }] },
    [expect.stringMatching(/^The picture is flat: its values span only 18%/)],
  ],
  [
    "a level much darker than the style frame, and why",
    {
      pictures: [{ ...shot, play: { L: 30, a: 0, b: 0, sL: 5, sC: 5 } }],
      frame: { play: { L: 50.4, a: 0, b: 0, sL: 20, sC: 5 } },
      facts: {
        levels: [
          {
            ...level,
            light: {
              area: { darkness: 0.9 },
              darkness: { on: true, color: "#1a1a1a" },
              main: { on: true, color: "#fff1dc" },
            },
          },
        ],
      },
    },
    [
      "The level is drawn much darker than the game's style frame: lightness 30 where the frame has 50 and flatter (contrast 5 where it has 20). The darkness (0.9 toward black) together keep only 10% of the red, 10% of the green, 10% of the blue. (level cave's area (darkness, ambient, grade))",
    ],
  ],
  [
    "a player nobody sees, in half of the pictures",
    {
      pictures: [
        { ...shot, player: { ...player, around: { dL: -2.4, dC: 3.6, dE: 4.3 }, covered: [] } },
        { ...shot, player: { ...player, covered: [] } },
      ],
    },
    [
      "The player is hard to see against what's behind them: their lightness differs by 2 and their colour by 4 (out of 100). (the player's art, or the light on them (a rim light, a Glow on the player))",
    ],
  ],

  [
    "an area that isn't lit as it was designed",
    {
      facts: {
        levels: [
          {
            ...level,
            light: {
              area: {
                darkness: 0.6,
                ambient: "#2a3b4c",
                light_energy: 0.5,
                light: "#ffffff",
                grade: { tint: "#ffffff", saturation: 1, contrast: 1 },
              },
              darkness: { on: true, color: "#a0a0a0" },
              main: { on: true, color: "#ffffff", energy: 0.56, angle: 3, mask: 1 },
            },
          },
        ],
      },
    },
    [
      "The area's darkness is #a0a0a0 where the design asks for #7f8994. (level cave's area)",
      "The area's main light isn't the designed one: its energy is 0.56, not 0.5, it comes from 3°, not 0° and it doesn't fall on the light layer the lit pieces are on. (level cave's area)",
    ],
  ],

  [
    "a piece without the art export's care, and one that is meant to be seen",
    {
      design,
      screens: [{ pieces: [piece, { ...piece, name: "coin", tex: "res://coin.png" }] }],
      pictures: [
        {
          ...shot,
          pieces: [
            { name: "coin", role: "object", tex: "res://coin.png", around: { dL: 30, dC: 5, dE: 31 } },
            { name: "tree_2", role: "object", tex: piece.tex, object: "crate", around: { dL: 0, dC: 60, dE: 60 } },
            { name: "hero", role: "enemy", tex: piece.tex, object: "hero", around: { dL: 20, dC: 25, dE: 32 } },
          ],
        },
      ],
    },
    [
      expect.stringMatching(
        /^coin stands out from the scene round it: lighter by 30 and 5 apart in colour \(out of 100\): its picture \(res:\/\/coin\.png\) never came/,
      ),
    ],
  ],
  [
    "a picture drawn flat in a lit scene",
    {
      design,
      screens: [
        {
          pieces: [
            { ...piece, object: "crate", lit: false },
            { ...piece, object: "hero", tex: "res://assets/hero.png", lit: false },
          ],
        },
      ],
    },
    [
      "Crate is drawn without its light map or off the main light's layer, so the scene's light never shapes it (draw res://assets/crate.lit.tres, not res://assets/crate.png). (Crate)",
    ],
  ],
  [
    "pink edges and backgrounds that are still there",
    {
      design,
      screens: [
        {
          pieces: [
            { ...piece, object: "crate" },
            { ...piece, object: "hero", tex: "res://assets/hero.png" },
          ],
        },
      ],
      textures: [
        { tex: piece.tex, fringe: { count: 15, edge: 400 }, clear: 0 },
        { tex: "res://assets/hero.png", fringe: { count: 12, edge: 500 }, clear: 0 },
      ],
    },
    [
      "Crate keeps a pink edge from the magenta it was drawn on: 15 px, 4% of its outline. Cut it out again. (res://assets/crate.png)",
      "Hero is drawn as a solid rectangle: its picture's background was never cut out. (res://assets/hero.png)",
    ],
  ],
  [
    "ghosts",
    {
      screens: [
        {
          pieces: [
            { ...piece, name: "bat_3", role: "enemy", blend: "add" },
            { ...piece, blend: "sub" },
            { ...piece, role: "enemy", blend: "mix" },
          ],
        },
      ],
    },
    [
      "bat is drawn with additive blending, so it shows as a ghost over what's behind it: characters and props are drawn mixed (blend mode Mix). (bat)",
    ],
  ],
  [
    "a tree over the player in a side view",
    {
      design,
      pictures: [
        {
          ...shot,
          player: { ...player, covered: [covers, { ...covers, layer: "front" }, { ...covers, role: "enemy" }] },
        },
      ],
    },
    [
      "tree is drawn over the player and hides 20% of them: it belongs behind them (draw it first, or lower its z index). (tree)",
    ],
  ],
  [
    "the same tree seen from above, with the player behind it",
    { design: { ...design, platformer: false }, pictures: [{ ...shot, player: { ...player, covered: [covers] } }] },
    [],
  ],
  [
    "a scenario that ran without an error, what it could work out first",
    {
      scenario: {
        finished: false,
        expects: [
          { label: "hp == 2", ok: false, t: 1.5 },
          { label: "alive", ok: true, t: 2 },
          { label: "player.hp == 1", ok: false, t: 3, unclear: "Invalid named index 'player'." },
        ],
        timeouts: [{ label: "the boss dies", ok: false, t: 9 }],
      },
    },
    [
      'The check "hp == 2" failed at 1.5s.',
      `"the boss dies" didn't come about: the scenario gave up waiting at 9s.`,
      `The check "player.hp == 1" failed at 3s, since it can't be worked out: Invalid named index 'player' (a probe "player.hp" is read as player_hp).`,
      "The 10 seconds were up before the scenario's last step: give it more, or fewer steps.",
    ],
  ],
  [
    "one seam in two pictures, and one that belongs to the interface",
    {
      screens: [
        { ui: [[0, 0, 1280, 40]], edges: { tiles: { origin: [0, 0], size: [32, 32] } } },
        { shot: "t002", edges: { tiles: { origin: [0, 0], size: [32, 32] } } },
      ],
      pictures: [
        {
          ...shot,
          seams: [
            { axis: "row", from: 20, to: 21, step: 30, along: [0, 1279] },
            { axis: "row", from: 320, to: 320, step: 12, along: [0, 1279] },
            { axis: "col", from: 64, to: 67, step: -4, along: [0, 719] }, // the grain of the ground
          ],
        },
        { ...shot, shot: "t002", seams: [{ axis: "row", from: 640, to: 643, step: -20, along: [0, 1279] }] },
      ],
    },
    [
      "A dark band 4 px thick runs along the tiles' edges, across 100% of the screen (20 levels darker than either side, at y 640). (the terrain's tiles)",
    ],
  ],
  [
    "joints, which run between the tiles' edges as well, and a real seam in a faint grain",
    {
      screens: [
        { edges: { tiles: { origin: [0, 0], size: [64, 64] } } },
        { shot: "t002", edges: { tiles: { origin: [0, 0], size: [64, 64] } } },
      ],
      pictures: [
        {
          ...shot,
          seams: [{ axis: "row", from: 128, to: 128, step: -40, along: [0, 1279] }],
          lines: [{ axis: "row", from: 160, to: 160, step: -38, along: [0, 1200] }],
        },
        {
          ...shot,
          shot: "t002",
          seams: [{ axis: "col", from: 128, to: 128, step: -40, along: [0, 719] }],
          lines: [{ axis: "col", from: 160, to: 160, step: -12, along: [0, 719] }],
        },
      ],
    },
    [expect.stringMatching(/^A dark line 1 px thick runs along the tiles' edges.* at x 128\)/)],
  ],
  [
    "a floor of many pieces with one picture",
    {
      screens: [
        {
          edges: {},
          pieces: [0, 1, 2].map((n) => ({
            name: `grass_${n}`,
            role: "object",
            tex: "res://assets/grass.png",
            rect: [0, 64 * n, 1280, 64],
            order: n,
          })),
        },
      ],
      pictures: [
        {
          ...shot,
          seams: [64, 128].map((from) => ({ axis: "row", from, to: from, step: -20, along: [0, 1279] }) as const),
        },
      ],
    },
    [expect.stringMatching(/^A dark line .* along the \w+ of grass/)],
  ],
])("%s", (_, told, expected) => {
  // Notes are dropped here, so an empty expected list means that there is no problem, not that
  // nothing was found. A finding that changes from note to problem, or back, therefore shows up as
  // a failing row.
  const problems = playtestFindings(playtest(told)).filter(({ kind }) => kind === "problem");
  // Text and place are joined into one string so that a row checks both; a finding without `where`
  // gets no brackets. Plain strings must match in full, including rounding and punctuation. The
  // matchers that some rows use check just a part, so an expression without an end anchor passes
  // over the place in brackets.
  expect(problems.map(({ text, where }) => `${text}${where ? ` (${where})` : ""}`)).toEqual(expected);
});

// The failed check and the wait that timed out have to agree: both break the game when their
// condition was really tested, and neither does when it couldn't be evaluated.
test("a failed check breaks the game, and one that can't be worked out says nothing about it", () => {
  // Serves both as an expectation and as a timeout, so each call below yields two findings from
  // one shape.
  const check = { label: "the door opens", ok: false, t: 1 };
  // The scenario is marked as finished, which keeps the problem about its last step not being
  // reached out of the list. Nothing is filtered by kind here, so any further finding, even a
  // note, would lengthen the array and fail the comparison.
  const severity = (more: object) =>
    playtestFindings(
      playtest({ scenario: { finished: true, expects: [{ ...check, ...more }], timeouts: [{ ...check, ...more }] } }),
    ).map(({ severity }) => severity);
  // 3 is the value of `BREAKS`, the level for a problem that breaks the game.
  expect(severity({})).toEqual([3, 3]);
  // The raw field is compared, without filling in a default. Although an absent severity counts as
  // 2, it would come out as undefined here and fail, so these findings have to carry the 2
  // themselves.
  expect(severity({ unclear: "Invalid named index 'door'." })).toEqual([2, 2]);
});

test("the report tells the worst first, at most twelve, and what passed", () => {
  // Every area that the "Passed" line names needs data here, or there would be nothing to vouch
  // for. The loop of 40s is long enough for the 60s track, and the two windows have different
  // shapes, 1280x720 being 16:9 and 1920x1200 being 16:10, so that both are listed.
  const clean = playtest({
    facts: { sound: { played: { hit: { first: 1, last: 2 } }, tracks: [{ ...track, loop: 40 }] }, levels: [level] },
    heard,
    screens: [{}, { shot: "aspect_1", window: [1920, 1200] }],
    replay: { same: true, hashes: 1 },
  });
  // Compared with `toBe`, so separators, order and wording are all fixed. The counts of one check
  // the singular forms: "1 key", "1 music track", "1 state". The 10s comes from the builder's
  // default and the -16 from the `heard` fixture.
  expect(formatPlaytest(clean, { title: "Boss" })).toBe(
    "Playtest · Boss · nothing wrong found\n" +
      "Passed: sound (1 key played, 1 music track, every bus measured, heard at -16 LUFS with no clicks); the screen at 16:9, 16:10; " +
      "the level; 10s of play with no errors; the run repeats exactly (same seed and input, 1 state compared).",
  );
  // Makes 14 problems: one error, one spike in the sound and twelve sets of black bars. Bars are
  // told once for each shape of window, so each window needs a shape of its own. At a ratio of
  // about 10 none comes near a known shape, and they are named by size, 1000x100 to 1011x100,
  // which keeps them apart.
  const broken = playtest({
    heard: { ...heard, spikes: [{ t: 1, over: 11 }] },
    errors: ["boom"],
    screens: Array.from({ length: 12 }, (_, n) => ({
      window: [1000 + n, 100],
      bars: { left: 50, right: 50, top: 0, bottom: 0 },
    })),
  });
  const lines = formatPlaytest(broken).split("\n");
  // The heading counts all the problems, not just the twelve that are printed. No title was
  // passed, so its part and the separator are gone too.
  expect(lines[0]).toBe("Playtest · 14 problems");
  // The error has to lead the list even though the record holds twelve screens and a sound problem
  // beside it.
  expect(lines[1]).toBe("- boom");
  // 14 less the 12 shown leaves 2. Comparing the whole remainder of the report also makes sure
  // that nothing follows this line.
  expect(lines.slice(13)).toEqual(["- …and 2 more."]);
  // The end of the sorted list is a minor problem, so what the report cuts off comes from the
  // least serious end.
  expect(playtestFindings(broken).at(-1)?.severity).toBe(1);
});

test("what a game prints in a harness's place is passed over, entry by entry", () => {
  // Each entry is wrong at a different depth. `frames` and `jump` are wrong as a whole, the first
  // level has a key that isn't text, the second has just its bounds wrong, and `sound` is an
  // object with one bad member.
  const facts = RunFacts.parse({
    frames: "many",
    levels: [{ key: 3 }, { ...level, bounds: "(0, 0)" }],
    jump: null,
    sound: { tracks: 5 },
  });
  // A bad value costs as little as possible: the second level survives without its bounds and
  // `sound` survives empty, while the level with an unusable key goes entirely. `toEqual` ignores
  // members that are undefined, so this doesn't tell a dropped key from one that is present but
  // undefined.
  expect(facts).toEqual({ levels: [{ key: "cave", t: 0, tile: 20 }], sound: {} });
  // Screen facts are stricter at the top: a shot's name alone isn't enough, which is why the
  // builder above fills in a time and a window too. `safeParse` reports the failure in its result,
  // where `parse` would throw.
  expect(ScreenFacts.safeParse({ shot: "end" }).success).toBe(false);
});
