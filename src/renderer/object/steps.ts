/** The parts of an object's page: which steps it has, and where a link leads. */
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { ObjectView } from "../../shared/planning/object-view.ts";
import type { Stage } from "../../shared/planning/stages.ts";

export type StepId = "sheet" | "concept" | "autotile" | "animations";
export type SectionId = "brief" | "mechanics" | "details" | StepId;

export type Step = { section: StepId; title: string; blurb: string };

const PICTURE_TITLE = { sprite: "Concept", tile: "Tile", background: "Background" } as const;

/** The steps in which an object is made, in their order. */
export function pageSteps({ stages, slots }: Pick<ObjectView, "stages" | "slots">, object: BoardNode): Step[] {
  const { name, kind } = object;
  const format = formatOf(object);
  const blurbs = {
    sprite: `The picture of ${name} the game uses.`,
    tile: "The tile the levels repeat.",
    background: "The full-screen picture behind the levels.",
  };
  const pictures: Step[] = stages.includes("sheet")
    ? [
        {
          section: "sheet",
          title: "Concept sheet",
          blurb: `How ${name} looks from the front, three-quarter, side and back, before its sprite.`,
        },
        {
          section: "concept",
          title: "Sprite",
          blurb: `Turn it into a ${kind}: the game's sprite, drawn after the sheet.`,
        },
      ]
    : [{ section: "concept", title: PICTURE_TITLE[format], blurb: blurbs[format] }];
  return [
    ...pictures,
    ...(slots.autotile === "no"
      ? []
      : [{ section: "autotile", title: "Edges", blurb: "Its edges and corners, so it joins up in levels." } as const]),
    ...(slots.animations === "no" ? [] : [{ section: "animations", title: "Animations", blurb: "" } as const]),
  ];
}

/** The section that a link's part leads to. */
export function sectionOf(part: string | null | undefined, steps: readonly Step[]): SectionId | null {
  if (!part) return null;
  if (part === "brief") return "brief";
  const wanted = part === "rig" ? "animations" : part;
  return steps.find(({ section }) => section === wanted)?.section ?? "details";
}

/** The stage of its making that a section shows. */
export function stageOfSection(section: SectionId | null): Stage | undefined {
  return section === null || section === "mechanics" || section === "details" ? undefined : section;
}
