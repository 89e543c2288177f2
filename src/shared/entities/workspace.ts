import { z } from "zod";

export const WorkspaceTab = z.enum(["flow", "blueprints", "levels", "game"]).describe("A workspace tab");
export type WorkspaceTab = z.infer<typeof WorkspaceTab>;

export const TAB_NAMES: Record<WorkspaceTab, string> = {
  flow: "Game flow",
  blueprints: "Blueprints",
  levels: "Levels",
  game: "Game",
};

export function tabName(tab: string): string {
  return Object.hasOwn(TAB_NAMES, tab) ? TAB_NAMES[tab as WorkspaceTab] : tab;
}
