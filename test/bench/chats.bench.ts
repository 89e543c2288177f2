/*
 * Runs the studio's chat code in this process against the agents from installAgents, with a thread
 * that already holds 600 messages. It first times how long a message takes to reach the agent,
 * then has the agent make 2,000 tool calls and measures how busy the event loop was meanwhile.
 * Agents, environment, studio and stored thread have to be set up in that order, and the chat is
 * warmed before anything is timed.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { performance } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import { conversationIn } from "../../src/main/chats/conversation.ts";
import { smallStudio } from "../../src/main/handlers/testing/small-studio.ts";
import { runChat } from "../../src/main/partner/chats.ts";
import { warmAiChat } from "../../src/main/partner/thread-agent.ts";
import type { ChatEvent, ChatMessage } from "../../src/shared/chats.ts";
import { encode, LiveMemory } from "../../src/shared/wire/message.ts";
import { type Agents, installAgents } from "../agent/install.ts";
import { generatedGame } from "./generated-game.ts";
import { middle, type Report } from "./measure.ts";

const REPLIES = 300;
const STEPS = 2000;
const STEP_MS = 5; // agents take a hundred times as long
const ROUNDS = 15;
/**
 * The sentence has 45 characters, so one result is 1,800 characters long. With 20 results in each
 * of 300 replies, the stored thread carries about 10.8 million characters of them.
 */
const RESULT = "Something that a tool has found in the game. ".repeat(40);

/** How fast a message reaches its agent in a thread that is long, and what a long reply costs the studio. */
export async function bench(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "chats-"));
  const agents = await installAgents(folder, resolve("test/agent"));
  // Set before the studio is made, so that whatever it launches can inherit it. HOME comes last
  // and wins over one in agents.env, which keeps the run inside the temporary folder.
  Object.assign(process.env, agents.env, { HOME: folder });
  await using studio = await smallStudio({ big: generatedGame(1000) });
  const { deps } = studio;
  await deps.mcp.start(47_100);
  const project = await deps.sessions.session("big");
  await project.threads.save("main", Array.from({ length: REPLIES }, (_, n) => [said(`m${n}`), replied(n)]).flat());
  await conversationIn(project.threads, "main"); // as when the chat was opened
  await warmAiChat(deps, project, "main");
  await wait(1000);

  // One memory serves all events, as encode may build on what went before. The encoded result is
  // thrown away; only the work of making it counts, as part of the studio's busy time.
  const page = new LiveMemory();
  const tell = (event: ChatEvent) => void encode({ kind: "push", channel: "chat:event", value: event }, page);
  const say = (id: string) => {
    const context = { tab: "blueprints" as const, selection: [] };
    const request = { streamId: id, projectId: "big", threadId: "main", context, messages: [said(id)] };
    return runChat(deps, request, tell);
  };
  // Not timed, so that work done only for the first message stays out of the median.
  await say("first");
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Date.now rather than performance.now, because the other end of the measure is the time that
    // the agent noted. Only the way to the agent counts: say also waits for the reply, but that
    // part is not in the difference.
    const started = Date.now();
    await say(`round${round}`);
    times.push((await heardAt(agents)) - started);
  }
  report(`chat.to-the-agent.${REPLIES}-replies`, middle(times), "ms");

  const step = { call: "find", input: { query: "wolf" }, gives: RESULT, wait: STEP_MS };
  await agents.plan(...Array.from({ length: STEPS }, () => step), { say: "Found it." });
  // Passing this reading back in gives the difference between the two. With 2,000 ms active and
  // 8,000 ms idle, the loop was busy for 20% of the time and each of the 2,000 steps cost 1 ms.
  const before = performance.eventLoopUtilization();
  await say("long");
  const { active, idle } = performance.eventLoopUtilization(before);
  report(`chat.busy-in-${STEPS}-steps`, (100 * active) / (active + idle), "%");
  report("chat.busy-a-step", active / STEPS, "ms");
  await rm(folder, { recursive: true, force: true });
}

/**
 * Takes the newest entry, so it must be called after a message has run and before the next is
 * sent. With nothing heard it gives NaN, which shows in the report instead of passing for a time.
 */
async function heardAt(agents: Agents): Promise<number> {
  return (await agents.heard()).at(-1)?.at ?? Number.NaN;
}

function said(id: string): ChatMessage {
  return { id, role: "user", parts: [{ type: "text", text: "Make the wolf blue, and a little larger." }] };
}

/**
 * Ids are built from n, and the call ids from n and the step, so that no two replies or calls in
 * the thread share one.
 */
function replied(n: number): ChatMessage {
  const step = (at: number) => ({
    type: "tool-find",
    toolCallId: `c${n}_${at}`,
    state: "output-available",
    input: { query: "wolf" },
    output: { ok: true, text: RESULT },
  });
  const parts = [...Array.from({ length: 20 }, (_, at) => step(at)), { type: "text", text: "The wolf is blue." }];
  return { id: `r${n}`, role: "assistant", parts };
}
