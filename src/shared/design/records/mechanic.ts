/*
 * Describes a game rule in prose together with the tuning numbers that belong to it.
 */
import { z } from "zod";
import { Key } from "./primitives.ts";

/**
 * `value` may also be a string or a boolean, despite the name. Nothing is converted: "3" stays a
 * string and 3 a number, so a reader has to check the type before doing sums.
 */
export const MechanicNumber = z
  .object({
    key: Key.describe("Key, exported to res://data/tuning.json"),
    value: z.union([z.number(), z.string(), z.boolean()]).describe("Value"),
    unit: z.string().max(20).default("").describe("Unit"),
    note: z.string().max(200).default("").describe("Note"),
  })
  .describe("A tuning number");
export type MechanicNumber = z.infer<typeof MechanicNumber>;

export const Mechanic = z
  .object({
    id: z.string().describe("Id"),
    name: z.string().min(1).max(80).describe("Name"),
    description: z.string().default("").describe("Markdown: controls, rules, numbers"),
    numbers: z.array(MechanicNumber).max(64).default([]).describe("Tuning numbers, exported as res://data/tuning.json"),
    // Stays behind when the object is removed, so readers must expect to find no object.
    object: z.string().optional().describe("Board node id: the object these numbers belong to"),
  })
  .describe("A mechanic");
export type Mechanic = z.infer<typeof Mechanic>;
