/*
 * Checks how artJob gets from a question to a result: whether the user is asked, what each way of
 * answering leads to, and how work that outlasts its call is reported later. draw and make wrap
 * artJob with a price, a start and an answer, and callOf builds the context they need. The server
 * counts the requests that got through, and fake clocks let minutes pass at once.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { type GenerationServer, startGenerationServer } from "../../../../test/generation-server.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { toolOk } from "../../../shared/tools/tool.ts";
import type { ArtMode } from "../../../shared/window-settings.ts";
import { generateImage } from "../../models/pictures.ts";
import { withCharges } from "../../session/charges.ts";
import type { McpCaller, ToolContext } from "../handler.ts";
import { type SmallStudio, smallStudio } from "../testing/small-studio.ts";
import { artJob } from "./art-job.ts";
import { originOf } from "./tool-call.ts";

const CHAT: McpCaller = { name: "Claude Code", run: { projectId: "light", threadId: "main" } };
/**
 * Same game as CHAT but another thread. Its job is refused even when art may be made without
 * asking.
 */
const SYNC: McpCaller = { name: "Claude Code", run: { projectId: "light", threadId: "sync" } };
/**
 * Has no run, so the chat's art setting doesn't hold for it: it draws even with art off.
 */
const APP: McpCaller = { name: "Codex" };

afterEach(() => void vi.useRealTimers());

async function signedIn(): Promise<SmallStudio> {
  const studio = await smallStudio({ light: smallGame });
  await studio.deps.settings.setAccount({ server: "", email: "", token: "t" });
  return studio;
}

async function callOf(
  { deps }: SmallStudio,
  caller: McpCaller,
  signal = new AbortController().signal,
): Promise<ToolContext> {
  const game = await deps.sessions.session("light");
  return { deps, caller, signal, game, openGame: game };
}

/** A tool that has a picture drawn. */
function draw(call: ToolContext, { account }: GenerationServer, cents = 7) {
  // A price above 0 is what can make the job ask, and start runs only once it may go ahead. It
  // calls the test server directly, so a started job shows as one received request.
  return artJob(call, {
    ask: { title: "Draw Keeper", lines: [] },
    price: () => cents,
    start: () => generateImage({ ...account, model: "m", prompt: "a keeper" }),
    answer: () => toolOk("Made 1 image."),
  });
}

type Answer = "yes" | "no" | "gone" | "nothing";

test.each<[string, McpCaller, ArtMode, Answer, RegExp]>([
  ["said yes", CHAT, "ask", "yes", /^Made 1 image\.$/],
  ["wants art without being asked", CHAT, "yolo", "nothing", /^Made 1 image\.$/],
  ["uses another AI app", APP, "off", "nothing", /^Made 1 image\.$/],
  ["said no", CHAT, "ask", "no", /^Not approved: the user said not now/],
  ["stopped the reply", CHAT, "ask", "gone", /^Not made: the user stopped/],
  ["didn't answer", CHAT, "ask", "nothing", /^Not made: the user didn't answer/],
  ["has art off", CHAT, "off", "yes", /^Not made: the user has art off/],
  ["was never asked, since no chat wants it", SYNC, "yolo", "yes", /^Art is made from the chat/],
])("the user %s", async (_, caller, art, answer, told) => {
  await using studio = await signedIn();
  await using server = await startGenerationServer();
  const { approvals, settings } = studio.deps;
  await settings.setChat({ art });
  const gone = new AbortController();
  const call = await callOf(studio, caller, gone.signal);
  // Only setTimeout is faked, and only after the setup has finished, so setImmediate below still
  // runs and the job's own waiting time can be skipped.
  if (answer === "nothing") vi.useFakeTimers({ toFake: ["setTimeout"] });
  const output = draw(call, server);
  await new Promise(setImmediate);
  // Is undefined where the job went ahead or was refused without asking. The yes in those rows
  // then has no request to answer.
  const [request] = approvals.list();
  if (answer === "yes" || answer === "no") approvals.answer(request?.id ?? "", answer === "yes");
  if (answer === "gone") gone.abort();
  if (answer === "nothing" && request) vi.advanceTimersByTime(14 * 60_000);
  const result = await output;
  expect(result.ok ? result.text : result.error).toMatch(told);
  expect(server.received).toHaveLength(result.ok ? 1 : 0);
  expect(approvals.list()).toEqual([]);
});

test("nobody is asked for what nobody could pay, or for what is free", async () => {
  await using studio = await smallStudio({ light: smallGame });
  await using server = await startGenerationServer();
  // Awaited straight away, as nobody answers: a missing account must be refused, and a price of 0
  // let through, without a request.
  expect(await draw(await callOf(studio, CHAT), server)).toMatchObject({
    ok: false,
    error: expect.stringContaining("Plumora account"),
  });
  expect(server.received).toEqual([]);
  await studio.deps.settings.setAccount({ server: "", email: "", token: "t" });
  expect(await draw(await callOf(studio, CHAT), server, 0)).toMatchObject({ ok: true });
});

test("a chat that has gone on to another game still hears what waits for the user", async () => {
  await using studio = await signedIn();
  const { approvals } = studio.deps;
  const run = { projectId: "light", threadId: "main" };
  studio.reply(run);
  // The chat moves to a new game, while the request below is still filed under the game light.
  await studio.call("new_game", {}, CHAT);
  const asked = approvals.ask(run, { title: "Draw Keeper", lines: [], cents: 7 });
  expect(await studio.call("wait_for_art", {}, CHAT)).toMatchObject({
    text: expect.stringMatching(/^Waiting.*Keeper/),
  });
  approvals.answerAll(false);
  await asked;
});

test("work that outlives its calls is told later, each with its own charge and under its own author", async () => {
  await using studio = await signedIn();
  const game = await studio.deps.sessions.session("light");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const make = async (caller: McpCaller, title: string, usd: number, fails = false) => {
    const call = await callOf(studio, caller);
    return game.runAs(originOf(studio.deps, caller), () =>
      withCharges({ usd: 0 }, () =>
        artJob(call, {
          ask: { title, lines: [] },
          price: () => 1,
          async start() {
            await new Promise((passed) => setTimeout(passed, 51_000));
            // Charged before the possible failure, so the failed job still reports its $0.01.
            game.addCost(usd);
            if (fails) throw new Error("the model is away");
            return game.edit({ type: "section.upsert", title, body: "" });
          },
          answer: () => toolOk(`Made ${title}.`),
        }),
      ),
    );
  };
  const calls = Promise.all([
    make(APP, "one", 0.04),
    make({ name: "Claude" }, "two", 0.09),
    make(APP, "three", 0.01, true),
  ]);
  await new Promise(setImmediate);
  // After 50 s the calls give up waiting, with the work due at 51 s. The extra 1000 ms further
  // down then let it finish with no call left to answer.
  vi.advanceTimersByTime(50_000);
  for (const output of await calls)
    expect(output).toMatchObject({ ok: true, text: expect.stringMatching(/^Still being made/) });
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(game.changes.list()).toHaveLength(2));
  await wait(50);
  const heard = async (caller: McpCaller) => {
    const { text = "" } = (await studio.call("wait_for_art", { seconds: 5 }, caller)) as { text?: string };
    return text.split("\n").toSorted();
  };
  const nothing = "Nothing is being made now.";
  expect(await heard({ name: "Gemini CLI" })).toEqual([nothing]);
  // A copy of APP hears the news, so the client is told apart by what it holds and not by object
  // identity. Lines are sorted because the order in which jobs finish isn't part of the check.
  expect(await heard({ ...APP })).toEqual([
    "Charged $0.04.",
    "Failed: the model is away Charged $0.01.",
    "Made one.",
    nothing,
  ]);
  expect(await heard({ name: "Claude" })).toEqual(["Charged $0.09.", "Made two.", nothing]);
  const byAuthor = game.changes.list().map(({ author, items }) => [author, items.map(({ label }) => label)]);
  expect(byAuthor).toContainEqual([{ kind: "mcp", client: "Codex" }, ["Concept section · one"]]);
  expect(byAuthor).toContainEqual([{ kind: "mcp", client: "Claude" }, ["Concept section · two"]]);
});
