import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { type Agents, installAgents } from "./agent/install.ts";
import { installGodot } from "./engine/install.ts";
import { press, settled, tabTo, waitFor } from "./hands.ts";
import { type Folders, type Studio, startStudio } from "./studio.ts";

/** A studio with a new game open in it, whose partner is at hand, and with `builds` the game engine too. */
export async function beginTalking(user: Folders, { builds = false } = {}): Promise<Studio & { agents: Agents }> {
  const home = join(user.userData, "..", "home");
  const agents = await installAgents(home);
  const engine = join(home, "engine");
  if (builds) await installGodot(engine);
  const PATH = `${agents.env.PATH}:${process.env.PATH}`;
  const env = { ...agents.env, ...(builds && { PLUMORA_GODOT_BASE: engine, PATH }) };
  const studio = await startStudio(user, env);
  await waitFor(studio.page, "Make your first game");
  await settled(studio.page);
  await press(studio.page, "Control+n");
  await waitFor(studio.page, "Set up Claude to start");
  await tabTo(studio.page, "Turn it on");
  await press(studio.page, "Enter");
  await waitFor(studio.page, "What are you making?");
  return { ...studio, agents };
}

export async function say(page: Page, text: string): Promise<void> {
  await page.focus('[aria-label="Message to the Design partner"]');
  await page.keyboard.type(text);
  await press(page, "Enter");
}
