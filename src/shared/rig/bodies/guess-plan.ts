/*
 * Picks a body kind for a board object by looking for telling words in its name, description and
 * image prompt. Characters and everything else have separate ordered rule lists, and the first
 * rule that fits wins; if none does, a character is a biped and anything else a solid.
 */
import type { BoardNode } from "../../design/records/node.ts";
import type { BodyPlan } from "./plans.ts";

/** Whether a text has one of the words, by itself or with an ending: "bat" is in "Cave bats" and not in "combat". */
function has(text: string, words: readonly string[]): boolean {
  // The length check matters: an empty list would make a pattern that matches at any word edge, so
  // each rule without `unless` would be ruled out.
  return words.length > 0 && new RegExp(`\\b(?:${words.join("|")})(?:s|es|ing|ed|ers?)?\\b`, "i").test(text);
}

/**
 * Both word lists are separated by single spaces; one word from `unless` cancels the rule.
 */
type Rule = { plan: BodyPlan; words: string; unless?: string };

/**
 * Order decides: "mask" comes last, so a masked golem is a brute and not cloaked.
 */
const PEOPLE: readonly Rule[] = [
  { plan: "cloaked", words: "cloak hood robe cape" },
  { plan: "flyer", words: "wing winged flying", unless: "cloak armour armor" },
  { plan: "brute", words: "brute golem ogre hulk giant" },
  { plan: "cloaked", words: "mask" },
];

const OTHERS: readonly Rule[] = [
  { plan: "flyer", words: "wing winged fly flies flying bat bird wasp bee moth drift hover" },
  { plan: "solid", words: "slime blob jelly ghost spirit ooze wisp boulder" },
  {
    plan: "crawler",
    words: "beetle crawl insect larva grub spider tick mite centipede crab bug",
    unless: "warrior knight guard",
  },
  { plan: "quadruped", words: "wolf dog hound horse boar cat fox deer bear quadruped beast" },
  { plan: "brute", words: "brute golem ogre hulk giant husk armoured armored heavy mace hammer club" },
];

/** The body that an object's words suggest. */
export function guessPlan({
  kind,
  name,
  description,
  imagePrompt,
}: Pick<BoardNode, "kind" | "name" | "description" | "imagePrompt">): BodyPlan {
  // A missing field joins as empty text.
  const text = [name, description, imagePrompt].join(" ");
  const [rules, otherwise]: [readonly Rule[], BodyPlan] = kind === "character" ? [PEOPLE, "biped"] : [OTHERS, "solid"];
  const fits = ({ words, unless = "" }: Rule) =>
    has(text, words.split(" ")) && !has(text, unless.split(" ").filter(Boolean));
  return rules.find(fits)?.plan ?? otherwise;
}
