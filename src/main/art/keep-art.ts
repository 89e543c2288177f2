import { setTimeout as wait } from "node:timers/promises";
import type { EditOrigin } from "../../shared/history.ts";
import { clipsIn } from "../desktop/video.ts";
import { jobModel } from "../engines/jobs.ts";
import type { ProjectStore } from "../games/project-store.ts";
import type { PicturePool } from "../imaging/pool.ts";
import { modelsFor } from "../session/charges.ts";
import type { OpenSessions } from "../session/open-sessions.ts";
import type { Companion, ProjectSession, Workshop } from "../session/project-session.ts";
import type { Settings } from "../settings/settings.ts";
import { DRAWN } from "./animations/drawn.ts";
import { FILM } from "./animations/filmed.ts";
import { GUIDED } from "./animations/guided.ts";
import { COVER } from "./look/cover.ts";
import { SNAPSHOT_SHOT } from "./look/snapshots.ts";
import { STORY_CONCEPT } from "./look/story-art.ts";
import { STYLE_FRAME } from "./look/style-frame.ts";
import { CONCEPT_SHEET } from "./objects/concept-sheets.ts";
import { OBJECT_PICTURE } from "./objects/object-pictures.ts";
import { PIECES } from "./objects/piece-sheets.ts";
import { RIG_PARTS } from "./rigs/rig-parts.ts";
import { type ArtHost, artHost } from "./road/art-host.ts";
import { overtakeChosen } from "./road/chosen.ts";
import { collectImages } from "./road/collect-pictures.ts";
import { finishLeft, finishReturned } from "./road/paid-jobs.ts";
import { hasLeft, savePaid } from "./road/receipts.ts";
import { isRestoring, queueReprocess, recutsOver, staleArt } from "./road/recuts.ts";
import { SOUND } from "./sounds/sounds.ts";
import { TERRAIN } from "./terrain/terrain-art.ts";
import { queueTerrainLooks, terrainLooksOver } from "./terrain/terrain-looks.ts";

/** Whose jobs are gone on with after a studio was killed in the middle of them: all that anyone pays for. */
const PIPELINES = [
  FILM,
  GUIDED,
  DRAWN,
  OBJECT_PICTURE,
  PIECES,
  CONCEPT_SHEET,
  STYLE_FRAME,
  COVER,
  STORY_CONCEPT,
  SNAPSHOT_SHOT,
  RIG_PARTS,
  TERRAIN,
  SOUND,
];

/** The studio waits a few seconds for its games to close, and they have more to do than this. */
const ARRIVAL_MS = 3000;

/** Looks after the art of an open game; for the open games' `accompany`. */
export function keepArt(session: ProjectSession): Companion {
  const host = artHost(session);
  const left = finishLeft(host, PIPELINES);
  void left.then(({ finished }) => finished).then(() => clearUp(host));
  return {
    ready: left,
    changed(origin, change) {
      const stale = staleArt(change);
      const recut: EditOrigin = { author: origin.author, isRecut: true };
      if (stale.length > 0) void session.runAs(recut, () => queueReprocess(host, stale));
      void queueTerrainLooks(host);
      void overtakeChosen(host, change);
      void savePaid(host);
      // Only what is brought back: of the story, something new can have the key of what was removed.
      if (isRestoring(change.edits)) finishReturned(host, change);
    },
    save: () => savePaid(host),
    async leave() {
      session.isLeaving = true;
      await Promise.all([recutsOver(host), terrainLooksOver(host), paidForIsThere(host)]);
    },
  };
}

/** The same for a game that is open read-only. It gets nothing but a cover, which is as dear as any other picture. */
export function keepCover(session: ProjectSession): Companion {
  const host = artHost(session);
  return {
    ready: finishLeft(host, [COVER]),
    changed() {},
    save: () => savePaid(host),
    async leave() {
      session.isLeaving = true;
      await paidForIsThere(host);
    },
  };
}

/**
 * Home has covers drawn for games that nobody may open for long. One that a killed studio had paid for would seem lost there,
 * and be paid for again: its game is opened at once.
 */
export async function finishCovers(store: ProjectStore, sessions: OpenSessions): Promise<void> {
  for (const { id } of await store.list()) {
    if (await hasLeft(store.dir(id), COVER)) await sessions.session(id).catch(() => {}); // who opens it is told why not
  }
}

/** What is paid for would be lost. Where it only has to be brought into the game, the next opening can do that, too. */
async function paidForIsThere(host: ArtHost): Promise<void> {
  await savePaid(host);
  const { awaited } = host.session;
  for (const since = performance.now(); awaited.size > 0 && performance.now() - since < ARRIVAL_MS; ) await wait(20);
}

/** What the last studio left undone, or lying about. */
async function clearUp(host: ArtHost): Promise<void> {
  await queueTerrainLooks(host);
  await collectImages(host).catch(() => {}); // nothing was deleted: the next opening tries again
}

type Studio = {
  settings: Settings;
  pictures: PicturePool;
  version: string;
  /** For what the user's AI writes down. */
  folder: string;
};

/** What every game's art is made with: the user's account and models, their own AI and the threads for pictures. */
export function workshopOf({ settings, pictures, version, folder }: Studio): Workshop {
  return {
    pictures,
    clips: clipsIn(),
    async paying() {
      const account = await settings.account();
      if (!account) return null;
      const { server, token, email } = account;
      const baseUrl = `${server.replace(/\/+$/, "")}/api/v1`;
      return {
        account: { apiKey: token, baseUrl, headers: { "X-Plumora-Version": version }, payer: `${server} ${email}` },
        models: modelsFor(settings),
      };
    },
    textModel: () => jobModel(settings.engine, folder),
  };
}
