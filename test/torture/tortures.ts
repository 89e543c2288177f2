/*
 * Lists the tortures by name, each with its run and the keys of its outcome that must stay at
 * zero; other numbers, such as steps and kills, are no faults.
 */
import { tortureArt } from "./art.ts";
import { tortureDrive } from "./drive.ts";
import { tortureEdits } from "./edits.ts";
import { tortureFolders } from "./folders.ts";
import { torturePictures } from "./pictures.ts";
import { tortureSync } from "./sync.ts";

type Torture = {
  /** What of its outcome must be zero. */
  faults: string[];
  /** `programs` is the folder of those that are killed. */
  run(wanted: number, programs: string): Promise<Record<string, number>>;
};

/**
 * The faults are plain strings, so the compiler doesn't notice one that its outcome lacks.
 */
export const TORTURES: Record<string, Torture> = {
  kills: { faults: ["lost", "unreadable"], run: tortureEdits },
  sync: { faults: ["lost", "differing"], run: tortureSync },
  drive: { faults: ["lost"], run: tortureDrive },
  folders: { faults: ["stuck", "lost"], run: tortureFolders },
  art: { faults: ["surplus", "left"], run: tortureArt },
  pictures: { faults: ["gone", "left"], run: torturePictures },
};
