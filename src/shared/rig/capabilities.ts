import type { z } from "zod";
import { RigAnim, RigEvent, RigFollow, RigKey, RigMotion, RigSocket } from "../design/records/rig.ts";
import { RigPart, RigPose } from "../design/records/rig-part.ts";

type Capability = {
  id: string;
  schema: z.ZodObject;
  /** Fields that the studio makes and nobody edits. */
  derived: readonly string[];
  /** Fields that the editors have controls of their own for. */
  custom: readonly string[];
};

/** The rig records whose forms are built from their schemas. */
export const CAPABILITIES: readonly Capability[] = [
  {
    id: "rig.part",
    schema: RigPart,
    derived: ["image"],
    custom: ["name", "parent", "pin", "hidden", "at", "pivot", "height", "width", "z", "flip"],
  },
  { id: "rig.motion", schema: RigMotion, derived: [], custom: [] },
  { id: "rig.follow", schema: RigFollow, derived: [], custom: [] },
  { id: "rig.socket", schema: RigSocket, derived: [], custom: [] },
  { id: "rig.anim", schema: RigAnim, derived: [], custom: ["name"] },
  { id: "rig.key", schema: RigKey, derived: [], custom: [] },
  { id: "rig.pose", schema: RigPose, derived: [], custom: [] },
  { id: "rig.event", schema: RigEvent, derived: [], custom: [] },
];
