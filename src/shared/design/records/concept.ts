/*
 * Describes one section of the concept document; a section without a body parses to empty text.
 */
import { z } from "zod";

export const ConceptSection = z
  .object({
    id: z.string().describe("Id"),
    title: z.string().min(1).max(80).describe("Heading"),
    body: z.string().default("").describe("Markdown"),
  })
  .describe("One section of the concept document");
export type ConceptSection = z.infer<typeof ConceptSection>;
