import { z } from "zod";
import { Point, Size } from "./primitives.ts";

export const SpriteSize = Size.extend({
  hand: Point.optional().describe("The front hand on the processed image, px"),
  rev: z.string().max(16).optional().describe("A short hash of the processed image's pixels"),
}).describe("A processed image's size");
export type SpriteSize = z.infer<typeof SpriteSize>;

/** Changes with a processed picture; in the picture's address, it makes the window load a changed one anew. */
export function spriteVersion({ width, height, rev }: SpriteSize): string {
  return `${width}x${height}${rev ? `.${rev}` : ""}`;
}

export const ArtChecks = z
  .object({
    warnings: z.array(z.string()).default([]).describe("Problems found in the art"),
    leak: z.number().optional().describe("Backdrop leak score"),
  })
  .describe("Checks on generated art");
export type ArtChecks = z.infer<typeof ArtChecks>;

export const ImageRef = z
  .object({
    id: z.string().describe("Image id in .plumora/images"),
    prompt: z.string().default("").describe("The prompt it was made from"),
    source: z.enum(["generated", "uploaded"]).describe("Generated or uploaded"),
    createdAt: z.string().describe("When it was made"),
    model: z.string().optional().describe("The image model"),
    sprite: SpriteSize.optional().describe("Size of the processed game asset (images/<id>.cut.png)"),
    views: z
      .object({
        side: SpriteSize.optional().describe("Side view size"),
        up: SpriteSize.optional().describe("Back view size"),
      })
      .optional()
      .describe("Turnaround views: images/<id>.side.png and <id>.up.png"),
    checks: ArtChecks.optional().describe("Backdrop leak and shape checks"),
    inputs: z
      .object({
        // An older record has no `v`: its brief hash was made another way and can't be compared.
        v: z.literal(2).optional().describe("How the brief hash was made: 2 = the looks only"),
        brief: z.string().describe("Hash of the brief's looks"),
        style: z.string().describe("Hash of the style"),
      })
      .optional()
      .describe("What it was drawn from, to tell when it's out of date"),
  })
  .describe("An image in the project's image store");
export type ImageRef = z.infer<typeof ImageRef>;

/** The most earlier pictures that an object or a Story entry holds. */
const VERSIONS = 8;

/** The earlier pictures, newest first, once `next` or nothing takes the place of `replaced`. */
export function kept(replaced: ImageRef | undefined, earlier: readonly ImageRef[], next?: ImageRef): ImageRef[] {
  const versions = new Map<string, ImageRef>();
  for (const picture of replaced ? [replaced, ...earlier] : earlier) {
    if (picture.id !== next?.id && !versions.has(picture.id)) versions.set(picture.id, picture);
  }
  return [...versions.values()].slice(0, VERSIONS);
}
