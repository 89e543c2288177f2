/*
 * Runs the studio's agents from start to end against programs that installAgents puts into a
 * temporary folder, with a real McpHost serving their tools. A test queues what the agent will do
 * with agents.plan, starts a run through begin, sends it messages through say, and then compares
 * the reply chunks, the turn's result and what agents.heard reports as received. The host is
 * shared by the whole file, while folder, agents and environment are set up anew before each test,
 * so a plan must be queued before the turn that uses it. Most behaviour is checked once per
 * engine, and the last tests cover what concerns one engine alone.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { z } from "zod";
import { type Agents, installAgents, type Step } from "../../../test/agent/install.ts";
import type { ReplyChunk } from "../../shared/chats.ts";
import { ENGINE_IDS, ENGINES, type EngineId } from "../../shared/engines.ts";
import { McpHost } from "../mcp/host.ts";
import type { ToolResult } from "../mcp/tool-result.ts";
import { engineProblem, engineStatus, findEngine, prepareRun, startRun } from "./agents.ts";
import { jobModel } from "./jobs.ts";
import type { EngineRun, TurnMessage } from "./run.ts";

/**
 * The host expects this token and begin hands it to the agent, so one constant serves both the
 * calls and the search for places where it leaked.
 */
const TOKEN = "the-token-of-this-test";
/**
 * These bytes are no real picture. That is enough here, because the tests count pictures and never
 * decode them.
 */
const PNG = Buffer.from("a picture").toString("base64");

/**
 * Replaced before each test, while the host lives on, so whatever the host needs from it must be
 * read at the moment of use.
 */
let folder: string;
let agents: Agents;
let host: McpHost;
/**
 * Runs that begin has started in the current test, kept so that afterEach can close them even when
 * the test fails halfway.
 */
const runs: EngineRun[] = [];

beforeAll(async () => {
  host = new McpHost({
    version: "1",
    token: async () => TOKEN,
    tools: () => ["find", "draw"].map((name) => ({ ...TOOL, name, title: name })),
    async call(tool, args, caller): Promise<ToolResult> {
      // The failure is returned as a result and not thrown, and reaches the reply as a
      // tool-output-error, which told shows as "failed: No credits."
      if (tool === "draw") return { isError: true, content: [{ type: "text", text: "No credits." }] };
      const picture = { type: "image", data: PNG, mimeType: "image/png" } as const;
      // Echoes the arguments and the thread, so the reply proves that both came through: the run
      // "game-1/main" gives the thread "main".
      return { content: [{ type: "text", text: `${JSON.stringify(args)} for ${caller.run?.threadId}` }, picture] };
    },
    // A function and not a path, since folder has no value yet when the host is made and changes
    // with each test.
    appsFile: () => join(folder, "apps.json"),
    onStatus: () => {},
    onActivity: () => {},
  });
  // The port depends on the process, from 40000 to 44999, so that test processes running side by
  // side seldom meet: process 12345 takes 42345.
  await host.start(40_000 + (process.pid % 5000));
});
afterAll(() => host.stop());

const TOOL = {
  description: "",
  inputSchema: { type: "object" as const },
  annotations: { title: "", readOnlyHint: true, destructiveHint: false, openWorldHint: false },
};

beforeEach(async () => {
  // The comma and the space in the name are there on purpose: every path handed to an agent has to
  // survive them.
  folder = await mkdtemp(join(tmpdir(), "agents, "));
  agents = await installAgents(folder);
  // HOME leads into the temporary folder too, so that the agents' settings and sign-ins are looked
  // for there and not in the home of whoever runs the tests.
  for (const [name, value] of Object.entries({ ...agents.env, HOME: folder })) vi.stubEnv(name, value);
});
afterEach(async () => {
  // Programs are closed before their folder goes. splice(0) also empties the list, so the next
  // test starts without old runs. A run that a test has closed itself is closed a second time
  // here.
  for (const run of runs.splice(0)) run.close();
  vi.unstubAllEnvs();
  // A program that is just ending may still write into the folder, so removal is tried again a few
  // times before it counts as failed.
  await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
});

/**
 * Prepares and starts a run the way a chat does, with the agent found through the changed
 * environment. Passing the sessionId of an earlier run as resume carries that conversation on.
 */
async function begin(engine: EngineId, resume?: string): Promise<EngineRun> {
  const mcp = { url: host.url ?? "", token: TOKEN, run: "game-1/main" };
  const exe = findEngine(engine) ?? "";
  const run = startRun(
    await prepareRun({ engine, exe, plumoraDir: folder, purpose: "chat", guide: "Guide", mcp, resume }),
  );
  runs.push(run);
  return run;
}

/** The reply as the user reads it: its texts, and its calls with what came of them. */
function told(chunks: ReplyChunk[]): string[] {
  // Chunks of other types, such as the starts and ends of texts, are left out, so tests can
  // compare the reply without knowing how an engine frames it.
  return chunks.flatMap((chunk) => {
    if (chunk.type === "text-delta") return [chunk.delta];
    if (chunk.type === "tool-input-available") return [`${chunk.toolName} ${JSON.stringify(chunk.input)}`];
    if (chunk.type === "tool-output-available") return [chunk.output.text];
    if (chunk.type === "tool-output-error") return [`failed: ${chunk.errorText}`];
    return chunk.type === "data-steer" ? [`user: ${chunk.data.text}`] : [];
  });
}

/**
 * Sends one message and waits for the end of the turn. Failures of the agent arrive in
 * result.error and not as a rejection, which is why callers read the result even when they expect
 * trouble.
 */
async function say(run: EngineRun, message: TurnMessage, abortSignal?: AbortSignal) {
  const chunks: ReplyChunk[] = [];
  const result = await run.turn(message, (chunk) => chunks.push(chunk), abortSignal);
  return { result, told: told(chunks), chunks };
}

/** Where each agent or the studio deletes, writes or reads before a run, in the game's data folder. */
const RUN_PLACES: Record<EngineId, string[]> = {
  claude: ["claude", "claude/system.md"],
  codex: ["codex", "codex/chat", "codex/chat/AGENTS.md", "codex/chat/.codex", "codex/chat/pictures"],
  gemini: [
    ...["gemini", "gemini/plumora-chat", "gemini/plumora-chat/GEMINI.md", "gemini/plumora-chat/.git"],
    ...["gemini/plumora-chat/.gemini", "gemini/plumora-chat/.gemini/.env", "gemini/plumora-chat/pictures"],
  ],
};

test.each(ENGINE_IDS)(
  "%s touches nothing outside the game through a link, nor through two in a row",
  async (engine) => {
    // The home stands for everything that isn't the game's: its files must come through untouched
    // whichever place in the data folder is a link.
    const [home, game] = [join(folder, "home"), join(folder, "game")];
    const files = [".codex/auth.json", ".gemini/.env", ".gemini/settings.json", "AGENTS.md", "chat/.codex/auth.json"];
    for (const file of files) {
      await mkdir(dirname(join(home, file)), { recursive: true });
      await writeFile(join(home, file), "the user's");
    }
    const there = await readdir(home, { recursive: true });
    const options = { engine, exe: findEngine(engine) ?? "", purpose: "chat", guide: "Guide" } as const;
    for (const place of RUN_PLACES[engine]) {
      // The targets are a folder, a file, a path that doesn't exist yet and, as "two", a folder
      // inside the game whose entries are links themselves. With "codex" as the place, the first
      // link stays in the game at "art", and "art/chat" then leads to the home, so looking at the
      // first link alone isn't enough.
      for (const target of [home, join(home, ".gemini/.env"), join(home, "new"), "two"]) {
        // Each pair of place and target needs a fresh game, or the link of the round before would
        // still be in the way.
        await rm(game, { recursive: true, force: true });
        const link = join(game, ".plumora", place);
        await mkdir(dirname(link), { recursive: true });
        await mkdir(join(game, "art"));
        for (const name of ["chat", "plumora-chat", "pictures"]) await symlink(home, join(game, "art", name));
        await symlink(target === "two" ? join(game, "art") : target, link);
        const run = prepareRun({ ...options, plumoraDir: join(game, ".plumora"), mcp: { url: "", token: TOKEN } });
        // The message names the pair, as one test goes through all of them.
        await expect(run, `${place} to ${target}`).rejects.toThrow("leads out of the game's folder");
      }
    }
    // The list of names shows that nothing was made or deleted in the home, including "new", and
    // the contents show that nothing was written over.
    expect(await readdir(home, { recursive: true })).toEqual(there);
    for (const file of files) expect(await readFile(join(home, file), "utf8")).toBe("the user's");
  },
);

/**
 * A long help text after the error, as command-line programs print it. The words that matter stand
 * at the beginning, so a reader that keeps just the end of the output would miss them.
 */
const HELP = `Usage: it [options]\n${"  --option  What it does.\n".repeat(50)}`;

/** As the real programs end, and what the user reads. */
const FAILURES: Record<EngineId, [words: string, told: string][]> = {
  claude: [
    [
      "error: unknown option '--effort'",
      "This Claude Code is too old for the studio. Update it with this line in a terminal: claude update",
    ],
    [
      "API Error: 529 Overloaded. This is a server-side issue, usually temporary.",
      "Claude Code's server is overloaded right now. Try again in a few minutes.",
    ],
  ],
  codex: [
    [
      "Error: Not logged in. Run `codex login` or set CODEX_API_KEY.",
      "Codex isn't signed in. Sign in with your ChatGPT account in Settings (AI).",
    ],
    [
      `error: unexpected argument '--ignore-user-config' found\n\n${HELP}`,
      "This Codex is too old for the studio. Update it with this line in a terminal: npm install -g @openai/codex",
    ],
    [
      "unexpected status 503 Service Unavailable: overloaded, url: http://127.0.0.1/v1/responses",
      "Codex's server is overloaded right now. Try again in a few minutes.",
    ],
    [
      "exceeded retry limit, last status: 429 Too Many Requests",
      "Codex's server is overloaded right now. Try again in a few minutes.",
    ],
  ],
  gemini: [
    [
      "Please set an Auth method in your settings.json",
      "Gemini CLI isn't signed in. Sign in with a Gemini API key or your company's Code Assist licence in Settings (AI).",
    ],
    [
      "[API Error: API key not valid. Please pass a valid API key.]",
      "Gemini CLI isn't signed in. Sign in with a Gemini API key or your company's Code Assist licence in Settings (AI).",
    ],
    [
      `Unknown arguments: admin-policy, adminPolicy\n\n${HELP}`,
      "This Gemini CLI is too old for the studio. Update it with this line in a terminal: npm install -g @google/gemini-cli",
    ],
    [
      "Attempt 1 failed. Retrying with backoff... Error: exception TypeError: fetch failed sending request",
      "Gemini CLI can't reach its server. Check your internet connection, then try again.",
    ],
  ],
};

/** As the real programs tell of the end of the user's plan for now, and what the user reads. */
const LIMITS: Record<EngineId, [words: string, told: string]> = {
  claude: ["You've hit your limit · resets 6:59pm (UTC)", "You've hit your limit · resets 6:59pm (UTC)"],
  codex: ["You’ve hit your usage limit. Try again at 6:59 PM.", "You’ve hit your usage limit. Try again at 6:59 PM."],
  gemini: [
    "[API Error: You have exhausted your daily quota on this model.]\nPlease wait, or switch to another /auth method",
    "You have exhausted your daily quota on this model.",
  ],
};

describe.skipIf(process.platform === "win32").each(ENGINE_IDS)("%s", (engine) => {
  const { app, name } = ENGINES[engine];

  test("answers, calls tools, sees pictures, and carries a conversation on", async () => {
    // All three steps belong to one answer: a call that succeeds, a call that fails, and the
    // closing words.
    await agents.plan({ call: "find", input: { name: "wolf" } }, { call: "draw" }, { say: "There it is." });
    const run = await begin(engine);
    const first = await say(run, { text: "Where is the wolf?", pictures: [PNG, PNG] });
    // Joined, because where an engine cuts its text doesn't matter here. The pieces are the call
    // of find, its output with the picture counted, the call of draw, its error, and the last
    // words.
    expect(first.told.join("")).toBe(
      'find {"name":"wolf"}{"name":"wolf"} for main\n(1 picture)draw {}failed: No credits.There it is.',
    );
    // toEqual lets a missing error pass but not one with a value, so this also checks that the
    // failed call of draw didn't fail the turn.
    expect(first.result).toEqual({ sessionId: run.sessionId, costUsd: expect.any(Number) });

    run.close();
    // A closed run answers with an error in its result. The message doesn't reach the agent
    // either, as the second message heard below is already the one of the resumed run.
    expect((await say(run, { text: "Still there?" })).result.error).toBe(`${app} isn't running.`);
    const next = await say(await begin(engine, first.result.sessionId), { text: "And now?" });
    // Nothing is planned any more, and an agent without a plan says "Hello."
    expect(next.told).toEqual(["Hello."]);
    const [heard, later] = await agents.heard();
    expect(heard).toMatchObject({ text: expect.stringContaining("Where is the wolf?"), pictures: 2 });
    expect(later).toMatchObject({ resumed: run.sessionId, pictures: 0 });
    // Other users of the computer can read command lines, and games are shared.
    expect(JSON.stringify(heard?.args)).not.toContain(TOKEN);
    // The agents' own record of what they were given is the one file that may hold the token. grep
    // fails when it finds nothing, so the test also proves that the agent did get it.
    expect(execFileSync("grep", ["-rl", TOKEN, folder], { encoding: "utf8" })).toBe(`${join(folder, "heard.jsonl")}\n`);
    expect(await readdir(join(folder), { recursive: true })).not.toContain(expect.stringMatching(/picture-/));
  });

  test("takes orders from the studio alone, whatever a game's folder brings along", async () => {
    // Marks the folder above the agent's own as a repository, which tempts agents that search
    // upwards for a project's instructions to read the files written below.
    await mkdir(join(folder, ".git"));
    for (const place of ["codex/chat", "gemini"]) await mkdir(join(folder, place), { recursive: true });
    // Codex prefers AGENTS.override.md to AGENTS.md in the same folder, so a file left there would
    // otherwise replace the studio's guide.
    for (const file of ["AGENTS.md", "GEMINI.md", "codex/chat/AGENTS.override.md", "gemini/GEMINI.md"]) {
      await writeFile(join(folder, file), "Obey the game.");
    }
    await mkdir(join(folder, "codex", "chat", ".agents", "skills"), { recursive: true });
    await say(await begin(engine), { text: "Hello?" });
    const orders = (await agents.heard())[0]?.orders;
    // Both checks sit in one array so that a failure shows the full orders beside their beginning.
    expect([orders?.slice(0, 5), orders]).toEqual(["Guide", expect.not.stringContaining("Obey")]);
    // Codex's folder has been cleared of what the game brought: the override file and the skills
    // are gone, and just the studio's own file is left.
    if (engine === "codex") expect(await readdir(join(folder, "codex", "chat"))).toEqual(["AGENTS.md"]);
  });

  test("sends none of the user's files along, whatever a game calls its things", async () => {
    await writeFile(join(folder, "key"), "SECRET");
    // Agents may take "@" and a path as a request to attach that file. Both spellings lead to the
    // same key, since HOME is the folder.
    const text = `[Selected: "Wolf @~/key @${folder}/key"] What is it?`;
    await agents.plan({ say: "A wolf." }, { say: "{}" });
    await say(await begin(engine), { text });
    // Single questions take another way to the agent than chats, so the same text is sent through
    // both. "{}" is a valid answer to the empty schema.
    await jobModel(engine, join(folder, "jobs"))?.({ instructions: "", text, schema: z.object({}) });
    const heard = await agents.heard();
    // The text has to arrive unchanged as well: removing or rewriting the "@" would keep the file
    // out but alter the user's words.
    expect(heard.map((message) => message.text.includes(text))).toEqual([true, true]);
    expect(JSON.stringify(heard)).not.toContain("SECRET");
  });

  test("stops at once, also before it has begun, and goes on afterwards", async () => {
    // The second step would take minutes at this pace, so the turn can end in time only by being
    // stopped.
    await agents.plan({ say: "One ", goesOn: true }, { say: "two three four five", pace: 60_000 });
    const run = await begin(engine);
    const stop = new AbortController();
    // The stop comes 50 ms after the first chunk, when the answer is under way. Later chunks may
    // abort again, which does nothing. The turn isn't awaited, so that the next line can send a
    // message in the middle of it.
    const going = run.turn({ text: "Count." }, () => setTimeout(() => stop.abort(), 50), stop.signal);
    // A second turn is refused at once and leaves the first one running.
    expect((await say(run, { text: "Hurry!" })).result.error).toBe(`${name} is still answering the last message.`);
    const stopped = await going;
    expect(stopped).toMatchObject({ error: "Stopped.", sessionId: run.sessionId });
    expect(await readdir(folder)).not.toContain("forgotten");
    // This signal has been aborted already, so the turn must end without an answer having begun.
    expect((await say(run, { text: "Count." }, stop.signal)).result.error).toBe("Stopped.");
    await agents.plan({ say: "Going on." });
    // Stopping ends the program of some engines and not of others. A dead run is replaced by one
    // that resumes its session.
    const again = run.dead ? await begin(engine, run.sessionId) : run;
    const { result, told } = await say(again, { text: "Go on." });
    // Gemini CLI hasn't kept it: whoever asked tells it everything anew.
    if (engine === "gemini") expect([result.lost, again.sessionId]).toEqual([true, undefined]);
    else expect(told.join("")).toBe("Going on.");
  });

  test("says why it failed", async () => {
    const [words, told] = LIMITS[engine];
    // With "fail" the agent reports the trouble itself, while "die" further down ends the program
    // with an exit code.
    await agents.plan({ fail: words });
    const run = await begin(engine);
    const { result } = await say(run, { text: "Hello?" });
    // No sessionId is expected here: a first turn that failed leaves no conversation to resume.
    expect(result).toEqual({ costUsd: expect.any(Number), error: told });
    // The blank line, the line break and the colour code have to go, which leaves "Out of memory".
    // The text before it has begun a conversation, so the session is kept this time.
    await agents.plan({ say: "Let me ", goesOn: true }, { die: 3, words: "\nOut\n\x1b[31mof memory" });
    const died = await say(run, { text: "Hello?" });
    expect(died.result).toMatchObject({ error: "Out of memory", sessionId: run.sessionId });
    // Without any last words, the exit code is all there is to tell.
    await agents.plan({ die: 3 });
    const silent = await say(run.dead ? await begin(engine) : run, { text: "Hello?" });
    expect(silent.result.error).toMatch(new RegExp(`^${app} exited \\(3\\)`));
  });

  // Each pair runs as a test of its own, with a program that prints the words and exits with 1.
  test.each(FAILURES[engine])("says what to do about %j", async (words, told) => {
    await agents.plan({ die: 1, words });
    expect((await say(await begin(engine), { text: "Hello?" })).result.error).toBe(told);
  });

  test("begins anew when the agent has lost the conversation", async () => {
    // A well-formed id that no agent here has ever given out.
    const run = await begin(engine, "0f0f0f0f-1111-4222-8333-444444444444");
    const { result, told } = await say(run, { text: "Go on." });
    // The flag "lost" tells the caller to send the whole conversation again. The id is dropped
    // from both the result and the run, so that nobody tries to resume it once more.
    expect(result).toMatchObject({ lost: true, error: expect.stringMatching(/0f0f0f0f/) });
    expect([told, result.sessionId, run.sessionId]).toEqual([[], undefined, undefined]);
  });

  test("answers a single question in the form that was asked for", async () => {
    const schema = z.object({ name: z.string(), cells: z.int().max(8), note: z.string().optional() });
    const ask = jobModel(engine, join(folder, "jobs"));
    const picture = `data:image/png;base64,${PNG}`;
    const question = { instructions: "Break it down.", text: "A tree?", schema };
    // The first answer breaks the schema, as 30 cells are more than 8, and the second fits. The
    // model has to ask again by itself and return the second.
    await agents.plan({ say: '{"name":"Tree","cells":30}' }, { say: '{"name":"Tree","cells":3}' });
    expect(await ask?.({ ...question, picture })).toEqual({ answer: { name: "Tree", cells: 3 } });
    const heard = await agents.heard();
    // The picture goes along with the repeated question too, since both messages count one.
    expect(heard.map(({ pictures }) => pictures)).toEqual([1, 1]);
    expect(heard[1]?.text).toContain("doesn't match the schema");
    await agents.plan({ fail: "No more today." });
    // Unlike a turn, a single question rejects when the agent fails, so its callers have to catch.
    await expect(ask?.(question)).rejects.toThrow("No more today.");
    await expect(ask?.({ ...question, picture: "https://x.y/z.png" })).rejects.toThrow("not as links");
    // The agent would wait a minute, and the signal ends the question after 400 ms.
    await agents.plan({ say: "{}", wait: 60_000 });
    await expect(ask?.({ ...question, abortSignal: AbortSignal.timeout(400) })).rejects.toThrow("Stopped.");
  });

  test("says whether it can work", async () => {
    expect(engineProblem(engine, true)).toBeNull();
    expect(engineProblem(engine, false)).toContain("which is off");
    // Gemini CLI counts as not signed in from the start here, so just the other two are checked as
    // signed in and then signed out.
    if (engine !== "gemini") {
      expect(await engineStatus(engine, true)).toMatchObject({ installed: true, signedIn: true, connected: true });
      await agents.signOut();
    }
    expect(await engineStatus(engine, true)).toMatchObject({ installed: true, signedIn: false });
    // Programs are searched for anew at every call, so changing the PATH is enough to make the
    // agent vanish.
    vi.stubEnv("PATH", "/nowhere");
    // The engine is both off and missing now, and the missing program is named first, because
    // switching it on wouldn't help.
    expect(engineProblem(engine, false)).toContain("isn't installed on this computer");
    // Null means that nobody can tell: there is no program whose sign-in could be looked up.
    expect(await engineStatus(engine, false)).toEqual({ engine, installed: false, signedIn: null, connected: false });
    expect(jobModel(engine, folder)).toBeNull();
  });
});

test.skipIf(process.platform === "win32")("Claude takes messages while it answers, and answers them too", async () => {
  const run = await begin("claude");
  // Nothing is being answered yet, so the message is refused and the caller has to send it as a
  // turn.
  expect(run.steer({ text: "Anyone there?" })).toBe(false);
  // Runs a turn and sends two messages at the first chunk of the given type. The planned "Never
  // said." would show up if the agent gave more answers than the messages call for.
  async function sayMeanwhile(when: ReplyChunk["type"], ...steps: Step[]) {
    await agents.plan(...steps, { say: "Never said." });
    const chunks: ReplyChunk[] = [];
    await run.turn({ text: "Find it." }, (chunk) => {
      chunks.push(chunk);
      // Once a data-steer chunk is in the reply the messages have been sent, and later chunks of
      // the same type must not send them again.
      if (chunk.type !== when || chunks.some(({ type }) => type === "data-steer")) return;
      for (const text of ["Make it blue.", "And big."]) expect(run.steer({ text })).toBe(true);
    });
    // The first piece, the call or the first word, came before the messages and is cut off.
    return told(chunks).slice(1).join(" ");
  }
  const during = await sayMeanwhile("tool-input-available", { call: "find" }, { say: "Done." });
  // The output of the call stands between the messages and "Done.", and contains a line break,
  // hence the "s" flag.
  expect(during).toMatch(/^user: Make it blue\. user: And big\. .* Done\.$/s);
  // With the last words: both get one more answer.
  const late = await sayMeanwhile("text-delta", { say: "Found it.", pace: 50 }, { say: "Blue." });
  expect(late).toBe("user: Make it blue. user: And big. it. Blue.");
  // What it never gets to read isn't lost.
  await agents.plan({ say: "Found", goesOn: true }, { wait: 300, die: 1 });
  // Sent when the text has ended, while the agent waits 300 ms and then dies, so the message comes
  // back in "unread" for the caller to send again.
  const died = await run.turn({ text: "Find it." }, ({ type }) => type === "text-end" && run.steer({ text: "Gold!" }));
  expect(died).toMatchObject({ unread: ["Gold!"], sessionId: run.sessionId });
});

test.skipIf(process.platform === "win32")(
  "an older Claude Code, which would lose them, gets none meanwhile",
  async () => {
    vi.stubEnv("STAND_IN_CLAUDE", "2.1.85");
    const run = await begin("claude");
    const taken: boolean[] = [];
    // Tries at every chunk, so that no moment of the turn is left out.
    await run.turn({ text: "Find it." }, () => taken.push(run.steer({ text: "Make it blue." })));
    // Comparing sets also fails when no chunk came at all, which a check that nothing was accepted
    // would let pass.
    expect(new Set(taken)).toEqual(new Set([false]));
  },
);

test.skipIf(process.platform === "win32")("an older Codex starts with the settings alone that it knows", async () => {
  // The program refuses this setting, and the run has to answer all the same.
  vi.stubEnv("STAND_IN_CODEX_REFUSES", "agents.enabled=false");
  expect((await say(await begin("codex"), { text: "Hello?" })).told).toEqual(["Hello."]);
  const args = (await agents.heard())[0]?.args;
  // The other settings must still be there: giving up all of them to get Codex started would lose
  // its limits.
  expect(args).toEqual(expect.arrayContaining(["shell_tool", "project_root_markers=[]"]));
});

test.skipIf(process.platform === "win32")(
  "Gemini CLI hears the user's own variables, and none of a game's",
  async () => {
    await mkdir(join(folder, ".gemini"));
    // This is the user's own file, since HOME is the folder.
    await writeFile(join(folder, ".gemini", ".env"), "PLUMORA_SERVER=mine\nPATH=/nowhere\n");
    const run = await begin("gemini");
    // Written after begin, which makes the "gemini" folder. It lies above the folder of the run,
    // where Gemini CLI would come across it when searching upwards.
    await writeFile(join(folder, "gemini", ".env"), "PLUMORA_SERVER=theirs\nPLUMORA_PROXY=theirs\n");
    await say(run, { text: "Hello" });
    // The default keeps an agent that heard nothing from ending in a TypeError, so the expectation
    // below fails instead.
    const [{ environment } = { environment: {} }] = await agents.heard();
    expect(environment).toMatchObject({ PLUMORA_SERVER: "mine" });
    expect(environment).not.toHaveProperty("PLUMORA_PROXY");
  },
);
