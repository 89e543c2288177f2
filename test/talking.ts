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

export const COMPOSER = "Message to the Design partner";

export async function say(page: Page, text: string): Promise<void> {
  const composer = await page.waitForSelector(`[aria-label="${COMPOSER}"]:enabled`); // the AI may just be getting ready
  await composer?.focus();
  await page.keyboard.type(text);
  await press(page, "Enter");
}

export const composer = (page: Page) =>
  page.$eval(`[aria-label="${COMPOSER}"]`, (field) => (field as HTMLTextAreaElement).value);
/** The document, a line a block. */
export const lines = (page: Page) =>
  page.$$eval("[contenteditable] > section > *", (blocks) => blocks.map((block) => block.textContent));
export const isOver = (page: Page) => page.waitForFunction("!document.querySelector('[aria-label=Stop]')");
/** The words of each message that reached an agent. */
export const heard = async (agents: Agents) =>
  (await agents.heard()).map(({ text }) => text.split("\n\n").slice(1).join());

/** The agent writes a part of the document. */
export const section = (title: string, body: string, more = {}) => ({
  call: "write_concept_section",
  input: { title, body },
  ...more,
});
/** A button in the row of a list that tells of something. */
export const button = (row: string, name: string) =>
  `::-p-xpath(//li[contains(., "${row}")]//button[starts-with(@aria-label, "${name}") or contains(., "${name}")])`;
/** The agent's last words. */
export const END = [{ call: "finish_request", input: { summary: "Written." } }, { say: "Written." }];
/** A question of the agent's. */
export const CAMERA = {
  header: "Camera",
  question: "How does the player see the island?",
  options: [{ label: "From the side" }, { label: "From above" }],
};
