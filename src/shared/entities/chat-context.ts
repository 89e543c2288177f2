import { z } from "zod";
import type { Design } from "../design/design.ts";
import { collectionOf, tabName, WorkspaceTab } from "./collections.ts";

const PAGES = {
  concept: "Game document (Design tab)",
  style: "Style page (Design tab)",
  story: "Story page (Design tab)",
  objects: "Objects page (Library tab)",
  sounds: "Sounds page (Library tab)",
} as const;

export const SelectionRef = z
  .object({
    kind: z
      .string()
      .describe('"level" | "placement" | "region" | "node" | "section" | "mechanic" | later "row" | "dnode"'),
    id: z.string().describe("Id"),
    parent: z.string().optional().describe("placement/region: the level id; row: the table id"),
    part: z
      .string()
      .max(60)
      .optional()
      .describe(
        'A part of it: an object\'s blueprint node ("brief", "style", "mechanics", "concept", "rig", "animations", "autotile"), optionally with what\'s picked in it ("rig/cloak")',
      ),
    label: z.string().max(80).describe('Chip text, e.g. "Wooden door (14, 9)"'),
  })
  .describe("Something the user selected");
export type SelectionRef = z.infer<typeof SelectionRef>;

export const ChatContext = z
  .object({
    tab: WorkspaceTab,
    page: z
      .enum(Object.keys(PAGES) as [keyof typeof PAGES])
      .optional()
      .describe("The page that is open there"),
    levelId: z.string().optional().describe("The open level"),
    selection: z.array(SelectionRef).max(24).default([]).describe("Selected things"),
    viewport: z
      .object({
        x: z.number().describe("X"),
        y: z.number().describe("Y"),
        w: z.number().describe("Width"),
        h: z.number().describe("Height"),
      })
      .optional()
      .describe("The visible area, in cells"),
  })
  .describe("What the user is looking at");
export type ChatContext = z.infer<typeof ChatContext>;

/** Where the user is, as a name for the AI partner. */
export function placeName({ tab, page }: Pick<ChatContext, "tab" | "page">): string {
  return page ? PAGES[page] : `${tabName(tab)} tab`;
}

/**
 * What the user has selected, told to the AI partner; empty when none of it is in the design. `asName`: what becomes of names
 * and ids, which can come from anywhere.
 */
export function describeContext(design: Design, context: ChatContext, asName = (name: string) => name): string {
  const lines = context.selection.flatMap((selected) => describeSelected(design, selected, asName) ?? []);
  if (lines.length === 0) return "";
  return ['What the user has open and selected ("this" and "here" mean these):', ...lines].join("\n");
}

function describeSelected(
  design: Design,
  { kind, id, part = "" }: SelectionRef,
  asName: (name: string) => string,
): string | undefined {
  const collection = collectionOf(kind === "object" ? "node" : kind);
  const value = collection?.get(design, id);
  if (!collection || value == null) return undefined;
  if (collection.singleton) return `- Selected: ${collection.label}`;
  const [node, picked] = part.split("/");
  const open = node ? `, its ${node} node${picked ? ` (${picked})` : ""}` : "";
  return `- Selected ${collection.label.toLowerCase()}: "${asName(collection.name(value) || id)}" (id ${asName(id)})${open}`;
}
