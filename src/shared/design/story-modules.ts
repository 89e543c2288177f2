import { newId } from "./keys.ts";
import type { LoreKind, Panel } from "./records/story.ts";

/** What an element is for art and for the game; only characters, creatures and things become objects by themselves. */
export type StoryForm = "character" | "creature" | "place" | "thing" | "idea" | "map";

/** A panel that a new page starts with. */
type PanelTemplate =
  | { kind: "text"; title: string }
  | { kind: "links"; title: string }
  | { kind: "fields"; title: string; rows: readonly string[] }
  | { kind: "bars"; title: string; bars: readonly (readonly [low: string, high: string])[] };

export type StoryModule = {
  kind: "character" | LoreKind;
  /** Its name in lists and headings. */
  label: string;
  /** The word for one element, by which new ones are named and keyed. */
  noun: string;
  form: StoryForm;
  /** What an element without a type word of its own is called. */
  typeName: string;
  /** Suggested type words; the AI partner is told the first four. */
  types: readonly string[];
  /** The heading of an element's appearance. */
  looks: string;
  template: readonly PanelTemplate[];
};

/** In the order in which the studio lists modules and groups elements. */
export const STORY_MODULES: readonly StoryModule[] = [
  {
    kind: "character",
    label: "Characters",
    noun: "character",
    form: "character",
    typeName: "Character",
    types: ["Hero", "Villain", "Mentor", "Merchant", "Guard", "Villager", "Ruler", "Companion"],
    looks: "Appearance",
    template: [
      { kind: "fields", title: "Details", rows: ["Role", "Age", "Species", "Occupation", "Goal"] },
      {
        kind: "bars",
        title: "Personality",
        bars: [
          ["Shy", "Bold"],
          ["Cruel", "Kind"],
          ["Chaotic", "Orderly"],
          ["Serious", "Playful"],
        ],
      },
      { kind: "links", title: "Relationships" },
      { kind: "text", title: "Backstory" },
    ],
  },
  {
    kind: "creature",
    label: "Creatures",
    noun: "creature",
    form: "creature",
    typeName: "Creature",
    types: ["Monster", "Animal", "Species", "Spirit", "Undead", "Beast", "Boss"],
    looks: "Appearance",
    template: [
      { kind: "fields", title: "Details", rows: ["Habitat", "Size", "Diet", "Temperament", "Danger"] },
      { kind: "text", title: "Behaviour" },
      { kind: "text", title: "Abilities" },
    ],
  },
  {
    kind: "location",
    label: "Locations",
    noun: "location",
    form: "place",
    typeName: "Location",
    types: [
      "World",
      "Region",
      "Kingdom",
      "City",
      "Town",
      "Village",
      "District",
      "Building",
      "Shop",
      "Tavern",
      "Temple",
      "Castle",
      "Dungeon",
      "Cave",
      "Forest",
      "Landmark",
      "Room",
    ],
    looks: "Appearance",
    template: [
      { kind: "fields", title: "Details", rows: ["Climate", "Population", "Ruled by", "Known for"] },
      { kind: "text", title: "History" },
      { kind: "links", title: "Notable people" },
    ],
  },
  {
    kind: "item",
    label: "Items",
    noun: "item",
    form: "thing",
    typeName: "Item",
    types: ["Weapon", "Armor", "Tool", "Artifact", "Relic", "Potion", "Book", "Vehicle", "Furniture"],
    looks: "Appearance",
    template: [
      { kind: "fields", title: "Details", rows: ["Rarity", "Material", "Owner", "Made by"] },
      { kind: "text", title: "Powers" },
      { kind: "text", title: "History" },
    ],
  },
  {
    kind: "faction",
    label: "Factions",
    noun: "faction",
    form: "idea",
    typeName: "Faction",
    types: ["Guild", "Order", "Kingdom", "Army", "Clan", "Gang", "Cult", "Company", "Council"],
    looks: "Imagery",
    template: [
      { kind: "fields", title: "Details", rows: ["Leader", "Headquarters", "Size", "Founded"] },
      { kind: "text", title: "Goals" },
      { kind: "links", title: "Members" },
      { kind: "links", title: "Allies and rivals" },
    ],
  },
  {
    kind: "culture",
    label: "Cultures",
    noun: "culture",
    form: "idea",
    typeName: "Culture",
    types: ["People", "Nation", "Tribe", "Ethnicity", "Subculture"],
    looks: "Imagery",
    template: [
      { kind: "fields", title: "Details", rows: ["Homeland", "Language", "Population"] },
      { kind: "text", title: "Customs and traditions" },
      {
        kind: "bars",
        title: "Values",
        bars: [
          ["Tradition", "Change"],
          ["Community", "Self"],
          ["Peace", "Honour"],
        ],
      },
      { kind: "text", title: "Art and dress" },
    ],
  },
  {
    kind: "religion",
    label: "Religions",
    noun: "religion",
    form: "idea",
    typeName: "Religion",
    types: ["Faith", "Pantheon", "Cult", "Church", "Ancestor worship"],
    looks: "Imagery",
    template: [
      { kind: "fields", title: "Details", rows: ["Kind", "Founded", "Followers"] },
      { kind: "links", title: "Deities" },
      { kind: "text", title: "Beliefs" },
      { kind: "text", title: "Rituals and holidays" },
      { kind: "links", title: "Holy places" },
    ],
  },
  {
    kind: "philosophy",
    label: "Philosophies",
    noun: "philosophy",
    form: "idea",
    typeName: "Philosophy",
    types: ["School", "Ideology", "Code", "Doctrine", "Movement"],
    looks: "Imagery",
    template: [
      { kind: "fields", title: "Details", rows: ["Founder", "School", "Followers"] },
      { kind: "text", title: "Core ideas" },
      { kind: "text", title: "Practices" },
      { kind: "links", title: "Followers" },
    ],
  },
  {
    kind: "magic",
    label: "Magic",
    noun: "magic system",
    form: "idea",
    typeName: "Magic",
    types: ["Magic system", "School of magic", "Spell", "Technology", "Power"],
    looks: "Imagery",
    template: [
      { kind: "fields", title: "Details", rows: ["Source", "Who can use it", "Cost"] },
      { kind: "text", title: "Rules and limits" },
      { kind: "text", title: "Spells and abilities" },
      { kind: "links", title: "Known users" },
    ],
  },
  {
    kind: "map",
    label: "Maps",
    noun: "map",
    form: "map",
    typeName: "Map",
    types: ["World map", "Region map", "City map", "Dungeon map"],
    looks: "Map style",
    template: [],
  },
  {
    kind: "event",
    label: "Timeline",
    noun: "event",
    form: "idea",
    typeName: "Event",
    types: ["Battle", "Founding", "Disaster", "Discovery", "Coronation", "Era"],
    looks: "The moment",
    template: [
      { kind: "links", title: "Involved" },
      { kind: "text", title: "Consequences" },
    ],
  },
  {
    kind: "lore",
    label: "Lore",
    noun: "lore entry",
    form: "idea",
    typeName: "Lore",
    types: ["Myth", "Legend", "Prophecy", "Language", "Custom", "Mystery"],
    looks: "Imagery",
    template: [{ kind: "text", title: "Details" }],
  },
];

const BY_KIND = new Map<string | undefined, StoryModule>(STORY_MODULES.map((module) => [module.kind, module]));

/** A kind that no module has, or none, reads as lore. */
export function storyModule(kind?: string): StoryModule {
  return BY_KIND.get(kind) ?? (BY_KIND.get("lore") as StoryModule);
}

export function formOf(kind?: string): StoryForm {
  return storyModule(kind).form;
}

/** The panels that a new page starts with. */
export function templatePanels(kind?: string): Panel[] {
  return storyModule(kind).template.map((panel) => {
    const page = { id: newId("p_"), title: panel.title };
    if (panel.kind === "text") return { ...page, kind: "text", body: "" };
    if (panel.kind === "links") return { ...page, kind: "links", links: [] };
    if (panel.kind === "fields")
      return { ...page, kind: "fields", rows: panel.rows.map((label) => ({ label, value: "" })) };
    return { ...page, kind: "bars", bars: panel.bars.map(([low, high]) => ({ low, high, value: 50 })) };
  });
}
