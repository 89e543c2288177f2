/*
 * Finds out whether this computer is ready: the engine, the chat, the art account and the games
 * folder are checked side by side and gathered into one report. Each check answers with a state of
 * "ok", "note" or "problem", and may add a fix that names an action. The engine check can open a
 * real window, so its result is kept in the settings together with the engine version. It is used
 * again until the version changes, a recheck is asked for, or the stored answer is "none".
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ENGINES } from "../../shared/engines.ts";
import type { SetupCheck, SetupReport } from "../../shared/setup.ts";
import type { Deps } from "../app/deps.ts";
import { showsChecklist } from "../app/environment.ts";
import { engineStatus } from "../engines/agents.ts";
import { findGodot, GODOT_VERSION, type GodotInstall, renderingRun } from "../godot/engine/godot-install.ts";
import { runGodot } from "../godot/runs/process.ts";
import type { GodotWindow } from "../settings/settings.ts";
import { isTempFolder, isWritable, suggestedFolder } from "./games-folder.ts";

/**
 * The order is the preference, as the first driver that opens a window wins: on Windows, d3d12 is
 * tried only after opengl3 has failed.
 */
const DRIVERS: readonly GodotWindow["driver"][] = process.platform === "win32" ? ["opengl3", "d3d12"] : ["opengl3"];
/**
 * This holds for each driver, so on Windows two runs that hang take 2 × 90 = 180 seconds before
 * the answer is "none".
 */
const WINDOW_LIMIT_MS = 90_000;
/**
 * The script prints this and the check looks for it in the output. The test spells it out too, so
 * a change has to be made there as well.
 */
const MARKER = "PLUMORA_WINDOW_OK";

/** The smallest game there is: it opens a window and says so. */
const PROJECT = [
  "config_version=5",
  "",
  "[application]",
  "",
  'config/name="Plumora Engine window check"',
  'run/main_scene="res://main.tscn"',
  "",
  "[display]",
  "",
  "window/size/no_focus=true",
  "",
];
const SCRIPT = ["extends Node", "", "func _ready() -> void:", `\tprint("${MARKER}")`, ""];
/**
 * The script sits inside the scene as a quoted string, so the project needs no third file.
 * JSON.stringify escapes its quotes, tabs and line breaks, which would otherwise end the string or
 * change the script.
 */
const SCENE = [
  "[gd_scene load_steps=2 format=3]",
  "",
  '[sub_resource type="GDScript" id="GDScript_check"]',
  `script/source = ${JSON.stringify(SCRIPT.join("\n"))}`,
  "",
  '[node name="Main" type="Node"]',
  'script = SubResource("GDScript_check")',
  "",
];

type Runner = typeof runGodot;

/** The first graphics driver with which the engine opens a window on this computer, or "none". */
export async function checkGodotWindow(
  godot: GodotInstall,
  folder: string,
  run: Runner = runGodot,
): Promise<GodotWindow["driver"]> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "project.godot"), PROJECT.join("\n"));
  await writeFile(join(folder, "main.tscn"), SCENE.join("\n"));
  const { args, env } = renderingRun(godot);
  for (const driver of DRIVERS) {
    // The dummy audio driver keeps sound hardware out of the result. With --quit-after the engine
    // closes by itself after 30 iterations; without it the run would last until the time limit and
    // count as failed, even with its window open.
    const flags = [
      "--rendering-driver",
      driver,
      ...args,
      "--audio-driver",
      "Dummy",
      "--path",
      folder,
      "--quit-after",
      "30",
    ];
    const result = await run(godot.exe, flags, { env, timeoutMs: WINDOW_LIMIT_MS }).catch(() => null); // it didn't even start
    // Three things must hold: the engine started, ended in time, and ran the script in the scene.
    // An engine that starts but prints only errors leads on to the next driver.
    if (result && !result.timedOut && result.output.includes(MARKER)) return driver;
  }
  return "none";
}

/** Whether the studio can do its work on this computer, and what can be done where it can't. */
export async function setupReport(deps: Deps, recheck: boolean): Promise<SetupReport> {
  const { settings, store } = deps;
  // A check should answer with a state rather than throw, because one rejection here rejects the
  // whole report.
  const checks = await Promise.all([
    checkEngine(deps, recheck),
    checkChat(deps),
    checkArt(deps),
    checkGamesFolder(deps),
  ]);
  const games = await store.list().catch(() => []); // the last check says why they can't be listed
  const firstRun = !settings.setupSeen;
  // Notes don't count. With the engine missing (a note), the chat ready and nobody signed in for
  // art, this is 1.
  const problems = checks.filter(({ state }) => state === "problem").length;
  return {
    checks,
    firstRun,
    problems,
    opensByItself: showsChecklist() && (firstRun || problems > 0),
    suggestedFolder: suggestedFolder(),
    games: games.length,
  };
}

async function checkEngine({ godot, paths, settings }: Deps, recheck: boolean): Promise<SetupCheck> {
  const check = { id: "godot", title: "Game engine" } as const;
  // Asked before looking for the engine, so that an install under way is neither offered again nor
  // tried out halfway.
  if ((await godot.status()).installing) {
    return { ...check, state: "note", summary: "The game engine is being installed." };
  }
  const install = await findGodot(paths.godotBase);
  if (!install) {
    const size = process.platform === "darwin" ? 190 : 110;
    const summary = `The game engine, which games run in, isn't installed yet. It downloads by itself (about ${size} MB) the first time you build a game.`;
    // A note and not a problem, since building a game installs the engine anyway.
    return { ...check, state: "note", summary, fix: { label: "Install now", action: "installGodot" } };
  }
  let known = settings.godotWindow;
  // A stored driver is trusted only for the same engine version. "none" is never reused: a new
  // graphics driver may have cured it, so each report tries again, at the price of a slower check.
  if (recheck || !known || known.godot !== GODOT_VERSION || known.driver === "none") {
    known = { driver: await checkGodotWindow(install, join(paths.userData, "window-check")), godot: GODOT_VERSION };
    await settings.setGodotWindow(known).catch(() => {}); // then it is checked again next time
  }
  if (known.driver === "opengl3") {
    return { ...check, state: "ok", summary: "The game engine is installed and opens game windows." };
  }
  if (known.driver === "d3d12") {
    const summary =
      "The game engine is installed. This computer's OpenGL driver doesn't start, so games open with DirectX 12 instead. Nothing to do.";
    return { ...check, state: "note", summary };
  }
  const tried = process.platform === "win32" ? "OpenGL or DirectX 12" : "OpenGL";
  const summary = `The game engine couldn't open a game window on this computer, with ${tried}. Updating the graphics driver usually fixes this.`;
  return { ...check, state: "problem", summary, fix: { label: "Check again", action: "recheck" } };
}

async function checkChat({ settings, mcp }: Deps): Promise<SetupCheck> {
  const check = { id: "chat", title: "Chat" } as const;
  const { name, app, account, plan } = ENGINES[settings.engine];
  const { installed, signedIn, connected } = await engineStatus(settings.engine, mcp.isOn);
  // The questions go from the most basic to the last, and only the first that fails is reported:
  // without the app installed, signing in or turning on the connection would be no help yet.
  if (!installed) {
    const summary = `The chat and the builds run on ${name} through ${app}, which isn't installed on this computer. Settings (AI) shows how to install it, or picks another AI.`;
    return { ...check, state: "problem", summary, fix: { label: "Set up", action: "openSettings" } };
  }
  // Only a plain false stops here; a sign-in state that isn't known passes.
  if (signedIn === false) {
    const summary = `${app} isn't signed in. Sign in with ${account} in Settings (AI).`;
    return { ...check, state: "problem", summary, fix: { label: "Sign in", action: "openSettings" } };
  }
  if (!connected) {
    const summary = `The chat and the builds run on ${name}, which works through the app's connection for AIs. That connection is off.`;
    return { ...check, state: "problem", summary, fix: { label: "Turn it on", action: "enableConnection" } };
  }
  return { ...check, state: "ok", summary: `The chat and the builds run on ${name}, on ${plan}.` };
}

async function checkArt({ settings }: Deps): Promise<SetupCheck> {
  const check = { id: "art", title: "Art" } as const;
  const { account } = await settings.toApi();
  // Having an account is enough for "ok"; how many credits are left on it isn't looked at.
  if (account) {
    const summary = `Pictures and animations are paid with the credits of your Plumora account (${account.email}).`;
    return { ...check, state: "ok", summary };
  }
  const summary =
    "Drawing pictures and making animations is paid with credits: sign in to your Plumora account (or make one), then buy credits on its page.";
  return { ...check, state: "problem", summary, fix: { label: "Open Settings", action: "openSettings" } };
}

async function checkGamesFolder({ store }: Deps): Promise<SetupCheck> {
  const check = { id: "games", title: "Games folder" } as const;
  const folder = store.root;
  // This also makes the folder when it is missing, so a first start passes. It comes before the
  // question of a temporary folder, so one that is both temporary and not writable gets the offer
  // to choose another, not to move the games.
  if (!(await isWritable(folder))) {
    const summary = `Games can't be saved in ${folder}. Pick another folder.`;
    return { ...check, state: "problem", summary, fix: { label: "Choose a folder", action: "chooseFolder" } };
  }
  if (await isTempFolder(folder)) {
    const summary = `Your games are in a temporary folder, which the system or a clean-up tool can empty without asking: ${folder}. Move them somewhere permanent: they're copied first, and the old copies stay where they are.`;
    return { ...check, state: "problem", summary, fix: { label: "Move games…", action: "moveGames" } };
  }
  return { ...check, state: "ok", summary: `Games are saved in ${folder}.` };
}
