import { Immer } from "immer";
import type { Design } from "../design/design.ts";
import { revalidate } from "../design/frozen.ts";
import { animationHandlers } from "./animations.ts";
import { type Edit, type EditResult, fail, type HandlerTable, issues } from "./edit.ts";
import { historyHandlers } from "./history.ts";
import { looksHandlers } from "./looks.ts";
import { mechanicHandlers } from "./mechanics.ts";
import { nodeHandlers } from "./nodes.ts";
import { rigHandlers } from "./rig.ts";
import { scaleHandlers } from "./scale.ts";
import { sectionHandlers } from "./sections.ts";
import { audioHandlers } from "./sounds.ts";
import { contentHandlers } from "./story.ts";
import { styleHandlers } from "./style.ts";

const coreHandlers: HandlerTable = {
  ...sectionHandlers,
  ...styleHandlers,
  ...nodeHandlers,
  ...animationHandlers,
  ...mechanicHandlers,
  batch: () => fail("a batch is applied by applyEdit"),
};

const artHandlers: HandlerTable = { ...scaleHandlers, ...rigHandlers };

export const EDIT_HANDLERS = {
  core: coreHandlers,
  history: historyHandlers,
  art: artHandlers,
  looks: looksHandlers,
  content: contentHandlers,
  audio: audioHandlers,
} as const satisfies Record<string, HandlerTable>;

export const EDIT_ROUTES = {
  rename: "core",
  "section.upsert": "core",
  "section.remove": "core",
  "section.move": "core",
  "concept.set": "core",
  "style.set": "core",
  "style.addReference": "core",
  "style.removeReference": "core",
  "node.add": "core",
  "node.update": "core",
  "node.remove": "core",
  batch: "core",
  "animation.upsert": "core",
  "animation.remove": "core",
  "animation.sheet": "core",
  "animation.keep": "core",
  "animation.restore": "core",
  "mechanic.upsert": "core",
  "mechanic.remove": "core",
  "entity.restore": "history",
  "sync.apply": "history",
  "style.scale": "art",
  "rig.set": "art",
  "rig.anim": "art",
  "rig.anim.remove": "art",
  "rig.part": "art",
  "rig.part.remove": "art",
  "snapshot.upsert": "looks",
  "snapshot.remove": "looks",
  "snapshot.use": "looks",
  "node.sheet": "looks",
  "mood.pin": "looks",
  "mood.unpin": "looks",
  "character.upsert": "content",
  "character.remove": "content",
  "lore.upsert": "content",
  "lore.remove": "content",
  "sound.upsert": "audio",
  "sound.remove": "audio",
} as const satisfies Record<string, keyof typeof EDIT_HANDLERS>;

export type EditType = keyof typeof EDIT_ROUTES;

const MAX_BATCH = 2000;

/** Freezing is left to validation: the values of an edit pass through the draft, and the edit is its caller's. */
const immer = new Immer({ autoFreeze: false });

/** Applies one edit, or a batch, to a design and gives the new design. Never changes what it is given. */
export function applyEdit(current: Design, edit: Edit): EditResult {
  const type: unknown = edit?.type;
  if (type === "batch") return applyBatch(current, edit.edits);
  if (typeof type !== "string" || !Object.hasOwn(EDIT_ROUTES, type)) return fail(`unknown edit type "${type}"`);
  const handlers: HandlerTable = EDIT_HANDLERS[EDIT_ROUTES[type as EditType]];
  const handler = handlers[type];
  if (!handler) return fail(`no handler for ${type}`);

  const draft = immer.createDraft(current) as Design;
  let changed: Design;
  let answer: ReturnType<typeof handler>;
  try {
    answer = handler(draft, edit, { before: current });
    if (!answer.ok) return answer;
    changed = answer.design ?? (immer.finishDraft(draft) as Design);
  } catch (error) {
    return fail(error instanceof Error ? error.message : String(error));
  }

  const checked = revalidate(changed, current);
  if (!checked.ok) return fail(issues(checked.issues));
  return result(checked.design, answer.id, answer.warnings);
}

/** Applies edits in order, all or nothing. Each one sees the design that those before it left. */
function applyBatch(current: Design, edits: unknown): EditResult {
  if (!Array.isArray(edits)) return fail("batch: edits must be a list of edits");
  if (edits.length > MAX_BATCH) return fail(`batch: at most ${MAX_BATCH} edits`);
  let design = current;
  let id: string | undefined;
  const warnings: string[] = [];
  for (const edit of edits) {
    const applied = applyEdit(design, edit);
    if (!applied.ok) return edits.length === 1 ? applied : fail(`${edit?.type}: ${applied.error}`);
    design = applied.design;
    id = applied.id ?? id;
    if (applied.warnings) warnings.push(...applied.warnings);
  }
  return result(design, id, warnings);
}

function result(design: Design, id?: string, warnings: string[] = []): EditResult {
  return {
    ok: true,
    design,
    ...(id === undefined ? {} : { id }),
    ...(warnings.length > 0 ? { warnings } : {}),
  };
}
