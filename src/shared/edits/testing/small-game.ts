import type { z } from "zod";
import { Design } from "../../design/design.ts";
import { settleDesign } from "../../design/frozen.ts";
import type { SpriteSheetRef } from "../../design/records/animation.ts";
import type { ImageRef } from "../../design/records/image.ts";

export function picture(id: string): z.input<typeof ImageRef> {
  return { id, source: "generated", createdAt: "2025-03-01T10:00:00Z" };
}

export function frameSheet(id: string, frames = 6): z.input<typeof SpriteSheetRef> {
  return { id, frames, frameWidth: 32, frameHeight: 48, createdAt: "2025-03-01T10:00:00Z" };
}

const jumpSound = { type: "sound", name: "jump" } as const;

/** A game with a little of everything that edits touch: a keeper of a lighthouse and the town below it. */
export const smallGame: Design = settleDesign(
  Design.parse({
    version: 3,
    title: "Last Light",
    concept: [
      { id: "s_pitch", title: "Pitch", body: "Keep the light burning." },
      { id: "s_world", title: "World", body: "A town on a cliff." },
      { id: "s_goals", title: "Goals", body: "" },
    ],
    style: { preset: "painted", camera: "side", palette: ["#203040"] },
    board: [
      {
        id: "n_keeper",
        key: "keeper",
        name: "Keeper",
        kind: "character",
        image: picture("img_keeper"),
        sheet: picture("img_sheet"),
        animations: [
          {
            id: "a_run",
            name: "Run",
            frames: 6,
            sheet: frameSheet("img_run"),
            side: frameSheet("img_run_side"),
            holds: [1, 1, 2, 1, 1, 3],
            events: [
              { frame: 0, type: "step" },
              { frame: 3, ...jumpSound },
              { frame: 5, type: "custom", name: "jump" },
            ],
            versions: [{ sheet: frameSheet("img_run_old"), fps: 12, events: [{ frame: 1, ...jumpSound }] }],
          },
          { id: "a_idle", name: "idle" },
        ],
        rig: {
          anims: [{ name: "hop", events: [{ t: 0, ...jumpSound }] }],
          views: { down: { anims: [{ name: "hop", events: [{ t: 0, ...jumpSound }] }] } },
        },
      },
      { id: "n_vial", key: "red_vial", name: "Red Vial", kind: "item", size: 43 },
      { id: "n_button", key: "start_button", name: "Start", kind: "ui", size: 100 },
    ],
    mechanics: [
      {
        id: "m_light",
        name: "Light",
        description: "It fades.",
        numbers: [{ key: "fade", value: 3 }],
        object: "n_keeper",
      },
    ],
    characters: [
      {
        id: "ch_mara",
        key: "mara",
        name: "Mara",
        role: "player",
        object: "n_keeper",
        parent: "town",
        concept: picture("img_sheet"),
        panels: [
          { id: "p_friends", kind: "links", title: "Friends", links: [{ to: { kind: "character", key: "olin" } }] },
        ],
      },
      { id: "ch_olin", key: "olin", name: "Olin", parent: "town" },
    ],
    lore: [
      { id: "lo_isle", key: "isle", name: "The Isle", kind: "location" },
      { id: "lo_town", key: "town", name: "Cliff Town", kind: "location", parent: "isle" },
      { id: "lo_inn", key: "inn", name: "The Gull", kind: "location", parent: "town" },
      {
        id: "lo_map",
        key: "chart",
        name: "Chart",
        kind: "map",
        panels: [
          {
            id: "p_seen",
            kind: "links",
            title: "Seen here",
            links: [
              { to: { kind: "lore", key: "town" } },
              { to: { kind: "character", key: "olin" }, label: "Drew it" },
            ],
          },
        ],
        pins: [
          { id: "pin_town", x: 0.5, y: 0.5, to: { kind: "lore", key: "town" } },
          { id: "pin_olin", x: 0.1, y: 0.1, to: { kind: "character", key: "olin" } },
        ],
      },
    ],
    sounds: [
      { id: "snd_jump", key: "jump", name: "Jump", volume: -6 },
      { id: "snd_hum", key: "hum", name: "Hum", kind: "ambience" },
    ],
  }),
);
