import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { ScaleContract } from "../../shared/design/records/scale-contract.ts";
import { type Edit, type Failure, fail, type Patch } from "../../shared/edits/edit.ts";
import type { ScalePatch } from "../../shared/edits/scale.ts";
import { useBlueprint } from "../state/blueprint.ts";

type PatchInput = Patch<BoardNode> | ((object: BoardNode, design: Design) => Patch<BoardNode> | null);

/** Changes one object. As a function the change is built from what the object is when its turn comes. */
export function useUpdate(id: string) {
  const { apply, save } = useBlueprint();
  const edit =
    (input: PatchInput) =>
    (design: Design): Edit | Failure | null => {
      const object = byId(design.board).get(id);
      if (!object) return fail("it was removed meanwhile");
      const patch = typeof input === "function" ? input(object, design) : input;
      return patch ? { type: "node.update", id, patch } : null;
    };
  return {
    /** For what no field can show the answer of. */
    update: (input: PatchInput) => apply(edit(input)),
    /** For a field's `onSave`. */
    save: (input: PatchInput) => save(edit(input)),
  };
}

/** Changes the numbers that the whole game is sized and moved by. */
export function useScale() {
  const { apply, save } = useBlueprint();
  const edit =
    (input: ScalePatch | ((scale: ScaleContract) => ScalePatch)) =>
    (design: Design): Edit => ({
      type: "style.scale",
      patch: typeof input === "function" ? input(design.style.scale) : input,
    });
  return {
    update: (input: Parameters<typeof edit>[0]) => apply(edit(input)),
    save: (input: Parameters<typeof edit>[0]) => save(edit(input)),
  };
}
