import type { Design } from "../design/design.ts";
import { formatOf } from "../design/node-facts.ts";
import { scaleOf, viewPx } from "./resolve.ts";
import { cellsOf, displayHeight, formatCells, lineupOrder, playerNode } from "./sizes.ts";
import { percent, scaleParagraph } from "./text.ts";
import type { ScaleWarning } from "./warnings.ts";

/** The scale, every sprite's size against the screen, and the warnings given, as the AI partner reads them. */
export function scaleReport(design: Design, warnings: readonly ScaleWarning[] = []): string {
  const { style, board } = design;
  const scale = scaleOf(design);
  const visible = viewPx(scale).height;
  const player = playerNode(design);

  const sizes = lineupOrder(design).map((node) => {
    const height = displayHeight(style, node);
    const role = node.id === player?.id ? "player, " : "";
    const cells = formatCells(cellsOf(style, node));
    return `- ${node.name} (${role}${node.kind}, id ${node.id}): ${cells} cells, ${height} px, ${percent(height, visible)}% of the screen`;
  });
  const ui = board
    .filter((node) => node.kind === "ui" && formatOf(node) === "sprite")
    .map((node) => {
      const height = displayHeight(style, node);
      return `- ${node.name} (id ${node.id}): ${height} px, ${percent(height, scale.viewport.height)}% of the screen`;
    });

  const blocks = [[scaleParagraph(design)]];
  blocks.push(sizes.length ? ["Sizes (on-screen height):", ...sizes] : ["Sizes: no sprites on the board yet."]);
  if (ui.length) blocks.push(["UI (screen space):", ...ui]);
  if (warnings.length) blocks.push(["Warnings:", ...warnings.map(({ text }) => `- ${text}`)]);
  return blocks.map((lines) => lines.join("\n")).join("\n\n");
}
