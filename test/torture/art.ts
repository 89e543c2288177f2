import { type FSWatcher, watch } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Design } from "../../src/shared/design/design.ts";
import type { BoardNode } from "../../src/shared/design/records/node.ts";
import type { Edit } from "../../src/shared/edits/edit.ts";
import type { ProjectState } from "../../src/shared/games.ts";
import { estimate } from "../../src/shared/planning/estimate.ts";
import { type AccountServer, startAccountServer } from "../account/server.ts";
import { signIn } from "../account/sign-in.ts";
import { type Folders, newUser, type Studio, startStudio } from "../studio.ts";

type Outcome = {
  kills: number;
  paid: number;
  priced: number;
  /** Paid calls that were on their way when the studio ended. */
  lost: number;
  /** How long before its end, at least, the studio had been sent something that didn't reach the disk in time. */
  late: number;
  surplus: number;
  /** Records of paid work in games that have everything: what they are of isn't in the game. */
  left: number;
};

const PAID = new Set(["POST /images", "POST /videos", "POST /motions", "POST /sounds", "POST /music"]);
/** From the account's last byte to the studio's disk it can take so long on a busy computer. */
const ARRIVING_MS = 5000;
/** So long nothing may come to its end. A busy computer takes its time to film. */
const LIMIT_MS = 300_000;
/** Most of a game's time goes by waiting. */
const AT_ONCE = 3;
const KILLS_A_GAME = 10;

/** The art of a small game, from its look to its cover. */
const PROPS = ["Barrel", "Net", "Crate", "Lamp", "Anchor", "Rope", "Bench", "Sign"];
const DESIGN: Edit[] = [
  { type: "style.set", preset: "painted", camera: "side" },
  { type: "node.add", node: { id: "n_mira", name: "Mira", kind: "character" } },
  { type: "node.add", node: { id: "n_wolf", name: "Wolf", kind: "creature" } },
  { type: "node.add", node: { id: "n_ground", name: "Mossy ground", kind: "tile" } },
  ...PROPS.map((name): Edit => ({ type: "node.add", node: { name, kind: "prop" } })),
  ...["idle", "walk", "attack"].map((name): Edit => ({ type: "animation.upsert", nodeId: "n_mira", name })),
  { type: "animation.upsert", nodeId: "n_wolf", name: "walk" },
  { type: "sound.upsert", sound: { key: "theme", name: "Theme", kind: "music", prompt: "Calm harbor at night" } },
  { type: "sound.upsert", sound: { key: "step", name: "Step", kind: "sfx", prompt: "A step on planks" } },
];

/**
 * Has one game after another drawn, filmed and set to music by a studio that is killed or quit again and again in the middle of its
 * requests, while things are deleted and renamed, the disk is full and the server fails. Between two starts days and weeks go by,
 * another account is signed in, and clips can't be had. What reached the disk must be what the prices had said, and besides
 * nothing may be paid for but what was on its way when the studio ended.
 */
export async function tortureArt(kills: number): Promise<Outcome & Record<string, number>> {
  const outcome: Outcome = { kills: 0, paid: 0, priced: 0, lost: 0, late: 0, surplus: 0, left: 0 };
  const oneAfterAnother = async () => {
    await using server = await startAccountServer();
    while (outcome.kills < kills) {
      const { log, ...game } = await playGame(server);
      for (const key of Object.keys(outcome) as (keyof Outcome)[]) {
        outcome[key] = key === "late" ? Math.max(outcome.late, game.late) : outcome[key] + game[key];
      }
      console.log(
        `${game.kills} kills, ${game.priced} calls priced, ${game.paid} paid, ${game.lost} of them lost on their way; ${outcome.kills} kills so far`,
      );
      if (game.surplus > 0) console.log(`  ${game.surplus} more or less than that\n${log.join("\n")}`);
    }
  };
  await Promise.all(Array.from({ length: Math.min(AT_ONCE, Math.ceil(kills / KILLS_A_GAME)) }, oneAfterAnother));
  return { ...outcome, ...met };
}

async function playGame(server: AccountServer): Promise<Outcome & { log: string[] }> {
  await using user = await newUser();
  await signIn(user, server, "free");
  server.received.length = 0;
  const log: string[] = [];
  const outcome = { kills: 0, paid: 0, priced: 0, lost: 0, late: 0, surplus: 0, left: 0, log };
  outcome.priced = await makeGame(user, server, outcome);
  outcome.paid = server.received.filter(({ route }) => PAID.has(route)).length;
  outcome.surplus += Math.abs(outcome.paid - outcome.lost - outcome.priced);
  return outcome;
}

/** Gives the number of paid calls that the prices tell of. */
async function makeGame(user: Folders, server: AccountServer, outcome: Outcome & { log: string[] }): Promise<number> {
  const { log } = outcome;
  let id = "";
  let arrivals: Arrivals | undefined;
  const removed: BoardNode[] = [];
  let hardship: Hardship = "none";
  let isElsewhere = false;
  for (;;) {
    const fullDisk = join(user.userData, "the disk is full");
    const isOther = hardship === "another account";
    const next = isElsewhere ? HARDSHIPS.filter((one) => (one === "another account") !== isOther) : HARDSHIPS;
    if (id) hardship = await passTime(user, server, join(user.projects, id, ".plumora", "paid"), next);
    const studio = await startStudio(user, {
      PLUMORA_ACCOUNT_SERVER: server.url,
      NODE_OPTIONS: `--require=${resolve("test/torture/full-disk.cjs")}`,
      FULL_DISK: fullDisk,
    });
    if (!id) {
      id = await newGame(studio);
      arrivals = await watchArrivals(join(user.projects, id, ".plumora", "paid"));
    }
    server.trouble.delayMs = Math.random() * 1000;
    const isFine = hardship === "none";
    const startedAt = Date.now();
    const since = server.received.length;
    const paidNow = () => server.received.slice(since).filter(({ route }) => PAID.has(route));
    // Where the clips can't be had, there may be nothing left to pay for.
    const hasBegun = () => paidNow().length > 0 || (!isFine && Date.now() - startedAt > HARDSHIP_MS);
    const disk = { heldUntil: 0 };
    const ending = endOnce(studio, hasBegun, disk);
    const priced = await Promise.race([
      makeAll(studio, id, { server, fullDisk, removed, disk }).catch((error: Error) => error),
      studio.ended.then(() => null),
    ]);
    const endedAt = await ending.stop();
    const isDone = endedAt === null;
    isElsewhere = isDone && priced === ELSEWHERE;
    if (isDone) {
      if (typeof priced !== "number" && !isElsewhere) {
        throw new Error(`the studio failed: ${studio.output()}\n${log.join("\n")}`, { cause: priced });
      }
      await studio.quit();
    }
    const arrived = (await arrivals?.sinceLast()) ?? 0;
    const calls = paidNow().map(({ route, body, answer }) => ({
      age: answer ? (endedAt ?? Infinity) - answer.at : -1, // what was never answered is the youngest
      what: `${route} ${JSON.stringify(body.prompt ?? body.guide?.moves).slice(0, 60)}`,
    }));
    calls.sort((a, b) => b.age - a.age);
    const lost = calls.slice(arrived);
    outcome.lost += lost.length;
    outcome.late = Math.max(outcome.late, lost[0]?.age ?? 0);
    // These had all the time to reach the disk, and were thrown away.
    outcome.surplus += lost.filter(({ age }) => age > ARRIVING_MS).length;
    log.push(...calls.map(({ age, what }, at) => `  ${at < arrived ? "    " : "lost"} ${age} ms old: ${what}`));
    if (!isFine) log.push(`  ${hardship}`);
    log.push(isElsewhere ? `  ${ELSEWHERE}` : isDone ? "  done" : studio.process.signalCode ? "  killed" : "  quit");
    if (isElsewhere) {
      count("the other account's");
      continue;
    }
    if (isDone) {
      server.trouble.clips = null;
      arrivals?.watcher.close();
      const left = (await readdir(join(user.projects, id, ".plumora", "paid"))).filter((name) =>
        name.endsWith(".json"),
      );
      if (left.length > 0) console.log(`  left: ${left.join(", ")}`);
      outcome.left += left.length;
      return priced as number;
    }
    outcome.kills++;
  }
}

/** How often each hardship came up. */
const met: Record<string, number> = {};
function count(hardship: string): void {
  met[hardship] = (met[hardship] ?? 0) + 1;
}

const HARDSHIP_MS = 8000;
const HARDSHIPS = ["none", "none", "none", "another account", "busy", "pending"] as const;
type Hardship = (typeof HARDSHIPS)[number];

/** Up to 35 days go by, and for as long as the next studio runs, something may keep its clips from it. */
async function passTime(
  user: Folders,
  server: AccountServer,
  paid: string,
  hardships: readonly Hardship[],
): Promise<Hardship> {
  const hardship = hardships[Math.floor(Math.random() * hardships.length)] ?? "none";
  server.trouble.clips = hardship === "busy" || hardship === "pending" ? hardship : null;
  await signIn(user, server, hardship === "another account" ? "staff" : "free");
  if (hardship !== "none") count(hardship);
  const days = Math.random() < 0.5 ? Math.ceil(Math.random() * 35) : 0;
  if (days > 30) count("over 30 days");
  else if (days > 0) count("days");
  for (const file of await readdir(paid)) {
    if (!file.endsWith(".json")) continue;
    const receipt = await readFile(join(paid, file), "utf8");
    const earlier = (date: string) => new Date(Date.parse(date) - days * 24 * 3_600_000).toISOString();
    const aged = receipt.replace(
      /("(?:startedAt|since|unplayedSince)": ?")([^"]+)/g,
      (_, name: string, date: string) => name + earlier(date),
    );
    await writeFile(join(paid, file), aged);
  }
  return hardship;
}

/**
 * Kills the studio some time after it has begun, or has it quit, and tells when it had ended. Gives null when it was stopped
 * before that.
 */
function endOnce({ process, ended }: Studio, hasBegun: () => boolean, disk: Disk): { stop(): Promise<number | null> } {
  let isOver = false;
  const ending = (async () => {
    while (!isOver && !hasBegun()) await wait(5);
    for (const until = Date.now() + Math.random() * 2500; !isOver && Date.now() < until; ) await wait(5);
    while (!isOver && Date.now() < disk.heldUntil) await wait(5);
    if (isOver) return null;
    const isKilled = Math.random() < 0.7;
    const since = Date.now();
    process.kill(isKilled ? "SIGKILL" : "SIGTERM");
    await ended;
    return isKilled ? since : Date.now();
  })();
  return {
    stop() {
      isOver = true;
      return ending;
    },
  };
}

type Arrivals = { watcher: FSWatcher; sinceLast(): Promise<number> };

/**
 * Counts what reaches the game's folder of paid work, also what is in the game and gone from there a moment later. A clip
 * counts as soon as its order is noted: then it can be fetched.
 */
async function watchArrivals(folder: string): Promise<Arrivals> {
  await mkdir(folder, { recursive: true });
  const arrived = new Set<string>();
  const watcher = watch(folder, (_, name) => {
    if (name && /^\w+\.\d+$/.test(name)) arrived.add(name);
  });
  let counted = 0;
  return {
    watcher,
    async sinceLast() {
      for (const file of await readdir(folder)) {
        if (!file.endsWith(".json")) continue;
        const { made } = JSON.parse(await readFile(join(folder, file), "utf8")) as {
          made: ({ order?: unknown } | null)[];
        };
        for (const [at, one] of made.entries())
          if (one?.order !== undefined) arrived.add(file.replace("json", `${at}`));
      }
      await wait(100); // what the system has told of is heard by then
      const before = counted;
      counted = arrived.size;
      return counted - before;
    },
  };
}

async function newGame({ page }: Studio): Promise<string> {
  const { id } = (await page.evaluate("plumora.projects.create()")) as ProjectState;
  for (const edit of DESIGN) {
    const result = (await page.evaluate(`plumora.project.edit("${id}", ${JSON.stringify(edit)})`)) as { ok: boolean };
    if (!result.ok) throw new Error(JSON.stringify(result));
  }
  return id;
}

/** All that is missing was ordered on the account that isn't signed in: only there it can be had. */
const ELSEWHERE = "the rest is the other account's";

/** Asks for whatever the game lacks, as soon as it is open, until it has everything. Gives how many paid calls that takes. */
async function makeAll({ page }: Studio, id: string, world: World): Promise<number | typeof ELSEWHERE> {
  const call = (name: string, ...args: unknown[]) =>
    page.evaluate(`plumora.${name}(${[id, ...args].map((arg) => JSON.stringify(arg)).join()})`);
  const isLookAsked = async () => {
    await wait(500); // several looks can be drawn at once: who sees that one is being drawn doesn't ask for another
    const { design, generating } = (await call("projects.open")) as ProjectState;
    return design.style.moodboard.length > 0 || generating.some((key) => key.startsWith("style:"));
  };
  const edit = (change: Edit) => call("project.edit", change);
  await endTrouble(world, edit);
  let missing = "";
  let told: (string | undefined)[] = [];
  for (let since = Date.now(); Date.now() - since < LIMIT_MS; await wait(200)) {
    if (Math.random() < 0.1) {
      await makeTrouble(world, (await call("projects.open")) as ProjectState, edit);
      await endTrouble(world, edit);
    }
    const state = (await call("projects.open")) as ProjectState;
    const [listed] = (await page.evaluate("plumora.projects.list()")) as { cover?: string }[];
    const asks = lackingIn(state, listed?.cover !== undefined);
    const now = JSON.stringify([asks, state.generating]);
    if (now !== missing) since = Date.now();
    missing = now;
    if (asks.length === 0 && state.generating.length === 0) return callsFor(state.design);
    if (asks[0]?.[0] === LOOK && (await isLookAsked())) continue;
    const answers = (await Promise.all(asks.map((ask) => call(...ask)))).flat() as { ok: boolean; error?: string }[];
    told = answers.map(({ error }) => error);
    if (told.length > 0 && told.every((error) => error?.includes("another Plumora account"))) return ELSEWHERE;
    const errors = told.flatMap((error) => (error && !EXPECTED.test(error) ? [error] : []));
    if (errors.length > 0) console.log(`  ${errors.join("; ")}`);
  }
  throw new Error(`the game is never done: ${missing} ${told.join("; ")}`);
}

const EXPECTED = /already|busy|disk is full|no object with id|Couldn't reach|another Plumora account|having trouble/;

/** What comes while the disk is full is in memory only, and written a few seconds after there is room: so long the studio lives. */
type Disk = { heldUntil: number };
const WRITTEN_AGAIN_MS = 7000;

type World = { server: AccountServer; fullDisk: string; removed: BoardNode[]; disk: Disk };
type Apply = (change: Edit) => Promise<unknown>;

/** Lets something happen for a while that is no reason to pay again. */
async function makeTrouble(
  { server, fullDisk, removed, disk }: World,
  state: ProjectState,
  edit: Apply,
): Promise<void> {
  const { board } = state.design;
  const troubles = [
    async () => {
      count("full disk");
      disk.heldUntil = Infinity;
      await writeFile(fullDisk, "");
    },
    async () => {
      count("proxy");
      server.trouble.fails = { address: /\/videos\//, status: 403 }; // what is ordered can't be had
      await wait(10_000); // it is asked for again meanwhile
    },
    async () => {
      const drawn = board.find(({ kind, image }) => kind === "creature" && image?.sprite);
      if (!drawn) return;
      count("renamed");
      await edit({ type: "node.update", id: drawn.id, patch: { name: `Wolf ${Date.now()}` } });
    },
    async () => {
      const busy = board.find(({ id, kind, image }) => kind === "prop" && !image && state.generating.includes(id));
      if (!busy) return;
      count("removed");
      removed.push(busy);
      await edit({ type: "node.remove", id: busy.id });
    },
  ];
  await troubles[Math.floor(Math.random() * troubles.length)]?.();
  await wait(Math.random() * 1500);
}

async function endTrouble({ server, fullDisk, removed, disk }: World, edit: Apply): Promise<void> {
  server.trouble.fails = null;
  await rm(fullDisk, { force: true });
  if (disk.heldUntil === Infinity) disk.heldUntil = Date.now() + WRITTEN_AGAIN_MS;
  for (const node of removed) await edit({ type: "node.add", node }); // refused where it is there
  removed.length = 0;
}

type Ask = [name: string, ...args: unknown[]];
const LOOK = "project.generateStyleFrame";

/** What is missing and isn't being made: whatever else is asked for is wanted once more. */
function lackingIn({ design, generating }: ProjectState, hasCover: boolean): Ask[] {
  const { board, sounds, style } = design;
  const isFree = (key: string) => !generating.some((busy) => busy === key || busy.startsWith(`${key}:`));
  if (style.moodboard.length === 0) return isFree("style") ? [[LOOK, "The harbor"]] : [];
  const asks: Ask[] = [];
  const ask = (name: string, wanted: readonly string[]) => {
    if (wanted.length > 0) asks.push([name, wanted]);
  };
  if (!hasCover && isFree("cover")) asks.push(["project.generateCover", "A storm"]);
  const silent = sounds.filter(({ id, file }) => !file && isFree(`sound:${id}`));
  ask(
    "audio.make",
    silent.map(({ key }) => key),
  );
  const undrawn = board.filter(({ image }) => !image?.sprite);
  const free = undrawn.filter(({ id }) => isFree(id));
  ask(
    "project.generateImages",
    free.map(({ id }) => id),
  );
  if (undrawn.length > 0) return asks;
  const ground = board.filter(({ id, kind, terrain }) => kind === "tile" && !terrain?.sheet && isFree(id));
  ask(
    "project.generateTerrain",
    ground.map(({ id }) => id),
  );
  for (const { id, animations } of board) {
    const still = animations.filter(({ id: animation, sheet }) => !sheet && isFree(`${id}:${animation}`));
    const ids = still.map((animation) => animation.id);
    if (ids.length > 0) asks.push(["project.generateAnimations", id, ids, { missingOnly: true }]);
  }
  return asks;
}

/** What the prices tell of: the pictures and clips, the sounds, and one call each for the look, the ground and the cover. */
function callsFor(design: Design): number {
  const { board, sounds } = design;
  const clips = board.map(({ id, animations }) => {
    return estimate(design, { kind: "frames", id, animations: animations.map((animation) => animation.id) }).images;
  });
  const pictures = estimate(design, { kind: "concepts", ids: board.map(({ id }) => id) }).images;
  return pictures + clips.reduce((sum, one) => sum + one, 0) + sounds.length + 3;
}
