/** Who is in a game is written before the game is made from it: how they play, look and talk follows from who they are. */
import { hasWorld, storyGaps, storyGapsFor } from "../../../shared/brief/story-gaps.ts";
import { norm, storyOf } from "../../../shared/brief/story-links.ts";
import { cutText } from "../../../shared/cut-text.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byKey } from "../../../shared/design/lookup.ts";
import type { ToolInput, ToolName } from "../../../shared/tools/catalog.ts";
import { detailsOf } from "../../prompts/concept-sheets.ts";

const MAKES: ReadonlySet<string> = new Set<ToolName>([
  "write_mechanic",
  "set_scale",
  "apply_reference",
  "break_down_game",
  "add_objects",
  "use_library_images",
  "generate_style_frame",
  "draw_concept_sheet",
  "generate_object_images",
  "generate_animations",
  "generate_terrain_art",
  "write_sounds",
  "generate_sounds",
  "write_file",
  "edit_file",
  "delete_file",
  "configure_project",
]);

const ECHO_CHARS = 360;

type AddedObjects = ToolInput<"add_objects">["objects"];

/** What an AI is told that would make a game whose Story isn't written yet; null when it may go on. */
export function storyHold(tool: string, design: Design, hasCode: boolean, added: AddedObjects = []): string | null {
  if (!MAKES.has(tool)) return null;
  const world = hasCode ? [] : storyGaps(design);
  const gaps = [...new Set([...world, ...storyGapsFor(design, added)])].map((gap) => `- ${gap}`);
  if (gaps.length === 0) return null;
  if (world.length === 0) {
    return [
      "Story first: a character or creature is written in the Story before it's made, so how it plays, looks and talks comes from who it is.",
      ...gaps,
      "Write them (write_character, write_lore, with their panels), then add the objects again.",
    ].join("\n");
  }
  return [
    "Story first: this game's world isn't written yet, and its mechanics, objects, art and code are made from it. Write it now (read_skill worldbuilding; write_character, write_lore with their panels), then carry on with this:",
    ...gaps,
    "Then write the Game document's other parts from it: who each one is decides how they play, look and talk.",
    ...(hasWorld(design)
      ? []
      : [
          'A game with no world at all (an abstract puzzle, no characters or creatures) says so instead: its World and story part (write_concept_section) begins "None".',
        ]),
  ].join("\n");
}

/** What the Story says of the characters and creatures that have just been added; empty when it says nothing. */
export function storyEcho(design: Design, added: AddedObjects): string {
  const names = new Set(added.map(({ name }) => norm(name)));
  const told = new Set<string>();
  const lines = design.board.flatMap((object) => {
    const isSomebody = object.kind === "character" || object.kind === "creature";
    const link = isSomebody && names.has(norm(object.name)) ? storyOf(design, object) : undefined;
    if (!link || told.has(`${link.kind}:${link.key}`)) return [];
    told.add(`${link.kind}:${link.key}`);
    const character = link.kind === "character" ? byKey(design.characters).get(link.key) : undefined;
    const entry = character ?? byKey(design.lore).get(link.key);
    if (!entry) return [];
    const behaviour = entry.panels
      .flatMap((panel) => (panel.kind === "text" && /behaviou?r/i.test(panel.title) ? panel.body.trim() : []))
      .find(Boolean);
    const says = [
      clip("bio" in entry ? entry.bio : entry.description),
      detailsOf(entry.panels),
      behaviour ? `Behaviour: ${clip(behaviour)}` : "",
    ];
    return [`- ${object.name}: ${says.filter(Boolean).join(" · ")}`];
  });
  if (lines.length === 0) return "";
  const lead =
    "From the Story, who each one is: its How it plays, its mechanics, its lines and its look follow it (update_object where they don't yet):";
  return ["", "", lead, ...lines].join("\n");
}

/** On one line, and cut between words. */
function clip(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length <= ECHO_CHARS ? line : `${cutText(line, ECHO_CHARS).replace(/ [^ ]*$/, "")}…`;
}
