/** What the studio teaches: its guides and skills, the game wiki, and the studies of genres that a game can follow. */
import type { Design } from "../../shared/design/design.ts";
import { getGuide, SKILLS, skillByName, skillsList } from "../../shared/guide/guide.ts";
import { GUIDE_TOPICS } from "../../shared/guide/names.ts";
import { pricedText } from "../../shared/planning/prices.ts";
import { referenceEdits, referenceMovementEdits } from "../../shared/references/edits.ts";
import type { GameReference } from "../../shared/references/reference.ts";
import { REFERENCES, referenceGaps, referenceOf } from "../../shared/references/references.ts";
import { referenceText } from "../../shared/references/text.ts";
import { type ToolOutput, toolError, toolOk } from "../../shared/tools/tool.ts";
import type { WikiAnswer } from "../partner/wiki.ts";
import { applied, oneStep } from "./call/edit-game.ts";
import type { ToolHandlers } from "./handler.ts";

/**
 * Typing the group as a Pick of ToolHandlers makes the compiler check it: a handler that is left
 * out, misspelt or takes the wrong input doesn't compile. These three only read shared text, so
 * they take no call context.
 */
export const SKILLS_HANDLERS: Pick<ToolHandlers, "get_guide" | "list_skills" | "read_skill"> = {
  get_guide({ topic }) {
    // The guide's text passes through pricedText before the check, so the test is on the final
    // text: anything falsy counts as an unknown topic, and the error then lists the topics that
    // can be asked for.
    const guide = pricedText(getGuide(topic));
    if (guide) return toolOk(guide);
    return toolError(`No guide on "${topic}". Topics: ${GUIDE_TOPICS.join(", ")}.`);
  },

  list_skills: () => toolOk(`${SKILLS.length} skills; read_skill gives one in full:\n${skillsList()}`),

  read_skill({ name }) {
    const skill = skillByName(name);
    if (!skill) return toolError(`No skill "${name}". list_skills names them.`);
    // The skill reads as Markdown: its name is the heading, its description comes right under it,
    // and a blank line sets the body apart.
    return toolOk(`# ${skill.name}\n${skill.description}\n\n${skill.body}`);
  },
};

/**
 * The two work as a pair: a search gives numbered sections with their paths, and reading takes a
 * page and, if wanted, a section. Both reach the wiki through deps.wiki and hand any answer that
 * isn't ok to unanswered, so a refusal reads the same from either.
 */
export const WIKI_HANDLERS: Pick<ToolHandlers, "search_wiki" | "read_wiki"> = {
  async search_wiki({ query: asked, limit }, { deps }) {
    const query = asked.trim();
    // The length is taken after trimming, so "  a " counts as one character and is refused before
    // the wiki is asked.
    if (query.length < 2) return toolError('Say what to find in the game wiki, e.g. "roll invulnerability".');
    const found = await deps.wiki.searchWiki(query, limit);
    // This has to come before any use of found.value, which the type gives only to an answer that
    // is ok.
    if (!found.ok) return unanswered(found);
    // No match is an ordinary result, not an error: the reply suggests other words so that the
    // search can be tried again.
    if (found.value.length === 0) {
      return toolOk(
        `Nothing in the game wiki matches "${query}". Try other words (a genre, a system, a value's name).`,
      );
    }
    // Each hit becomes one block. The three spaces in the joiner set the trail and snippet under
    // the text after "1. ". A hit with no section shows its page name instead, and the fixed "en"
    // locale writes 12345 as 12,345 on any computer.
    const lines = found.value.map(({ path, section, page, chars, trail, snippet }, index) =>
      [`${index + 1}. ${path} › ${section || page} (${chars.toLocaleString("en")} characters)`, trail, snippet].join(
        "\n   ",
      ),
    );
    const head = `${lines.length} sections from the game wiki:`;
    return toolOk([head, ...lines, "read_wiki with a page and section gives one in full."].join("\n"));
  },

  async read_wiki({ page: asked, section }, { deps }) {
    const page = asked.trim();
    if (page === "") return toolError("Name a page of the game wiki (search_wiki names them).");
    // A section that is missing or only spaces becomes undefined, so the wiki is asked for the
    // page without one.
    const found = await deps.wiki.readWiki(page, section?.trim() || undefined);
    if (!found.ok) return unanswered(found);
    const { path, section: part, text, sections = [] } = found.value;
    // What decides here is the section in the answer, not the one asked for. A whole page ends
    // with the list of its sections, so that a later call can name one; a single section ends with
    // its text.
    const rest = part ? [] : ["", "Sections on this page:", ...sections];
    return toolOk([part ? `${path} › ${part}` : path, "", text, ...rest].join("\n"));
  },
};

/** Who has no wiki carries on without it: that is no failure. */
function unanswered({ why, message }: Extract<WikiAnswer<unknown>, { ok: false }>): ToolOutput {
  // Callers pass the failed answer on whole, because its reason picks the kind of reply: "none"
  // gives the message as a normal result, and every other reason gives it as an error.
  return why === "none" ? toolOk(message) : toolError(message);
}

/**
 * Listing gives the ids that the other two take. Those two look the study up first and answer an
 * unknown one with noReference; only apply_reference is given the game, since it alone changes the
 * design.
 */
export const REFERENCE_HANDLERS: Pick<ToolHandlers, "list_references" | "get_reference" | "apply_reference"> = {
  list_references() {
    const lines = REFERENCES.map((study) => {
      const { id, name, genre, source, support } = study;
      // With 12 supported features listed and 3 gaps, this reads "3 of 12 features the engine
      // can't fully do yet".
      const gaps = `${referenceGaps(study).length} of ${support.length} features the engine can't fully do yet`;
      return `- ${name} (${id}): ${genre}; from ${source.pages.length} pages of the game wiki; ${gaps}.`;
    });
    return toolOk(lines.length > 0 ? lines.join("\n") : "No game references yet.");
  },

  get_reference({ ref, parts }) {
    const study = referenceOf(ref);
    if (!study) return toolError(noReference(ref));
    const { pages, notes } = study.source;
    const from = `From the game wiki: ${pages.join(", ")} (read_wiki has each page in full).`;
    return toolOk(`${referenceText(study, parts)}\n\n${from}${notes ? ` ${notes}` : ""}`);
  },

  async apply_reference({ ref, only }, { game }) {
    const study = referenceOf(ref);
    if (!study) return toolError(noReference(ref));
    // Movement alone is its own path with its own edits and a shorter report. Any other value of
    // only, or none, takes the whole look below.
    if (only === "movement") {
      const { edits, applied: lines } = referenceMovementEdits(game.design, study);
      // With no edits there is nothing to apply, so the lines that came back with them become the
      // error and the design stays as it was.
      if (edits.length === 0) return toolError(lines.join(" "));
      const text = [`Made the game move like ${study.name}, keeping its own look:`, ...lines.map(listed)].join("\n");
      return applied(game, oneStep(edits), text);
    }
    const { edits, text, gaps } = wholeLook(game.design, study);
    // The gaps go along as data beside the text, so the names of the features still to build can
    // be read without parsing the report.
    return applied(game, oneStep(edits), text, { gaps });
  },
};

/**
 * Works out the edits and the report but applies nothing; apply_reference does that with what it
 * returns.
 */
function wholeLook(design: Design, study: GameReference) {
  const { edits, applied: lines, gaps } = referenceEdits(design, study);
  const text = [
    `Made the game look and feel like ${study.name}, in one step:`,
    ...lines.map(listed),
    "",
    `Build these of its ${study.support.length} features in the game's code (read_wiki has how it does them):`,
    ...gaps.map(({ feature, status, how }) => `- ${feature} (${status}): ${how}`),
    "",
    `get_reference "${study.id}" has the rest of it (HUD, screens, the loop, systems, levels); read_wiki has its pages in full.`,
  ].join("\n");
  // The text above explains each gap with its status and how it works, while the returned list
  // keeps just the feature names.
  return { edits, text, gaps: gaps.map(({ feature }) => feature) };
}

function listed(line: string): string {
  return `- ${line}`;
}

function noReference(ref: string): string {
  // Each study is shown with its id in brackets, so the error itself holds what a second try
  // needs. With no studies at all the joined list is empty, and the reply says so instead of
  // ending in an empty list.
  const known = REFERENCES.map(({ name, id }) => `${name} (${id})`).join(", ");
  return known ? `No game reference "${ref}". References: ${known}.` : "No game references yet.";
}
