/** What serves each tool: all that the catalog describes. */
import type { ToolName } from "../../shared/tools/catalog.ts";
import { ANIMATING_HANDLERS } from "./animating.ts";
import { ANIMATION_HANDLERS } from "./design/animations.ts";
import { CHANGES_HANDLERS } from "./design/changes.ts";
import { DESIGN_HANDLERS } from "./design/document.ts";
import { OBJECTS_HANDLERS } from "./design/objects.ts";
import { READ_HANDLERS } from "./design/reading.ts";
import { RIG_HANDLERS } from "./design/rigs.ts";
import { AUDIO_HANDLERS } from "./design/sounds.ts";
import { BLUEPRINT_HANDLERS } from "./design/stages.ts";
import { CONTENT_HANDLERS } from "./design/story.ts";
import { DRAWING_HANDLERS } from "./drawing.ts";
import { GAME_CODE_HANDLERS } from "./game/code.ts";
import { LIVE_PLAY_HANDLERS } from "./game/live-play.ts";
import type { ToolHandlers } from "./handler.ts";
import { REFERENCE_HANDLERS, SKILLS_HANDLERS, WIKI_HANDLERS } from "./knowledge.ts";
import { LIBRARY_HANDLERS } from "./library.ts";
import { LOOKS_HANDLERS } from "./looks.ts";
import { MAKING_HANDLERS } from "./making.ts";
import { ART_HANDLERS } from "./scale.ts";
import { SESSION_HANDLERS } from "./session.ts";
import { VIEWING_HANDLERS } from "./viewing.ts";

/**
 * Groups are spread from top to bottom, so if two of them held the same tool name, the lower one
 * would replace the upper without a word. A tool is reachable through handlerOf only when its
 * group is spread here; importing the group isn't enough.
 */
const HANDLERS: ToolHandlers = {
  ...SESSION_HANDLERS,
  ...SKILLS_HANDLERS,
  ...WIKI_HANDLERS,
  ...REFERENCE_HANDLERS,
  ...READ_HANDLERS,
  ...VIEWING_HANDLERS,
  ...CHANGES_HANDLERS,
  ...DESIGN_HANDLERS,
  ...OBJECTS_HANDLERS,
  ...ANIMATION_HANDLERS,
  ...RIG_HANDLERS,
  ...BLUEPRINT_HANDLERS,
  ...LIBRARY_HANDLERS,
  ...LOOKS_HANDLERS,
  ...DRAWING_HANDLERS,
  ...ANIMATING_HANDLERS,
  ...MAKING_HANDLERS,
  ...ART_HANDLERS,
  ...CONTENT_HANDLERS,
  ...AUDIO_HANDLERS,
  ...GAME_CODE_HANDLERS,
  ...LIVE_PLAY_HANDLERS,
};

/**
 * The cast is for the compiler and checks nothing at run time: the name comes in as a plain
 * string. That is why the result may be undefined, and why a caller has to deal with that case
 * before it runs the handler.
 */
export function handlerOf(name: string): ToolHandlers[ToolName] | undefined {
  return HANDLERS[name as ToolName]; // catalogued tools alone are looked up
}
