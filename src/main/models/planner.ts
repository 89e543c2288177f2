/** Asks the user's AI which objects a game, or one painted place of it, still needs. */
import type { z } from "zod";
import { designBrief } from "../../shared/brief/brief.ts";
import { cutText } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import type { LoreEntry } from "../../shared/design/records/story.ts";
import { aTypeOf, contextOf } from "../prompts/concept-sheets.ts";
import { lineOf } from "../prompts/words.ts";
import { isSpatial, type ObjectPlan, planSchema } from "./object-plan.ts";

/** Answers one question in the form that a schema gives. It fails with a sentence for the user. */
export type TextModel = <Answer>(question: {
  instructions: string;
  text: string;
  /** A picture that belongs to the question, as an address that holds it. */
  picture?: string;
  schema: z.ZodType<Answer>;
  abortSignal?: AbortSignal;
}) => Promise<{ answer: Answer; metadata?: unknown }>;

export type PlannedObjects = ObjectPlan & { costUsd: number };

/** What a paid text model says that an answer cost, in US dollars. The user's own AI names no price. */
function reportedCost(metadata: unknown): number {
  const cost = (metadata as { openrouter?: { usage?: { cost?: unknown } } } | undefined)?.openrouter?.usage?.cost;
  return typeof cost === "number" && Number.isFinite(cost) ? cost : 0;
}

type Job = { model: TextModel; design: Design; abortSignal?: AbortSignal };

export async function planObjects({ model, design, abortSignal }: Job): Promise<PlannedObjects> {
  const there = design.board.map(({ name, kind }) => `- ${name} (${kind})`);
  const { answer, metadata } = await model({
    instructions:
      "You break a 2D game down into every object it is built from, like lego blocks, so its art can be made and its levels built from the pieces. Go through the concept and the mechanics. Every area of the game needs its floors, walls, exits and props; every mechanic needs its things: what the player uses, collects, fights and sees on screen. Break things down as far as they can be reused: one wall section, not a wall; a tree, not a forest; a door, not a room. Plain names, no duplicates.",
    text: [
      "The design:",
      designBrief(design),
      ...(there.length > 0
        ? [`Already in the game (don't list these again, or the same thing under another name):\n${there.join("\n")}`]
        : []),
      "List every object this game needs that it doesn't have yet.",
    ].join("\n\n"),
    schema: planSchema(isSpatial(design)),
    abortSignal,
  });
  return { ...answer, costUsd: reportedCost(metadata) };
}

export async function planPlace({
  model,
  image,
  design,
  place,
  abortSignal,
}: Job & { image: string; place: LoreEntry }): Promise<PlannedObjects> {
  const story = cutText(place.description.trim(), 600);
  const known = design.board.map(({ name }) => name).join(", ");
  const { answer, metadata } = await model({
    instructions: `You break places in a 2D game's world down into the pieces they are built from, like lego, for the game's object library. The game's camera: ${design.style.camera ?? "not set"}.`,
    picture: image,
    text: [
      lineOf([
        `This is the concept art of ${place.name}, ${aTypeOf(place)} in the game's world${story && ` (${story})`}.`,
        contextOf(design, place),
      ]),
      "Plan the pieces it's built from, as the picture shows them: its floors, walls, doorways and other grid pieces, the props that dress it, things the player uses, items, and its backdrop layers. One entry per kind of thing, not per copy. Each entry's looks says what that piece looks like in this picture, so it can be drawn on its own to match it.",
      "Only what the picture shows: no pieces it doesn't have, and leave characters, creatures, UI and effects empty.",
      ...(known ? [`The game already has these objects; don't plan any of them again: ${known}.`] : []),
    ].join("\n\n"),
    schema: planSchema(false), // a room has the floors it has
    abortSignal,
  });
  // Whatever else the model put there isn't of the place.
  return { ...answer, characters: [], creatures: [], ui: [], effects: [], costUsd: reportedCost(metadata) };
}
