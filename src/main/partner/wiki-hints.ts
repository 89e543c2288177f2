/** What the game wiki knows on the thing at hand, handed to a chat's agent unasked: at its start, and with a tool's answer. */
import type { Design } from "../../shared/design/design.ts";
import { followedReference, referenceOf } from "../../shared/references/references.ts";
import type { ToolOutput } from "../../shared/tools/tool.ts";
import type { Goal } from "./goals.ts";
import type { Wiki, WikiGenre, WikiHit } from "./wiki.ts";

/** A chat that starts, or a tool that is done, waits no longer for the wiki. */
const WIKI_WAIT_MS = 4000;
/** And one that kept them waiting isn't asked for so long: an agent can make a hundred calls in a row. */
const REST_MS = 60_000;
const SNIPPET_CHARS = 280;
const CONCEPT_CHARS = 4000;
const MOST_TOPICS = 2;
const MOST_SUBJECTS = 3;
const SUBJECTS_SEARCHED = 2;
const HITS_ASKED = 12;
const HITS_USED = 2;
const MOST_FOLDERS = 2;

/** What to search for when a text has one of the words, or a word that begins like one of the second list. */
const TOPICS = (
  [
    ["camera", "", "camera"],
    [
      "enemy attacks and telegraphs",
      "mob|mobs",
      "enem|monster|robot|sentr|guard|drone|gunner|zombie|archer|brute|soldier",
    ],
    ["enemy AI architecture", "ai|brain|patrol|patrols|chase|chases|state machine", ""],
    ["melee strike chains", "strike|strikes|combo|combos|slash|sword|blade|melee|swing|swings|attack|attacks", ""],
    ["dodge roll and iframes", "", "roll|dodge|dash|blink|iframe|invulnerab"],
    ["parry block deflect", "", "parry|block|deflect|shield"],
    ["hit feedback", "", "hitstop|knockback|impact|screenshake|screen shake"],
    ["hit detection and damage", "projectile|bolt|bullet|arrow|shoot|shoots|gun|guns", ""],
    ["jumping and air control", "fall|falls|falling", "jump|gravity|coyote|air control"],
    ["player ground movement", "", "movement|run speed|walk speed|accelerat|controller"],
    ["walls ledges ladders slopes", "", "ledge|wall jump|ladder|slope|climb"],
    ["enemy spawning and density", "spawn|spawns|wave|waves|density|encounter|encounters", ""],
    ["elite enemies", "elite|elites|champion|champions", ""],
    ["difficulty ladders", "difficulty", ""],
    ["bosses", "", "boss"],
    ["hazards and traps", "", "hazard|trap|spike|electri|lava|acid"],
    ["potions and consumables", "", "heal|medkit|med kit|potion|flask|consumable"],
    ["hurt knockback death respawn", "health|hurt|death|dies|respawn|retry", ""],
    ["items and loot", "loot|drop|drops|pickup|pickups|scrap|coin|coins|gold|gem|gems|currency", ""],
    ["economy and shops", "shop|shops|merchant|buy|sell|price|prices|economy", ""],
    [
      "relics and passive effects",
      "upgrade|upgrades|chip|chips|perk|perks|relic|relics|passive|mutation|mutations|charm|charms",
      "",
    ],
    ["meta progression", "unlock|unlocks|meta|permanent|progression", ""],
    ["status effects", "", "status|poison|burn|bleed|freeze|stun"],
    ["HUD and menus", "hud|menu|menus|title screen|pause|health bar|ui", ""],
    ["dialogue and cutscenes", "", "dialog|talk|npc|conversation|cutscene|story|lore"],
    [
      "doors transitions secrets",
      "door|doors|secret|secrets|transition|transitions|exit|exits|lift|lifts|elevator",
      "",
    ],
    ["level generation", "room|rooms|level|levels|biome|biomes|procedural|roguelite", "generat"],
    ["tiles and level art", "tile|tiles|terrain|backwall|backwalls|back wall|back walls", ""],
    ["backgrounds and parallax", "background|backgrounds|parallax|backdrop|backdrops|sky", ""],
    ["lighting", "", "light|lamp|glow|shadow|shading"],
    ["particles and FX", "particle|particles|spark|sparks|smoke|vfx|trail|trails", ""],
    ["audio and music", "sound|sounds|music|audio|sfx", ""],
    ["save load", "", "save|load|checkpoint"],
  ] as const
).map(([topic, words, starts]) => {
  const patterns = [words && `\\b(?:${words})\\b`, starts && `\\b(?:${starts})`].filter(Boolean);
  return { topic, pattern: new RegExp(patterns.join("|"), "i") };
});

/** What a text is about, as far as the wiki tells of it. A file's name can be such a text. */
export function topicsOf(text: string): string[] {
  const plain = text.replace(/[_./-]+/g, " ");
  const found = TOPICS.filter(({ pattern }) => pattern.test(plain)).map(({ topic }) => topic);
  return found.slice(0, MOST_TOPICS);
}

function about(text: string): string[] {
  if (text === "") return [];
  const topics = topicsOf(text);
  return topics.length > 0 ? topics : [text];
}

function firstWords(value: unknown, count: number): string {
  return typeof value === "string" ? value.trim().split(/\s+/).slice(0, count).join(" ") : "";
}

function aboutThing({ name, description }: { name?: unknown; description?: unknown }): string[] {
  return about(`${firstWords(name, 4)} ${firstWords(description, 12)}`.trim());
}

/** What to look up for the work that a tool has just done. */
export function wikiSubjects(tool: string, input: Readonly<Record<string, unknown>>): string[] {
  const { title, name, description, objects, path, shading, notes } = input;
  const isSaid = (value: unknown) => typeof value === "string" && value.trim() !== "";
  switch (tool) {
    case "write_concept_section":
      return few(isSaid(title) ? about(String(title).trim()) : []);
    case "write_mechanic":
      return few(isSaid(name) ? aboutThing(input) : []);
    case "add_objects":
      return few(Array.isArray(objects) ? objects.slice(0, 3).flatMap(aboutThing) : []);
    case "update_object":
      return few(isSaid(description) ? aboutThing(input) : []);
    case "write_file":
      return topicsOf(
        String(path ?? "")
          .split("/")
          .at(-1) ?? "",
      );
    case "generate_terrain_art":
      return ["tiles and level art"];
    case "set_style":
      return shading !== undefined || notes !== undefined ? ["lighting"] : [];
    default:
      return [];
  }
}

function few(subjects: string[]): string[] {
  return [...new Set(subjects)].slice(0, MOST_SUBJECTS);
}

/** The genres that a text names: in full, or by their last word. */
function genresNamed(text: string, genres: readonly WikiGenre[]): WikiGenre[] {
  const said = plainWords(text);
  return genres.filter(({ name }) => {
    const words = plainWords(name).trim();
    const last = words.split(" ").at(-1);
    return words !== "" && [words, last, `${last}s`].some((one) => said.includes(` ${one} `));
  });
}

function plainWords(text: string): string {
  return ` ${text.toLowerCase().replace(/[^a-z0-9]+/g, " ")} `.replace(/ +/g, " ");
}

/** The wiki's folders of the genres that a text names. */
async function genresSaid(wiki: Wiki, text: string): Promise<string[]> {
  const genres = (await inTime(wiki, () => wiki.wikiGenres())) ?? [];
  const folders = genresNamed(text, genres).flatMap(({ folders: [first] }) => first?.replace(/\d+$/, "") ?? []);
  return folders.slice(0, MOST_FOLDERS);
}

/** The folders that tell of games like this one. `follows`: those that the chat follows already. */
async function followed(wiki: Wiki, design: Design, follows: readonly string[]): Promise<string[]> {
  const reference = followedReference(design.style);
  const concept = design.concept.map(({ title, body }) => `${title} ${body}`).join("\n");
  const named = concept.trim() === "" ? [] : await genresSaid(wiki, concept.slice(0, CONCEPT_CHARS));
  return [...new Set([...(reference ? [`${reference.wiki}/`] : []), ...named, ...follows])].slice(0, MOST_FOLDERS);
}

type HintsAsked = {
  /** The folders whose pages come first. */
  follows: readonly string[];
  subjects: readonly string[];
  /** The sections that were handed out, as "path#section". Those of these hints join them. */
  seen: Set<string>;
};

/** The text to put behind what an agent is told; empty when the wiki has nothing, or doesn't answer in time. */
export async function wikiHints(
  wiki: Pick<Wiki, "searchWiki">,
  { follows, subjects, seen }: HintsAsked,
): Promise<string> {
  const genre = follows[0]?.split("/")[1]?.replaceAll("-", " ") ?? "";
  const lines: string[] = [];
  for (const subject of subjects.slice(0, SUBJECTS_SEARCHED)) {
    const answer = await inTime(wiki, () => wiki.searchWiki(`${subject} ${genre}`.trim(), HITS_ASKED));
    if (!answer?.ok) return "";
    const isFollowed = ({ path }: WikiHit) => follows.some((folder) => path.startsWith(folder));
    const fresh = answer.value.filter((hit) => !seen.has(sectionOf(hit)));
    const best = [...fresh.filter(isFollowed), ...fresh.filter((hit) => !isFollowed(hit))].slice(0, HITS_USED);
    for (const hit of best) {
      seen.add(sectionOf(hit));
      const snippet = cutAt(hit.snippet.replace(/\s+/g, " ").trim(), SNIPPET_CHARS);
      lines.push(`- ${hit.path} › ${hit.trail || hit.page}: ${snippet}`);
    }
  }
  if (lines.length === 0) return "";
  const head =
    "From the game wiki, how shipped games make this work (read_wiki has each in full; use the numbers and rules that fit this game, and make it its own):";
  return `\n\n${[head, ...lines].join("\n")}`;
}

function sectionOf({ path, section }: WikiHit): string {
  return `${path}#${section}`;
}

/** What the wiki knows of the genres that the user names, for the first message of a reply. */
export async function firstHints(wiki: Wiki, goal: Goal, words: string): Promise<string> {
  const follows = await genresSaid(wiki, words);
  if (follows.length === 0) return "";
  goal.follows = follows;
  return wikiHints(wiki, { follows, subjects: [firstWords(words, 12)], seen: goal.wikiSeen });
}

type DoneCall = { tool: string; input: Readonly<Record<string, unknown>>; output: ToolOutput; design?: Design };

/** A tool's answer to a chat's agent, with what the wiki knows about the same thing behind it. */
export async function withHints(
  wiki: Wiki,
  goal: Goal,
  { tool, input, output, design }: DoneCall,
): Promise<ToolOutput> {
  if (!output.ok) return output;
  const study = tool === "apply_reference" && referenceOf(String(input.ref));
  if (study) goal.follows = [...new Set([`${study.wiki}/`, ...goal.follows])];
  const subjects = wikiSubjects(tool, input);
  if (!design || subjects.length === 0) return output;
  const follows = await followed(wiki, design, goal.follows);
  const hints = await wikiHints(wiki, { follows, subjects, seen: goal.wikiSeen });
  return hints ? { ...output, text: `${output.text ?? ""}${hints}` } : output;
}

/** A text cut at the end of a sentence, or else of a word. */
export function cutAt(text: string, max: number): string {
  if (text.length <= max) return text;
  const start = text.slice(0, max);
  const sentence = start.lastIndexOf(". ");
  if (sentence > max / 2) return start.slice(0, sentence + 1);
  return `${start.includes(" ") ? start.slice(0, start.lastIndexOf(" ")) : start}…`;
}

const restsUntil = new WeakMap<object, number>();

/** The answer, or undefined when it takes too long. */
async function inTime<Value>(wiki: object, ask: () => Promise<Value>): Promise<Value | undefined> {
  if (Date.now() < (restsUntil.get(wiki) ?? 0)) return undefined;
  const late = new Promise<undefined>((give) => {
    setTimeout(() => give(undefined), WIKI_WAIT_MS).unref();
  });
  const answer = await Promise.race([ask(), late]);
  if (answer === undefined) restsUntil.set(wiki, Date.now() + REST_MS);
  return answer;
}
