/** An object's animations as they are asked for. Nothing is drawn here. */
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { Animation } from "../../../shared/design/records/animation.ts";
import { filmedSteps } from "../../../shared/moves/presets.ts";
import { animationWordProblems } from "../../../shared/planning/animation-words.ts";
import type { ToolInput } from "../../../shared/tools/catalog.ts";
import { byName, toolError } from "../../../shared/tools/tool.ts";
import { loopsUnasked } from "../../prompts/clips.ts";
import { applied } from "../call/edit-game.ts";
import { noObject } from "../call/find-object.ts";
import { rewrite } from "../call/texts-read.ts";
import type { ToolHandlers } from "../handler.ts";

const DEFAULT_FRAMES = Animation.shape.frames.parse(undefined);

type Asked = Pick<ToolInput<"set_animation">, "name" | "description" | "loop" | "userWording">;

export const ANIMATION_HANDLERS: Pick<ToolHandlers, "set_animation" | "remove_animation"> = {
  set_animation({ objectId, userWording, ...fields }, call) {
    const find = ({ board }: Design) => byId(board).get(objectId);
    const object = find(call.game.design);
    if (!object) return toolError(noObject(objectId));
    const { name, description, loop, holds, events = [] } = fields;
    const existing = byName(object.animations, name);
    const problem = wordProblems([{ name, description, loop: loop ?? existing?.loop, userWording }]);
    if (problem) return toolError(problem);

    const frames = fields.frames ?? existing?.frames ?? DEFAULT_FRAMES;
    if (holds && holds.length !== frames) {
      return toolError(`holds has ${holds.length} entries; give one per frame (${frames}).`);
    }
    const steps = (existing && filmedSteps(existing)) ?? frames;
    const late = events.find(({ frame }) => frame >= steps);
    if (late) {
      const has = `"${name}" has ${steps} frames (0 to ${steps - 1})`;
      return toolError(`The ${late.type} event is on frame ${late.frame}, but ${has}.`);
    }
    const added = existing ? {} : { loop: loopsUnasked(fields) };
    return rewrite(call, {
      find,
      edit(_, join) {
        const own = { animations: [fields] };
        return { type: "animation.upsert", nodeId: objectId, ...added, ...join(own, own).animations[0], name };
      },
      answer: () => `Set the "${name}" animation.`,
      reader: "get_entity",
      isAlwaysMade: true,
    });
  },

  remove_animation({ objectId, name }, { game }) {
    const animation = byName(byId(game.design.board).get(objectId)?.animations ?? [], name);
    if (!animation) return toolError(`no animation "${name}" on ${objectId}`);
    return applied(
      game,
      { type: "animation.remove", nodeId: objectId, id: animation.id },
      `Removed the "${animation.name}" animation.`,
    );
  },
};

/** Why animations described so would come out wrong; null when nothing speaks against them. */
export function wordProblems(animations: readonly Asked[]): string | null {
  const lines = animations.flatMap(({ name, description, loop, userWording }) => {
    if (description === undefined || userWording) return [];
    return animationWordProblems({ name, description, loop }).map((problem) => `- ${name}: ${problem}`);
  });
  if (lines.length === 0) return null;
  return [
    "These animation descriptions would likely come out wrong when animated:",
    ...lines,
    "Rewrite each as one short, physical sentence of what the body does in place. Set userWording only when the user asked for exactly these words.",
  ].join("\n");
}
