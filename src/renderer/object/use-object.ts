import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { ScaleContract } from "../../shared/design/records/scale-contract.ts";
import { fail } from "../../shared/edits/edit.ts";
import { type ScalePatch, scalePatch } from "../../shared/edits/scale.ts";
import { useBlueprint } from "../state/blueprint.ts";

/** Some of an object's properties; null takes one away. */
type Patch = { [Field in keyof BoardNode]?: BoardNode[Field] | null };
type PatchInput = Patch | ((object: BoardNode, design: Design) => Patch | null);

/** Changes one object. As a function the change is built from what the object is when its turn comes. */
export function useUpdate(id: string) {
  const { apply, save } = useBlueprint();
  const edit = (input: PatchInput) => (design: Design) => {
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
  const edit = (input: ScalePatch | ((scale: ScaleContract) => ScalePatch)) => (design: Design) => ({
    type: "style.scale",
    patch: scalePatch(typeof input === "function" ? input(design.style.scale) : input),
  });
  return {
    update: (input: Parameters<typeof edit>[0]) => apply(edit(input)),
    save: (input: Parameters<typeof edit>[0]) => save(edit(input)),
  };
}
