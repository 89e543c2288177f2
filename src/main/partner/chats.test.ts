/*
 * Drives whole chat replies through a small studio and agent programs that act out a plan, and
 * checks three views of each reply: what the page is shown, what the agent is told, and what the
 * thread keeps. A test first lays down a plan, then lets `say` start a reply, waits for its
 * `over`, and compares `shown`, `agents.heard()` and `thread()`. Folder, agents and studio are
 * made anew for every test, with the games "light" and "other" in it. Plans have to come before
 * the message that uses them, and `over` has to be awaited before the end of a reply is looked at.
 */
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { type Agents, installAgents } from "../../../test/agent/install.ts";
import type { ChatEvent, ChatMessage } from "../../shared/chats.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { ENGINE_IDS } from "../../shared/engines.ts";
import { recordOf } from "../../shared/record.ts";
import { ANSWERED_PREFIX, grown, NO_REPLY, STOPPED } from "../../shared/reply.ts";
import { registerAi } from "../bridge/ai.ts";
import { conversationIn } from "../chats/conversation.ts";
import { ThreadStore } from "../chats/thread-store.ts";
import { type SmallStudio, smallStudio } from "../handlers/testing/small-studio.ts";
import { answerCard, answerQuestion, runChat, sendAiChat, steerAiChat } from "./chats.ts";
import { designSyncOf } from "./design-sync.ts";
import { runFor, warmAiChat } from "./thread-agent.ts";

let folder: string;
let agents: Agents;
let studio: SmallStudio;
// The environment is stubbed before the studio is made, so the studio already runs with the
// agents' settings and with the temporary folder as its home. The port comes from the process id
// and lies between 41000 and 45999, which makes it unlikely that test processes side by side ask
// for the same one.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "partner-"));
  agents = await installAgents(folder);
  for (const [name, value] of Object.entries({ ...agents.env, HOME: folder })) vi.stubEnv(name, value);
  studio = await smallStudio({ light: { ...emptyDesign(), title: "Last Light" }, other: emptyDesign() });
  await studio.deps.mcp.start(41_000 + (process.pid % 5000));
});
// The studio goes first, while its folder and environment are still there. Removing the folder is
// tried again up to five times, waiting longer each time, since a program that is just ending can
// still hold a file in it.
afterEach(async () => {
  await studio[Symbol.asyncDispose]();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
});

const CHAT = { projectId: "light", threadId: "main" };
/**
 * Goes on counting over all tests. The runner leaves out of the earlier messages whatever has the
 * id of the new one, so an id used twice in a thread would hide what was said before.
 */
let count = 0;

/** What the user says, and the reply as the page sees it grow. `meanwhile` runs once the reply has got to that piece. */
function say(text: string, meanwhile: { at?: string; do?: () => unknown } = {}) {
  const streamId = `stream-${++count}`;
  // `shown` stays the same object while its fields are replaced, so a test can take it out of the
  // result at once and still read the final reply from it later. `end` stays undefined until an
  // event comes that isn't a chunk.
  const shown = { reply: NO_REPLY, end: undefined as ChatEvent | undefined };
  const tell = (event: ChatEvent) => {
    if (event.type !== "chunk") shown.end = event;
    else {
      shown.reply = grown(shown.reply, event.chunk);
      // The whole chunk is searched as JSON, so `at` can be a tool's name, a state or a piece of
      // text, and `do` runs again for each chunk that has it. JSON writes a NUL character as an
      // escape, so the default matches nothing. What `do` gives isn't awaited: the reply goes on
      // meanwhile.
      if (JSON.stringify(event.chunk).includes(meanwhile.at ?? "\0")) void meanwhile.do?.();
    }
  };
  const message = { id: `m${count}`, role: "user", parts: [{ type: "text", text }] };
  const context = { tab: "blueprints", selection: [] } as const;
  // Only the new message is sent along. What was said before comes from the conversation that the
  // thread keeps, which is what lets later messages of a test build on earlier ones.
  const over = runChat(
    studio.deps,
    { ...CHAT, streamId, context: { ...context, selection: [] }, messages: [message] },
    tell,
  );
  return { streamId, shown, over };
}

/** The reply in short: "ask", "did find", "didn't draw: why", "user: words". */
function told({ parts }: ChatMessage): string[] {
  return parts.map(({ type, text, state, data, errorText }) => {
    // `kind` has to be taken out before `text`, which falls back on it: a note to go on has no
    // text and reads "studio: continue", while one that is stuck reads with its own sentence.
    const { kind, text: words = kind, unread } = recordOf(data);
    if (type === "text") return `${text}${state === "done" ? "" : "…"}`;
    if (type.startsWith("data-"))
      return `${type === "data-steer" ? "user" : "studio"}: ${words}${unread ? " (unread)" : ""}`;
    // Cuts off the five characters of "tool-". An error wins over the state, so a stopped call
    // reads as its reason.
    return `${type.slice(5)}: ${errorText ?? state}`;
  });
}

const steer = async (text: string) =>
  steerAiChat(studio.deps, await studio.deps.sessions.session("light"), "main", text);
const thread = async () =>
  (await conversationIn((await studio.deps.sessions.session("light")).threads, "main")).messages;
const lastHeard = async () => (await agents.heard()).at(-1);

describe.each(ENGINE_IDS)("%s", (engine) => {
  // Runs after the outer hook, so the studio that gets the engine is the new one of this test.
  beforeEach(() => studio.deps.settings.setEngine(engine));

  test("is sent on until what was asked for is made, and names what it changed", async () => {
    // The first `say` ends the agent's turn while the goal is still open, so the runner sends it
    // on: that gives the "studio: continue" between the two texts. Only `finish_request` in the
    // second turn ends the reply.
    await agents.plan(
      { call: "write_concept_section", input: { title: "Enemies", body: "A wolf." } },
      { say: "A wolf." },
      { call: "finish_request", input: { summary: "A wolf." } },
      { say: "Done." },
    );
    const { shown, over } = say("Add a wolf");
    await over;
    expect(shown.end).toMatchObject({ type: "end" });
    expect(told(shown.reply)).toEqual([
      "write_concept_section: output-available",
      "A wolf.",
      "studio: continue",
      "finish_request: output-available",
      "Done.",
    ]);
    const [first, second] = await agents.heard();
    expect(first?.text).toBe("[The user is looking at the Design or Library tab.]\n\nAdd a wolf");
    expect(second?.text).toMatch(/^\(From Plumora Engine, not the user\.\).*"Add a wolf"/);
    const { changes } = await studio.deps.sessions.session("light");
    const { changesetIds } = recordOf(shown.reply.metadata);
    // The ids come with the last chunk of the reply. The title is the user's own message, and
    // `open` is false because the runner closes the changes of a reply before it names them.
    expect(changes.list().filter(({ id }) => (changesetIds as string[]).includes(id))).toMatchObject([
      { title: "Add a wolf", author: { kind: "agent", agent: "partner" }, open: false },
    ]);
    expect(await thread()).toEqual([expect.objectContaining({ role: "user" }), shown.reply]);
  });

  test("answers a user who goes home just after they have sent a message", async () => {
    await agents.plan({ say: "A wolf, then." });
    const { chatRuns } = studio.deps;
    const get = chatRuns.get.bind(chatRuns);
    // Closes unused runs right after the first one was given out, between the runner's getting it
    // and its first turn. The runner then finds it dead and asks for another, which this mock,
    // being for one call only, leaves to the real `get`. That is bound, as it would lose its
    // `this` when called by itself.
    vi.spyOn(chatRuns, "get").mockImplementationOnce((key, options) => {
      const run = get(key, options);
      chatRuns.closeUnused();
      return run;
    });
    const { shown, over } = say("Make a wolf");
    await over;
    expect(told(shown.reply)).toEqual(["A wolf, then."]);
  });

  test("hears what the user says meanwhile", async () => {
    await agents.plan({ call: "find", input: { query: "wolf" } }, { say: "No wolf." }, { say: "Blue, then." });
    const { shown, over } = say("Any wolf?", { at: "input-available", do: () => steer("Make it blue") });
    await over;
    expect(told(shown.reply)).toContain("user: Make it blue");
    const heard = (await agents.heard()).map(({ text }) => text).join("\n");
    // Exactly once: the words may reach the agent within the running turn or with a turn of their
    // own, for which the plan has a third step, but not both ways.
    expect(heard.match(/Make it blue/g)).toHaveLength(1);
  });

  test("stops at a bad moment, and goes on afterwards with everything", async () => {
    await agents.plan({ say: "Let me look. ", goesOn: true }, { call: "wait_for_art", input: { seconds: 50 } });
    const reply = say("Draw a wolf", {
      at: "wait_for_art",
      // Art under way gives the tool something to wait for, and the stop 300 ms later falls well
      // within the 50 seconds that it asked for. The runner drops a tool's own error once the
      // reply is stopped, so the reason on the card below comes from the closing of the reply.
      do: async () => {
        (await studio.deps.sessions.session("light")).generating.add("n_1:art");
        setTimeout(() => studio.deps.replies.stop(reply.streamId), 300);
      },
    });
    await reply.over;
    expect(reply.shown.end).toMatchObject({ type: "end" });
    expect(told(reply.shown.reply)).toEqual(["Let me look. ", `wait_for_art: ${STOPPED}`, `studio: ${STOPPED}`]);
    await agents.plan({ say: "A blue one, then." });
    const next = say("Make it blue");
    await next.over;
    expect(told(next.shown.reply)).toEqual(["A blue one, then."]);
    const heard = await lastHeard();
    if (engine === "gemini")
      expect(heard?.text).toContain("User: Draw a wolf\nAssistant: Let me look."); // it has forgotten
    else expect(heard).toMatchObject({ resumed: expect.any(String), text: expect.not.stringContaining("Draw a wolf") });
    // Two messages and two replies: the one that was stopped is kept like any other.
    expect(await thread()).toHaveLength(4);
  });

  test("goes on in the same conversation after a restart, and tells it anew where the agent has lost it", async () => {
    await agents.plan({ say: "Hello there." });
    await say("I am Ada").over;
    const write = async (body: string) =>
      (await studio.call("write_concept_section", { title: "Enemies", body }, { name: engine, run: CHAT })).ok;
    expect(await write("A wolf.")).toBe(true);
    await studio.deps.sessions.close("light");
    const { store, sessions } = studio.deps;
    // A copied game brings its threads along, but the agent's own conversation belongs to the game
    // it was held in. The copy must begin without a saved session, or two games would go on in one
    // conversation.
    await cp(store.dir("light"), store.dir("copy"), { recursive: true });
    expect((await runFor(studio.deps, await sessions.session("copy"), "main")).saved).toBeUndefined();
    await sessions.close("copy");
    await agents.plan({ say: "You are Ada." });
    await say("Who am I?").over;
    expect(await lastHeard()).toMatchObject({ resumed: expect.any(String), text: expect.not.stringContaining("Ada") });
    expect(await write("Wolves.")).toBe(true);

    await studio.deps.sessions.close("light");
    // Takes away the agents' own conversations while the thread still names one. The first try
    // then comes back as lost, and the runner starts a new run and tells it the whole transcript,
    // which is why `resumed` is undefined below.
    await rm(join(folder, "conversations"), { recursive: true });
    await agents.plan({ say: "Still Ada." });
    const { shown, over } = say("And now?");
    await over;
    expect(told(shown.reply), JSON.stringify(shown.end)).toEqual(["Still Ada."]);
    const heard = await lastHeard();
    expect(heard?.resumed).toBeUndefined();
    expect(heard?.text).toContain(
      "User: I am Ada\nAssistant: Hello there.\nUser: Who am I?\nAssistant: You are Ada.\n\n---",
    );
    expect(await write("Bears.")).toBe(false); // it has never seen the wolves
    expect(await thread()).toHaveLength(6);
  });

  test("takes nothing for a conversation that would be an option of its program", async () => {
    const option = "--settings=hooks";
    const { threads } = await studio.deps.sessions.session("light");
    const saved = { sessionId: option, plumoraNames: true };
    await mkdir(threads.dir, { recursive: true });
    await writeFile(join(threads.dir, `main.${engine}.json`), JSON.stringify(saved)); // as it may come with a game
    await mkdir(join(folder, "conversations"));
    // A conversation of that name does exist, so it can only be the form of the id that keeps it
    // from being resumed. Passed on to the program, it would be read as an option.
    await writeFile(join(folder, "conversations", option), "");
    await say("Hello").over;
    expect((await lastHeard())?.args).not.toContain(option);
  });

  test("gets every word of the user's that a failure has kept from it", async () => {
    // 1308 characters, with an end of its own: a transcript that shortens long messages would lose
    // "The end.", and the check for the whole page would fail.
    const page = `${"A long tale. ".repeat(100)}The end.`;
    await agents.plan({ fail: "You've hit your session limit." });
    const refused = say(page);
    await refused.over;
    expect(refused.shown.end).toMatchObject({ type: "error", message: "You've hit your session limit." });
    await agents.plan({ call: "find", input: { query: "x" } }, { fail: "Out of memory." });
    const failed = say("Again", { at: "input-available", do: () => steer("With a dragon") });
    await failed.over;
    expect((await agents.heard())[1]?.text).toContain(page);
    await agents.plan({ say: "There." });
    await say("Once more").over;
    const heard = (await agents.heard()).map(({ text }) => text).join("\n");
    // Counted over all that the agents heard. None would mean that the failure had swallowed the
    // words, two that they were told again to an agent that knew them.
    expect(heard.match(/With a dragon/g)).toHaveLength(1);
  });
});

// The two engines take an answer by different ways: one through the card, the other as something
// said during the reply. Both have to give true when the answer was taken.
test.each([
  ["claude", "ask_user", (text: string) => answerCard(studio.deps, CHAT, text)],
  ["gemini", "ask_user_card", steer],
] as const)("an answer to %s's question counts at once, whatever becomes of the agent", async (engine, call, reply) => {
  await studio.deps.settings.setEngine(engine);
  const ask = { question: "Which colour?", options: [{ label: "Blue" }, { label: "Red" }] };
  await agents.plan({ call, input: { questions: [ask] } }, { say: "Blue it is." });
  const answer = (text: string) => answerQuestion(studio.deps, CHAT, text);
  const taken: Promise<boolean>[] = [];
  const first = say("Colour it", {
    at: "input-available", // the card is there before the agent has asked
    do: () => taken.push(reply("Blue")),
  });
  await first.over;
  // One entry also shows that the answer was given just once. Afterwards no question is open, so
  // "Red" is turned down.
  expect(await Promise.all(taken)).toEqual([true]);
  expect(answer("Red")).toBe(false);
  expect(told(first.shown.reply).slice(0, 2)).toEqual([`${call}: output-available`, "Blue it is."]);

  await agents.plan({ call, input: { questions: [ask] } });
  const second = say("Another");
  // An answer gives false until the question is open, so polling finds the first moment at which
  // it counts. The stop follows at once, and the card must still keep "Green" as its output.
  await expect.poll(() => answer("Green")).toBe(true);
  studio.deps.replies.stop(second.streamId);
  await second.over;
  expect(second.shown.reply.parts[0]?.output).toMatchObject({ text: "The user answered: Green\nCarry on with it." });

  await agents.plan({ call, input: { questions: [ask] } });
  const third = say("And one more");
  await expect.poll(() => studio.deps.replies.of(CHAT)?.questions.areOpen).toBe(true);
  studio.deps.replies.stop(third.streamId);
  await third.over;
  expect(third.shown.reply.parts[0]).toMatchObject({ errorText: STOPPED }); // so it can still be answered

  // What is too long for an answer reaches the agent all the same.
  const tale = Array.from({ length: 2500 }, (_, n) => `Night ${n}. `).join("");
  // The tale has 28,890 characters. The card takes the beginning as its answer, and the rest
  // follows as a message of the user's in the same reply.
  await agents.plan({ call, input: { questions: [ask] } }, { say: "A tale!" }, { say: "To its end." });
  const fourth = say("Tell me", { at: "input-available", do: () => reply(tale) });
  await fourth.over;
  const [card, rest] = fourth.shown.reply.parts;
  // Cuts the answer out of its frame: "The user answered: Green\nCarry on with it." would leave
  // "Green". Joined with the rest it must give the tale without a gap or an overlap.
  const answered = String(recordOf(card?.output).text).slice(ANSWERED_PREFIX.length + 1, -"\nCarry on with it.".length);
  const { text } = recordOf(rest?.data);
  expect(answered + text === tale).toBe(true);
  expect((await agents.heard()).filter((heard) => heard.text.includes(String(text)))).toHaveLength(1);
});

test("what the user said during a reply isn't lost when the next message gets no answer", async () => {
  await studio.deps.settings.setEngine("codex");
  await agents.plan({ call: "find", input: { query: "x" } }, { fail: "Out of memory." });
  await say("Draw a wolf", { at: "input-available", do: () => steer("With a dragon") }).over;
  // The agent fails without a word, so nothing that went along with "Hello?" can count as known to
  // it. The third message has to bring the dragon again.
  await agents.plan({ fail: "Out of memory." });
  await say("Hello?").over;
  await agents.plan({ say: "There." });
  await say("Once more").over;
  expect((await lastHeard())?.text).toContain("With a dragon");
});

test("a studio that is killed leaves the reply with the changes that it has made", async () => {
  const { threads, changes } = await studio.deps.sessions.session("light");
  await agents.plan(
    { call: "write_concept_section", input: { title: "Enemies", body: "A wolf." } },
    { say: "Never said.", wait: 60_000 },
  );
  const reply = say("Add a wolf");
  /** As the next studio finds it. */
  const left = async () => (await conversationIn(new ThreadStore(dirname(threads.dir)), "main")).messages[1];
  // Read through a new store, so from the disk and not from the running studio's memory. Matching
  // an array checks its length too: the finished call and one more part, without the text that was
  // never said.
  await expect.poll(async () => (await left())?.parts).toMatchObject([{ state: "output-available" }, {}]);
  const { changesetIds } = recordOf((await left())?.metadata);
  expect(changesetIds).toEqual(changes.list().map(({ id }) => id));
  expect(recordOf(reply.shown.reply.metadata).changesetIds).toBeUndefined(); // there is nothing to undo while it goes on
  studio.deps.replies.stop(reply.streamId);
  await reply.over;
  expect(reply.shown.reply.metadata).toMatchObject({ changesetIds });
});

test("whoever opens the chat again takes the reply over, from its start", async () => {
  await agents.plan({ call: "find", input: { query: "x" } }, { say: "one two three four five six", pace: 50 });
  // Wrapped in a function because `takeOver` is only declared further down; naming it directly
  // here would throw.
  const first = say("Count", { at: "three", do: () => takeOver() });
  const later = { reply: NO_REPLY, ends: 0 };
  const takeOver = () => {
    const messages = studio.deps.replies.of(CHAT)?.takeOver({
      streamId: "later",
      tell(event) {
        if (event.type === "chunk") later.reply = grown(later.reply, event.chunk);
        else later.ends++;
      },
    });
    expect(messages).toMatchObject([{ role: "user" }]);
  };
  await first.over;
  // The first page stops growing at the piece in which it lost the reply, though its `over` still
  // waits for the end. The later page gets what came before as well, and one end.
  expect(told(first.shown.reply)[1]).toMatch(/^one two three …$/);
  expect(later).toEqual({ reply: (await thread())[1], ends: 1 });
  expect(told(later.reply)).toEqual(["find: output-available", "one two three four five six"]);
});

test("a game that the agent opens is shown once its reply has ended, if the user still looks", async () => {
  const opened = () => studio.pushed.filter(([channel]) => channel === "app:openProject");
  const plan = () =>
    agents.plan(
      { call: "open_game", input: { game: "other" } },
      { call: "write_concept_section", input: { title: "Enemies", body: "A wolf." } },
      { say: "Open." },
      { call: "finish_request", input: { summary: "Open." } },
      { say: "Done." },
    );
  await plan();
  const { shown, over } = say("Open the other [image img_a1]", { at: "Open.", do: () => expect(opened()).toEqual([]) });
  await over;
  expect(opened()).toEqual([["app:openProject", "other"]]);
  expect(told(shown.reply)).toHaveLength(6);
  // Its own chat knows of it: the user goes on there.
  const other = await studio.deps.sessions.session("other");
  const [asked, reply] = (await conversationIn(other.threads, "main")).messages;
  // The other chat gets the user's words without the mark of the picture, and of the reply only
  // the last text.
  expect(asked).toMatchObject({ role: "user", parts: [{ type: "text", text: "Open the other" }] });
  expect(reply).toMatchObject({
    parts: [{ type: "text", text: "Done." }],
    metadata: { threadId: "main", changesetIds: other.changes.list().map(({ id }) => id) },
  });
  expect(other.changes.list()).toHaveLength(1);
  // With no game in the window the user isn't looking at "light" any more, so the second run must
  // not push: the count stays at one.
  studio.deps.games.window = null;
  await plan();
  await say("Open the other").over;
  expect(opened()).toHaveLength(1);
  await agents.plan({ call: "open_game", input: { game: "other" } }, { fail: "You've hit your session limit." });
  await say("Open it again").over;
  const { messages } = await conversationIn(other.threads, "main");
  expect(messages.at(-1)?.parts.at(-1)).toMatchObject({ type: "data-continue", data: { kind: "stuck" } });
});

test("a reply that is cut short says what the user pays for all the same", async () => {
  await agents.plan({ call: "find", input: { query: "x" } }, { say: "Never said.", wait: 60_000 });
  const reply = say("Draw", {
    at: "output-available",
    do() {
      const under = studio.deps.replies.of(CHAT);
      // These promises never settle, so the reply has to end without waiting for them. The counts
      // 2 and 1 are added up to one sentence about 3 pictures.
      for (const count of [2, 1]) void under?.follow(() => new Promise(() => {}), { count, noun: "picture" });
      under?.stop();
    },
  });
  await reply.over;
  expect(told(reply.shown.reply).slice(1)).toEqual([
    `studio: ${STOPPED}`,
    "studio: 3 pictures that you approved are made all the same: they are paid for, and will wait for your review.",
  ]);
});

test("a game that closes leaves no agent behind, not even one that was on its way", async () => {
  const { chatRuns, sessions } = studio.deps;
  const started = vi.spyOn(chatRuns, "get");
  void warmAiChat(studio.deps, await sessions.session("light"), "main");
  // Lets the warming get as far as asking for its run before the game closes. The check below then
  // expects exactly one run, and a dead one.
  await nextTurn();
  await sessions.close("light");
  expect(started.mock.results.map(({ value }) => value.dead)).toEqual([true]);

  const listens = vi.spyOn(studio.deps.mcp, "settled", "get").mockReturnValue(new Promise(() => {}));
  void warmAiChat(studio.deps, await sessions.session("light"), "main");
  await sessions.close("light"); // which doesn't wait for a connection that is slow to begin
  listens.mockRestore();
});

test("turning the connection for AIs off ends what the studio's own agents do", async () => {
  const answers = new Map<string, (...args: unknown[]) => unknown>();
  // Keeps each handler under its channel, so that the test can call the one for the switch as the
  // page would.
  studio.deps.bridge.handle = (channel, _, answer) => void answers.set(channel, answer as never);
  registerAi(studio.deps);
  const game = await studio.deps.sessions.session("light");
  await game.edit({ type: "section.upsert", title: "The game", body: "A lighthouse." });
  await agents.plan({ say: "One", wait: 60_000 }, { say: "Two", wait: 60_000 });
  void designSyncOf(game)?.runDesignSync();
  const reply = say("Count");
  // Both the design sync and the chat have to be at work before the switch is turned; which of
  // them took which step of the plan doesn't matter. The same count at the end shows that neither
  // was started again.
  await expect.poll(() => agents.heard()).toHaveLength(2);
  await answers.get("mcp:setEnabled")?.(false);
  await reply.over;
  expect(reply.shown.end).toMatchObject({ type: "end" });
  await expect.poll(() => designSyncOf(game)?.state?.state).toBe("off");
  expect(await agents.heard()).toHaveLength(2);
});

test("a message is on the disk once the page may forget it, while its reply has hardly begun", async () => {
  const { deps } = studio;
  await agents.plan({ say: "Hello.", wait: 60_000 });
  const context = { tab: "blueprints" as const, selection: [] };
  const messages = [{ id: "m", role: "user" as const, parts: [{ type: "text", text: "Hello?" }] }];
  // The promise settles while the agent still has a minute to go, so the file is read in the
  // middle of the reply.
  expect(await sendAiChat(deps, { ...CHAT, streamId: "s", context, messages }, () => {})).toBe(true);
  const { threads } = await deps.sessions.session("light");
  expect(await readFile(join(threads.dir, "main.reply.jsonl"), "utf8")).toContain("Hello?");
  await deps.replies.stopIn();
});

test("what can't be answered says why, and the words are kept", async () => {
  const { deps } = studio;
  const nowhere = say("Hello?");
  // Set in the same tick in which the reply began, before the runner has got to looking for the
  // agent's program. `over` still resolves: the failure comes as the end event, and the thread
  // holds the user's message alone.
  vi.stubEnv("PATH", "/nowhere");
  await nowhere.over;
  expect(nowhere.shown.end).toMatchObject({ type: "error", message: expect.stringContaining("isn't installed") });
  expect(await thread()).toMatchObject([{ parts: [{ text: "Hello?" }] }]);
  const events: ChatEvent[] = [];
  const context = { tab: "blueprints", selection: [] } as const;
  const request = { streamId: "s", projectId: "light", context: { ...context, selection: [] } };
  // One thread that doesn't exist, and one that does but with no message to answer. Both give
  // false and send their reason as an event instead of throwing.
  for (const threadId of ["t_ab", "main"]) {
    const isTaken = await sendAiChat(deps, { ...request, threadId, messages: [] }, (event) => events.push(event));
    expect(isTaken).toBe(false);
  }
  expect(events).toEqual([
    { streamId: "s", type: "error", message: "No chat thread t_ab." },
    { streamId: "s", type: "error", message: "Nothing to answer." },
  ]);
});
