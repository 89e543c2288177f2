import { z } from "zod";

export const AnimEventType = z
  .enum(["hit", "hit_end", "step", "release", "spawn", "sound", "vfx", "custom"])
  .describe("What happens on a frame");
export type AnimEventType = z.infer<typeof AnimEventType>;

/** An event's name, before `checkEventName` has held it to its type's own limit. */
export const eventName = z.string().max(80).optional().describe("Sound key, spawned object, vfx or custom name");

/** Sounds and objects are named by their keys, which may have 80 characters. Every other name has at most 40. */
export function checkEventName(event: { type: AnimEventType; name?: string }, context: z.RefinementCtx): void {
  const isKey = event.type === "sound" || event.type === "spawn";
  if (isKey || !event.name || event.name.length <= 40) return;
  context.addIssue({
    code: "too_big",
    origin: "string",
    maximum: 40,
    inclusive: true,
    input: event.name,
    path: ["name"],
  });
}

export const AnimEvent = z
  .object({
    frame: z.int().min(0).max(599).describe("Frame index, from 0 (a step of the play order when the frames have one)"),
    type: AnimEventType,
    name: eventName,
  })
  .superRefine(checkEventName)
  .describe("An event on an animation frame");
export type AnimEvent = z.infer<typeof AnimEvent>;
