import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { ChatContext, describeContext } from "./chat-context.ts";
import { tabName } from "./collections.ts";

const design = Design.parse({ version: 3, board: [{ id: "n_1", key: "door", name: "Wooden door" }] });

function describe(...selection: { kind: string; id: string; part?: string }[]): string {
  const labelled = selection.map((ref) => ({ ...ref, label: "chip" }));
  return describeContext(design, ChatContext.parse({ tab: "blueprints", selection: labelled }));
}

test("the AI is told what the user has selected", () => {
  expect(describe({ kind: "object", id: "n_1", part: "rig/cloak/extra" }, { kind: "style", id: "style" })).toBe(
    `What the user has open and selected ("this" and "here" mean these):
- Selected object: "Wooden door" (id n_1), its rig node (cloak)
- Selected: Style`,
  );
  expect(describe({ kind: "node", id: "n_1", part: "rig" })).toMatch(/\(id n_1\), its rig node$/);
  expect(describe({ kind: "node", id: "n_1", part: "/cloak" })).toMatch(/\(id n_1\)$/);
});

test("what isn't in the design is left out", () => {
  expect(describe()).toBe("");
  expect(describe({ kind: "level", id: "l_1" }, { kind: "node", id: "n_gone" }, { kind: "style", id: "other" })).toBe(
    "",
  );
});

test("a tab has a name, and an unknown one is its own", () => {
  expect([tabName("flow"), tabName("constructor")]).toEqual(["Game flow", "constructor"]);
});
