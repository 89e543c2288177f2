/*
 * Lays out, as one flat list of steps, what the agents say and call while a small cave game is
 * made: first its document, then its objects and sounds, then the pictures, then the build. The
 * constants are pieces of that list and are spread into it in order, so a later piece can lean on
 * what an earlier one wrote. Object names from OBJECTS come back as ids in DRAWN and ART. A step
 * may carry a refused list, which holds its own copy of all that is still to come. The exported
 * function reads the game's files and joins the pieces.
 */
import { readProject } from "../engine/project.ts";
import { TAUGHT_SETTINGS, taughtFiles } from "../taught-files.ts";
import type { Step } from "./install.ts";

/**
 * Closes the document, the objects and the pictures, each time followed by a line that tells the
 * user what to say next. The build closes with FINISH instead, which also names the controls.
 */
const END: Step[] = [{ call: "finish_request", input: { summary: "Done." } }];

/** What stands in the world comes before the game that is made from it. */
const WORLD: Step[] = [
  {
    call: "write_lore",
    input: {
      key: "the_cave",
      name: "The Cave",
      kind: "location",
      description: "A mine that was given up. Since then one of its rats has learnt to talk.",
      looks: "Dark brown rock, blue shadows, rotten planks",
    },
  },
  {
    call: "write_character",
    input: {
      key: "hero",
      name: "Hero",
      role: "player",
      parent: "the_cave",
      bio: "A young knight who was promised a chest of gold at the end of the mine, and can't go home without it. Talks little, and too loudly.",
      looks: "A dented helmet, a blue tunic, brown boots",
      panels: [
        { title: "Details", rows: [{ label: "Goal", value: "The chest at the end of the cave" }] },
        { title: "Personality", bars: [{ low: "Careful", high: "Bold", value: 80 }] },
        {
          title: "Backstory",
          body: "Grew up in a windmill, was knighted by mistake, and has never been underground before.",
        },
      ],
    },
  },
  {
    call: "write_lore",
    input: {
      key: "cave_rat",
      name: "Cave rat",
      kind: "creature",
      parent: "the_cave",
      description:
        "A rat that grew fat on the miners' lunches. Since they left it guards their chest, because someone might come back for it.",
      looks: "Fat and brown, with a torn ear",
      panels: [
        {
          title: "Behaviour",
          body: "Walks up and down before the chest. It runs at whoever comes near, stops a step away, and begs for cheese.",
        },
      ],
    },
  },
];

/** No game is finished without one. */
const SIGNATURE: Step = {
  call: "write_concept_section",
  input: { title: "Signature", body: "The rat talks. It wants company more than it wants the gold." },
};

/**
 * The order matters inside WORLD, which is spread in here: the cave is written first, because the
 * hero and the rat both name the_cave as their parent. SIGNATURE is a step of its own because
 * FINISHED writes the same section again if the first attempt to finish is refused.
 */
const IDEA: Step[] = [
  { say: "A cave, then. One thing first: ", goesOn: true, pace: 30 },
  {
    call: "ask_user",
    input: {
      questions: [
        {
          header: "Light",
          question: "How much of the cave does the player see?",
          options: [{ label: "All of it" }, { label: "Only what the torch lights" }],
        },
      ],
    },
  },
  { call: "rename_game", input: { title: "The Rat's Cave" } },
  {
    call: "write_concept_section",
    input: { title: "The game", body: "A knight jumps through a cave, past a rat, to the chest that it guards." },
  },
  SIGNATURE,
  { call: "set_style", input: { preset: "cartoon", camera: "side", ui: { body: "tiny5", frame: "#b5673f" } } },
  ...WORLD,
  ...END,
  { say: "The document is written. Say **objects** next, and I list what the game is made of.", pace: 30 },
];

/**
 * The description is made from the name, so "Cave rat" gives "The game's cave rat." Whatever is in
 * more is spread last, so it adds fields and would also replace one of the same name.
 */
const object = (name: string, kind: string, cells: number, imagePrompt: string, more = {}) => {
  return { name, kind, cells, imagePrompt, description: `The game's ${name.toLowerCase()}.`, ...more };
};

/**
 * The names given here are the ids that later steps use, so a renamed object must be renamed in
 * DRAWN and ART too. The rat's Idle animation is listed here because ART asks for the animations
 * of "Cave rat".
 */
const OBJECTS: Step[] = [
  {
    call: "write_mechanic",
    input: { name: "Player health", description: "Hearts.", numbers: [{ key: "max_hp", number: 3 }] },
  },
  {
    call: "add_objects",
    input: {
      objects: [
        object("Hero", "character", 2.5, "A knight in a dented helmet", { hands: "empty" }),
        object("Rock", "tile", 1, "Dark rock of the cave", { terrain: { layout: "blob47" } }),
        object("Plank", "tile", 1, "A rotten plank to stand on"),
        object("Chest", "prop", 1, "A small chest with an iron lock"),
        object("Cave rat", "creature", 0.5, "A fat brown rat", { humanoid: false, animations: [{ name: "Idle" }] }),
        object("Sword", "item", 0.7, "A short sword", { held: "swing" }),
      ],
    },
  },
  {
    call: "write_sounds",
    input: {
      sounds: [
        { key: "jump", prompt: "a short leather hop" },
        { key: "cave_music", name: "Cave", kind: "music", prompt: "slow harp in a wide cave, 70 BPM" },
      ],
    },
  },
  ...END,
  { say: "Six objects and two sounds. Say **draw** next: pictures cost credits, so you will be asked.", pace: 30 },
];

/**
 * Five of the six objects. Rock is left out because it is the one with a terrain layout, and ART
 * draws it through generate_terrain_art.
 */
const DRAWN = ["Hero", "Plank", "Chest", "Cave rat", "Sword"];

/**
 * Has no refused list of its own, so that drawnThen can use it both for the first try, where it
 * adds one, and for the second, where the script goes on whatever the answer was.
 */
const PICTURES = { call: "generate_object_images", input: { ids: DRAWN, withoutReferences: true } };

/** What comes after the first pictures. */
const ART: Step[] = [
  { call: "generate_terrain_art", input: { tiles: ["Rock"] } },
  { call: "generate_sounds" },
  { call: "generate_animations", input: { objectId: "Cave rat" } },
  { call: "wait_for_art", input: { seconds: 55 } },
  ...DRAWN.map((object): Step => ({ call: "view_object", input: { id: object } })),
  ...END,
];

/** Whoever isn't signed in, has no credits or says no gets a second chance, and a game without pictures after that. */
function drawnThen(next: readonly Step[]): Step[] {
  // Must hold everything up to the end of the story, next included, since the steps after the
  // refused call belong to the other branch. A step added to one branch is therefore missing from
  // the other unless it goes into ART or next, which both share.
  const refused: Step[] = [
    { say: "Nothing is drawn: it takes an account with credits, and your OK. Say **draw** once more.", pace: 30 },
    PICTURES,
    ...ART,
    { say: "Say **build** next.", pace: 30 },
    ...next,
  ];
  // The call is copied before refused is added. Written into PICTURES itself, the list would
  // contain the very object that it hangs on, and the second try would branch again without end.
  return [{ ...PICTURES, refused }, ...ART, { say: "It's drawn. Say **build** next.", pace: 30 }, ...next];
}

/**
 * A short proof that the game reacts: one press, a wait until the player stands in cell 1, then a
 * picture. The wait's timeout of 5 leaves room within the 10 seconds that CHECKED gives the run.
 */
const PLAYED = {
  title: "The cave opens",
  steps: [
    { do: "press", action: "ui_accept" },
    { do: "wait_until", expr: "player_cell == 1", timeout: 5 },
    { do: "shot" },
  ],
};
/**
 * Used twice in FINISHED with different additions: the first attempt wants "playable" and can be
 * refused into a repair, the second can only be refused into a failure that tells the user to
 * start over.
 */
const FINISH = {
  call: "finish_request",
  input: { summary: "The cave can be played.", controls: "A and D walk, Space jumps." },
};
/**
 * Runs before the first attempt to finish and again in its repair, so that the second attempt
 * follows a fresh check and a fresh run.
 */
const CHECKED: Step[] = [{ call: "check_game" }, { call: "run_game", input: { seconds: 10, scenario: PLAYED } }];
/**
 * The last words on both ways through FINISHED, which is why they stand at the end of the refused
 * list as well as after it.
 */
const BUILT: Step[] = [
  { say: "It's built: press Play.", pace: 30 },
  { say: "This is the one game that I can make. To begin it anew: npm run try -- --new", pace: 30, stays: true },
];

/** The user may have taken back what the game needs, or closed the studio before the game was exported. */
const FINISHED: Step[] = [
  {
    ...FINISH,
    wants: "playable",
    refused: [
      {
        say: "It isn't ready yet. I see to its document's Signature, check the game once more, and try again. ",
        goesOn: true,
        pace: 30,
      },
      SIGNATURE,
      ...CHECKED,
      {
        ...FINISH,
        refused: [
          { fail: "The game can't be built without what was taken out of it. Start over with: npm run try -- --new" },
        ],
      },
      ...BUILT,
    ],
  },
  ...BUILT,
];

/** What the agents do for whoever tries the studio by hand: a whole game in four messages, whatever these say. */
export async function story(taughtGame: string): Promise<Step[]> {
  // Each file's content is turned into a string here, because it is sent as the content of a
  // write_file call.
  const written = [...(await readProject(taughtGame))].map(([path, text]) => [path, `${text}`]);
  // The project's files are spread last, so where both have the same path the project's own text
  // wins over the taught one.
  const files = Object.entries({ ...taughtFiles(), ...Object.fromEntries(written) });
  // Keeps what lies under game/ and ends in an extension: game/main.tscn stays, while
  // project.godot and game/LICENSE are dropped. The main scene must pass this filter, since
  // configure_project names it below.
  const own = files.filter(([path]) => /^game\/.*\.\w+$/.test(path));
  // Files are written before the project is configured, because mainScene points at one of them,
  // and both come before CHECKED, which checks and runs the result.
  return [
    ...IDEA,
    ...OBJECTS,
    ...drawnThen([
      ...own.map(([path, content]): Step => ({ call: "write_file", input: { path: `res://${path}`, content } })),
      { call: "configure_project", input: { mainScene: "res://game/main.tscn", ...TAUGHT_SETTINGS } },
      ...CHECKED,
      ...FINISHED,
    ]),
  ];
}
