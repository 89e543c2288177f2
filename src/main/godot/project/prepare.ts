import type { Design } from "../../../shared/design/design.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import { type AssetRecord, syncAssets } from "../export/art.ts";
import { syncData } from "../export/data.ts";
import { type Letters, syncLetters } from "../export/letters.ts";
import { type SoundRecord, syncSounds } from "../export/sounds.ts";
import type { GameWorkspace } from "../workspace.ts";
import { isGameCode } from "./files.ts";
import { scaleConfig, syncScale } from "./scale-script.ts";
import { keptCopies, notedTogether } from "./written.ts";

/** What is known of a project while it is brought up to date: each step adds what later ones need. */
export type Preparation = {
  readonly design: Design;
  readonly workspace: GameWorkspace;
  /** The objects whose art is in the project, and the sounds. */
  readonly assets: readonly AssetRecord[];
  readonly sounds: readonly SoundRecord[];
  /** The letters for which it has fonts of their own. */
  readonly letters: readonly Letters[];
  /** The paths of the game's own code. */
  readonly code: readonly string[];
  /** The copies that were kept of files that the user had changed, as paths in the game's folder. */
  readonly kept: readonly string[];
};

type Help = {
  /** Art and sounds are made ready on its threads. */
  pictures: Pick<PicturePool, "run">;
  signal?: AbortSignal;
};

/** `onStep` is for whoever wants to show how far it is. */
type Watched = Help & { onStep?(name: string, project: Preparation): void };

type Step = (project: Preparation, help: Help) => Promise<Partial<Preparation>>;

/** What follows from the design, in the order in which it is written. */
const PREPARE_STEPS: Readonly<Record<string, Step>> = {
  async configure({ workspace, design }) {
    await workspace.configure(scaleConfig(design));
    return {};
  },
  async scale({ workspace, design }) {
    await syncScale(workspace.dir, design);
    return {};
  },
  async assets({ workspace, design }, { pictures, signal }) {
    return { assets: await syncAssets(workspace.dir, design, pictures, signal) };
  },
  async sounds({ workspace, design }, { pictures, signal }) {
    return { sounds: await syncSounds(workspace.dir, design, pictures, signal) };
  },
  async data({ workspace, design, assets, sounds }) {
    const letters = await syncLetters(workspace.dir, workspace.runtimeDir, design);
    await syncData(workspace.dir, design, { assets, sounds, letters });
    return { letters };
  },
  async code({ workspace }) {
    return { code: (await workspace.listFiles()).filter(isGameCode) };
  },
};

/** Brings a game's project up to date with its design. What is so already isn't touched. */
export async function prepareProject(
  workspace: GameWorkspace,
  design: Design,
  { onStep, ...help }: Watched,
): Promise<Preparation> {
  let project: Preparation = { design, workspace, assets: [], sounds: [], letters: [], code: [], kept: [] };
  const before = new Set(await keptCopies(workspace.dir));
  await notedTogether(workspace.dir, async () => {
    for (const [name, step] of Object.entries(PREPARE_STEPS)) {
      help.signal?.throwIfAborted(); // the game may be gone: nothing may bring its folder back
      project = { ...project, ...(await step(project, help)) };
      onStep?.(name, project);
    }
  });
  const kept = (await keptCopies(workspace.dir)).filter((path) => !before.has(path));
  return { ...project, kept };
}
