#!/usr/bin/env node
// A stand-in for the three command-line agents. Started as "claude", "codex" or "gemini", it takes their arguments, reads
// what they read and answers in their events. What it does next is laid out for it: see install.ts.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { request as post } from "node:http";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { text as textOf } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { parseEnv } from "node:util";

/**
 * The name it was started under decides whom it plays. A link called "claude" gives "claude", and
 * a launcher "codex.mjs" gives "codex" once its ending is off.
 */
const agent = basename(process.argv[1], ".mjs");
const args = process.argv.slice(2);
/**
 * Shared with the test and with later runs: the plan, what was heard, the conversations and the
 * signed-out mark are files in here. It has to be set, or the next line throws.
 */
const folder = process.env.STAND_IN_AGENT;
const scriptFile = join(folder, "script.json");

/**
 * Gives what follows the flag's first appearance, or undefined when the flag is missing or comes
 * last.
 */
const argument = (flag) => (args.includes(flag) ? args[args.indexOf(flag) + 1] : undefined);
const print = (event) => process.stdout.write(`${JSON.stringify(event)}\n`);

/**
 * Exits at once, so nothing after a call to it runs. Callers rely on that where they don't return.
 */
function die(code, words = "") {
  if (words) process.stderr.write(`${words}\n`);
  process.exit(code);
}

/**
 * Read from disk each time, so a plan that is laid out while the agent runs counts from its next
 * step.
 */
const steps = () => (existsSync(scriptFile) ? JSON.parse(readFileSync(scriptFile, "utf8")) : []);
const plan = (next) => writeFileSync(scriptFile, JSON.stringify(next));

/** The next step. A turn ends with a step that says something and doesn't go on. */
function nextStep() {
  // From a plan of a call and a saying, the call is returned and stays in the file until
  // `answered` removes it. The saying is struck off as it is returned. An empty plan gives
  // "Hello.".
  const [step = { say: "Hello." }, ...rest] = steps();
  if (!step.stays && !step.call) plan(rest); // a call that is cut short is made again: `answered` strikes it off
  return step;
}

/** Unless something else was planned meanwhile. */
function answered(call, result) {
  const [step, ...rest] = steps();
  // Compared as JSON because the step was read from the file anew and is never the same object.
  if (JSON.stringify(step) !== JSON.stringify(call)) return;
  const text = textIn(result);
  // Without `wants` the search is for an empty text, which is always found. With `wants: "ok"`, an
  // answer "no" counts as refused: `refused` then replaces the whole plan, or the plan just goes
  // on if there is none.
  const isRefused = result.isError || text.startsWith("Made 0 ") || !text.includes(call.wants ?? "");
  plan((isRefused && call.refused) || rest);
}

/** Gemini CLI takes what it lacks from the first such file, from its folder up. */
function variablesAround(dir = process.cwd()) {
  // In each folder ".gemini/.env" wins over ".env", and the first file found is used alone, with
  // nothing merged from further up. The search ends at the root, whose parent is itself.
  const file = [join(dir, ".gemini", ".env"), join(dir, ".env")].find(existsSync);
  if (file) return parseEnv(readFileSync(file, "utf8"));
  return dirname(dir) === dir ? {} : variablesAround(dirname(dir));
}

/** The orders of Codex and Gemini CLI: one file a folder, from theirs up to the first with a mark, or theirs alone. */
function ordersAround(names, marks = [".git"], beyond = 0) {
  const folders = [process.cwd()];
  while (dirname(folders[0]) !== folders[0]) folders.unshift(dirname(folders[0]));
  // The last match is the mark nearest to the working folder. In /a/b/c with .git in b it is 2, so
  // b and c are read. Without a mark it is -1, and the slice then takes the working folder alone,
  // or one more for each step of `beyond`.
  const first = folders.findLastIndex((dir) => marks.some((mark) => existsSync(join(dir, mark))));
  // One file a folder: the earlier name wins, and a folder with none adds nothing. The outermost
  // folder comes first.
  const files = folders
    .slice(first - beyond)
    .flatMap((dir) => names.map((name) => join(dir, name)).find(existsSync) ?? []);
  return files.map((file) => readFileSync(file, "utf8")).join("\n");
}

function hear(message) {
  // The process's own variables come last and win over those from a file.
  const variables = { ...(agent === "gemini" && variablesAround()), ...process.env };
  const environment = Object.fromEntries(Object.entries(variables).filter(([name]) => name.startsWith("PLUMORA_")));
  // Appended as one line a message, so that several runs leave a single log in the order they
  // heard things.
  appendFileSync(
    join(folder, "heard.jsonl"),
    `${JSON.stringify({ agent, at: Date.now(), args, environment, ...message })}\n`,
  );
}

/** The conversation to carry on, or a new one. Null for one that was lost. */
function conversation(resumed) {
  // An id is known when `keep` has left a file of that name. Only an id that was asked for and
  // isn't there gives null.
  return resumed === undefined ? randomUUID() : existsSync(join(folder, "conversations", resumed)) ? resumed : null;
}

/** From now on the conversation can be carried on. */
function keep(id) {
  mkdirSync(join(folder, "conversations"), { recursive: true });
  writeFileSync(join(folder, "conversations", id), "");
}

/**
 * Calls a tool of the studio, as every agent does, and gives its result. In plain requests: the protocol's own package takes
 * longer to load than most turns last.
 */
async function callTool({ url, headers }, name, input) {
  // Set from the first answer that names a session and sent along with every request after it.
  let session;
  const send = async (method, params, id) => {
    const request = post(url, {
      headers: {
        ...headers,
        Accept: "application/json, text/event-stream",
        "Content-Type": "application/json",
        ...(session && { "Mcp-Session-Id": session }),
      },
      method: "POST",
    });
    // A notification passes no id, which JSON.stringify leaves out. That is also why a missing
    // result is no error for it below.
    request.end(JSON.stringify({ jsonrpc: "2.0", id, method, params }));
    const [response] = await once(request, "response");
    const answer = await textOf(response);
    if (response.statusCode >= 300) throw new Error(answer);
    session ??= response.headers["mcp-session-id"];
    // The answer comes as server-sent events. Only lines that start with "data: {" are parsed,
    // after cutting the six characters of "data: ".
    const messages = answer
      .split("\n")
      .flatMap((line) => (line.startsWith("data: {") ? [JSON.parse(line.slice(6))] : []));
    const { result, error } = messages.find((message) => message.id === id) ?? {};
    if (error || (id !== undefined && !result)) throw new Error(error?.message ?? "The connection ended.");
    return result;
  };
  const clientName = { claude: "claude-code", codex: "codex-mcp-client", gemini: "gemini-cli-mcp-client" }[agent];
  try {
    const clientInfo = { name: clientName, version: "1" };
    // This has to come first, as its answer brings the session that the other two requests carry.
    // The ids 0 and 1 tie each answer to its request.
    await send("initialize", { protocolVersion: "2025-06-18", capabilities: {}, clientInfo }, 0);
    await send("notifications/initialized");
    return await send("tools/call", { name, arguments: input }, 1);
  } catch (error) {
    // Node's connection errors have a code, such as ECONNREFUSED, and end the agent. Errors thrown
    // by `send` have none: they become a failed result, and the turn goes on.
    if (error.code) die(1, `The studio is gone: ${error.message}`);
    return { isError: true, content: [{ type: "text", text: error.message }] };
  }
}

/** Goes through the steps of a turn, and tells of each in the agent's own way. */
async function turn(server, tell) {
  for (;;) {
    const step = nextStep();
    // The waits come before anything else in a step, so they also delay an exit, a failure or a
    // call.
    if (step.wait) await wait(step.wait);
    while (step.until && !existsSync(step.until)) await wait(20);
    // Compared with undefined, as 0 is an exit code too.
    if (step.die !== undefined) die(step.die, step.words);
    if (step.fail !== undefined) return tell.failed(step.fail);
    if (step.call) {
      const id = `call_${randomUUID().slice(0, 8)}`;
      const input = step.input ?? {};
      tell.calls(id, step.call, input);
      // With `gives` no request goes out, but the call is told and struck off the plan like a real
      // one.
      const made = step.gives === undefined ? null : { content: [{ type: "text", text: step.gives }] };
      const result = made ?? (await callTool(server, step.call, input));
      // The plan moves on before the result is told, so whoever reacts to the result by stopping
      // the agent doesn't get the same call again.
      answered(step, result);
      tell.called(id, step.call, input, result);
    } else {
      await tell.says(step.say, step.pace ?? 0);
      if (!step.goesOn) return tell.done(step.say);
    }
  }
}

/**
 * Splits behind each space and keeps it, so the pieces add up to the text again: "You have two."
 * gives "You ", "have " and "two.".
 */
const words = (text) => text.split(/(?<= )/);
const textIn = ({ content }) =>
  content
    .filter(({ type }) => type === "text")
    .map(({ text }) => text)
    .join("\n");
/** Claude Code reads every file that a message names so, unless that is off. */
function withFiles(text) {
  if (process.env.CLAUDE_CODE_DISABLE_ATTACHMENTS) return text;
  // The @ has to stand at the start or after white space, so a mail address isn't taken for a
  // file. A leading ~ becomes the home folder.
  const paths = [...text.matchAll(/(?:^|\s)@([^\s"]+)/g)].map(([, path]) => path.replace(/^~/, homedir()));
  return [text, ...paths.filter(existsSync).map((path) => readFileSync(path, "utf8"))].join("\n");
}
/**
 * Puts in variables of the environment: with KEY set to abc, "Bearer ${KEY}" becomes "Bearer abc".
 * One that isn't set becomes nothing.
 */
const fill = (value) => value.replace(/\$\{(\w+)\}/g, (_, name) => process.env[name] ?? "");
const filled = (headers) => Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, fill(value)]));

async function claude() {
  // Handled before the rest, since these commands carry no "--mcp-config", which is parsed below.
  if (args[0] === "auth") {
    if (args[1] === "login") return login();
    return print({ loggedIn: !existsSync(join(folder, "signed-out")) });
  }
  const resumed = argument("--resume");
  // For a lost conversation this falls back to the id that was asked for, so that the error can
  // name it.
  const session_id = conversation(resumed) ?? resumed;
  const result = (fields) =>
    print({ type: "result", subtype: "success", is_error: false, session_id, total_cost_usd: 0.01, ...fields });
  if (conversation(resumed) === null) {
    result({
      subtype: "error_during_execution",
      is_error: true,
      errors: [`No conversation found with session ID: ${session_id}`],
    });
    return die(1);
  }
  const { plumora } = JSON.parse(argument("--mcp-config")).mcpServers;
  const server = plumora && { url: plumora.url, headers: filled(plumora.headers) };
  const guide = argument("--append-system-prompt-file");
  const orders = guide ? readFileSync(guide, "utf8") : "";
  // Filled by the listeners below and emptied by `read`. A null in it marks the end of the input.
  const waiting = [];
  let wake = () => {};
  const input = createInterface({ input: process.stdin });
  input.on("line", (line) => {
    waiting.push(JSON.parse(line).message.content);
    wake();
  });
  input.on("close", () => {
    waiting.push(null);
    wake();
  });
  /** Messages that come during a call are read with its result. Later ones get an answer of their own. */
  function read() {
    // Takes all up to the end mark and leaves the mark itself, so that the loop below can still
    // see it: of [a, b, null] it takes a and b. Each message is heard on its own, but they are
    // replayed as one.
    const messages = waiting.splice(0, waiting.includes(null) ? waiting.indexOf(null) : waiting.length);
    if (messages.length === 0) return;
    for (const content of messages) {
      const pictures = content.filter(({ type }) => type === "image").length;
      hear({ text: withFiles(textIn({ content })), pictures, resumed, orders });
    }
    print({ type: "user", message: { role: "user", content: messages.flat() }, isReplay: true, session_id });
  }
  for (;;) {
    // A message that came during a turn is already in the queue, so this doesn't wait for it.
    // Otherwise the next line, or the end of the input, wakes it.
    while (waiting.length === 0) await new Promise((woken) => (wake = woken));
    if (waiting[0] === null) return die(0);
    print({
      type: "system",
      subtype: "init",
      session_id,
      claude_code_version: process.env.STAND_IN_CLAUDE ?? "2.1.358",
    });
    // Kept before the turn, so a conversation that is stopped midway can be carried on.
    keep(session_id);
    read();
    await turn(server, {
      calls: (id, name, input) =>
        print({
          type: "assistant",
          message: { id, content: [{ type: "tool_use", id, name: `mcp__plumora__${name}`, input }] },
        }),
      called(id, _name, _input, result) {
        const { isError } = result;
        // It notes behind each picture where it has kept a copy.
        const note = { type: "text", text: `[Image: source: ${join(folder, "picture.png")}]` };
        const content = result.content.flatMap((part) => (part.type === "image" ? [part, note] : [part]));
        print({
          type: "user",
          message: {
            role: "user",
            content: [{ type: "tool_result", tool_use_id: id, content, is_error: isError === true }],
          },
        });
        read();
      },
      async says(text, pace) {
        const id = randomUUID();
        const partial = (event) => print({ type: "stream_event", event });
        // The text is told twice under one id: in pieces as it is written, then whole.
        partial({ type: "message_start", message: { id } });
        partial({ type: "content_block_start", index: 0, content_block: { type: "text" } });
        for (const word of words(text)) {
          partial({ type: "content_block_delta", index: 0, delta: { type: "text_delta", text: word } });
          if (pace) await wait(pace);
        }
        partial({ type: "content_block_stop", index: 0 });
        print({ type: "assistant", message: { id, content: [{ type: "text", text }] } });
      },
      failed: (why) => result({ is_error: true, result: why }),
      // When a schema was asked for, the planned text must itself be JSON, or parsing it throws.
      done: (text) =>
        result({ result: text, ...(args.includes("--json-schema") && { structured_output: JSON.parse(text) }) }),
    });
  }
}

async function codex() {
  const { STAND_IN_CODEX_REFUSES: unknown } = process.env;
  // Plays a Codex that doesn't know one setting: it fails when that very argument is among its
  // own.
  if (unknown && args.includes(unknown)) return die(1, `Error: unknown setting ${unknown}`);
  if (args.includes("features")) return process.stdout.write("shell_tool  stable  true\nhooks  stable  true\n");
  // Has to stand before the plain "login" below, which would match it too.
  if (args[0] === "login" && args[1] === "status") {
    return process.stderr.write(
      existsSync(join(folder, "signed-out")) ? "Not logged in\n" : "Logged in using ChatGPT\n",
    );
  }
  if (args[0] === "login") return login();
  const text = await textOf(process.stdin);
  const resumed = args[1] === "resume" ? args[2] : undefined;
  const thread_id = conversation(resumed);
  if (!thread_id) return die(1, `Error: thread/resume failed: no rollout found for thread id ${resumed}`);
  // Each picture is really read, so a path that doesn't exist makes the run fail instead of being
  // counted.
  const pictures = args
    .filter((arg) => arg.startsWith("--image="))
    .map((arg) => readFileSync(arg.slice(8)).length).length;
  // `project_root_markers=[]` gives an empty list, which no folder matches, so only the working
  // folder's orders count. Without the setting, .git is the mark.
  const marks = args.find((arg) => arg.startsWith("project_root_markers="))?.split("=")[1];
  const orders = ordersAround(["AGENTS.override.md", "AGENTS.md"], marks && JSON.parse(marks));
  hear({ text, pictures, resumed, orders });
  // Gives what follows the first "=", still in its quotes, so a value may hold further ones. That
  // is why the url is parsed as JSON below.
  const setting = (name) => {
    const found = args.find((arg) => arg.startsWith(`mcp_servers.plumora.${name}=`));
    return found?.slice(found.indexOf("=") + 1);
  };
  // Picks the run out of a table such as `{ "x-plumora-run" = "r1" }`, here r1. Without one, the
  // header is left out.
  const run = /= "(.*)" }/.exec(setting("http_headers") ?? "")?.[1];
  const headers = { Authorization: `Bearer ${process.env.PLUMORA_MCP_TOKEN}`, ...(run && { "x-plumora-run": run }) };
  print({ type: "thread.started", thread_id });
  keep(thread_id);
  await turn(
    { url: JSON.parse(setting("url") ?? "null"), headers },
    {
      calls: (id, tool, input) =>
        print({ type: "item.started", item: { id, type: "mcp_tool_call", tool, arguments: input } }),
      called(id, tool, input, result) {
        const status = result.isError ? "failed" : "completed";
        print({ type: "item.completed", item: { id, type: "mcp_tool_call", tool, arguments: input, result, status } });
      },
      async says(text, pace) {
        // Three words at 100 milliseconds each make one wait of 300, then the whole text.
        await wait(pace * words(text).length); // it only gives whole messages
        print({ type: "item.completed", item: { id: randomUUID(), type: "agent_message", text } });
      },
      failed: (message) => print({ type: "turn.failed", error: { message } }),
      done: () => print({ type: "turn.completed", usage: { input_tokens: 10, output_tokens: 5 } }),
    },
  );
}

const outputOf = ({ content }) => content.map((part) => part.text ?? `[Image: ${part.mimeType}]`).join("\n");

async function gemini() {
  // Being stopped ends it with 0 and never reaches `keep` below, so a new conversation can't be
  // resumed afterwards.
  process.on("SIGTERM", () => {
    writeFileSync(join(folder, "forgotten"), ""); // it takes the message that it is answering out of its conversation
    die(0);
  });
  const text = await textOf(process.stdin);
  const resumed = argument("--resume");
  const session_id = conversation(resumed);
  if (!session_id) return die(1, `Error resuming session: Invalid session identifier "${resumed}".`);
  // Pictures come as paths within the message. They are read from the working folder, and a
  // missing one throws.
  const pictures = (text.match(/pictures\/picture-\S+/g) ?? []).map((path) => readFileSync(path).length).length;
  const { mcpServers = {} } = JSON.parse(readFileSync(".gemini/settings.json", "utf8"));
  hear({ text, pictures, resumed, orders: ordersAround(["GEMINI.md"], undefined, 1) }); // older ones look a folder further
  const { plumora } = mcpServers;
  print({ type: "init", session_id });
  await turn(plumora && { url: plumora.url, headers: filled(plumora.headers) }, {
    calls: (id, name, parameters) =>
      print({ type: "tool_use", tool_id: id, tool_name: `mcp_plumora_${name}`, parameters }),
    called(id, name, _input, result) {
      const message = `MCP tool '${name}' reported an error with response: ${JSON.stringify(result.content)}`;
      if (result.isError) print({ type: "tool_result", tool_id: id, status: "error", error: { message } });
      else print({ type: "tool_result", tool_id: id, status: "success", output: outputOf(result) });
    },
    async says(text, pace) {
      for (const content of words(text)) {
        print({ type: "message", role: "assistant", content, delta: true });
        if (pace) await wait(pace);
      }
    },
    failed: (message) => print({ type: "result", status: "error", error: { message } }),
    done: () => print({ type: "result", status: "success", stats: {} }),
  });
  keep(session_id); // only now: it forgets a conversation that is stopped before its first answer
}

/** Signing in takes until the browser is done: here, for as long as the step waits. */
async function login() {
  // Takes a step from the same plan as a turn does. An exit code of 0 needs no special care, as
  // the program then simply ends.
  const step = nextStep();
  if (step.wait) await wait(step.wait);
  if (step.die) die(step.die, step.words);
}

await { claude, codex, gemini }[agent]();
