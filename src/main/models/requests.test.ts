/*
 * Runs the calls that make pictures, clips, sounds and tracks against a generation server that is
 * started before each test and disposed of after it. A test queues replies with `next` or sets a
 * lasting one with `always`, makes its call, and then looks at the result and at the requests the
 * server has counted. The counts matter as much as the results, because a POST that goes out twice
 * is paid twice. The helpers read the shared `server` when they are called, so they work only
 * inside a running test.
 */
import { globalAgent } from "node:http";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  breaksOff,
  type GenerationServer,
  hangsUp,
  json,
  noRoom,
  problem,
  type Reply,
  type Route,
  silent,
  startGenerationServer,
} from "../../../test/generation-server.ts";
import { askedBpm, makeMusic, makeSound, musicPrompt } from "./audio.ts";
import { type ClipOrder, fetchClip, generateGuidedClip, generateVideo, type OrderNote } from "./clips.ts";
import { generateImage } from "./pictures.ts";

let server: GenerationServer;
beforeEach(async () => {
  server = await startGenerationServer();
});
afterEach(async () => {
  // The spies sit on globals, `fetch` and `performance.now`. Left in place, a shifted clock would
  // reach into the next test.
  vi.restoreAllMocks();
  await server[Symbol.asyncDispose]();
});

const OFFLINE = "Couldn't reach Plumora. Check the internet connection and try again.";

/**
 * One type for all the helpers, so that the table of kinds can call each of them in the same way.
 */
type Options = {
  abortSignal?: AbortSignal;
  timeoutMs?: number;
  answerLimitMs?: number;
  baseUrl?: string;
  roomMs?: number;
  payer?: string;
  ordered?: OrderNote;
};

/**
 * The options come last, so a test can replace any field, the account's address included. The 5 ms
 * stand in for the 15 seconds that `whenRoom` waits by default between two tries.
 */
const picture = (options: Options = {}) =>
  generateImage({ ...server.account, model: "openai/draws", prompt: "A bat", roomWaitMs: 5, ...options });
const clip = (options: Options = {}) =>
  generateVideo({
    ...{ ...server.account, model: "films", prompt: "It flies", firstFrame: "data:a", seconds: 4, pollMs: 5 },
    ...options,
  });
const guidedClip = (options: Options = {}) =>
  generateGuidedClip({
    ...{ ...server.account, guide: { moves: ["walk"] }, characters: ["data:a"], pollMs: 5 },
    ...options,
  });
const sound = (options: Options = {}) =>
  makeSound({ ...server.account, prompt: "A splash", seconds: 2, roomWaitMs: 5, ...options });
const track = (options: Options = {}) => makeMusic({ ...server.account, prompt: "A waltz", roomWaitMs: 5, ...options });

/**
 * The route is the one that orders the work, and so the one whose count shows how often it was
 * paid. The number is the charge expected in `costUsd`.
 */
const KINDS: [string, Route, (options?: Options) => Promise<{ data: Buffer; costUsd: number }>, number][] = [
  ["a picture", "POST /images", picture, 0.04],
  ["a clip", "POST /videos", clip, 0.09],
  ["a guided clip", "POST /motions", guidedClip, 0.09],
  ["a sound", "POST /sounds", sound, 0.01],
  ["a track", "POST /music", track, 0.05],
];

describe.each(KINDS)("%s", (_, route, make, price) => {
  test("is asked for once, and again only when the server had no room for it", async () => {
    expect(await make()).toMatchObject({ data: expect.any(Buffer), costUsd: price });
    expect(server.count(route)).toBe(1);
    // The count goes from 1 to 4: two requests that are turned away for lack of room, and a third
    // that is taken.
    server.next(route, noRoom, noRoom);
    expect((await make()).data.length).toBeGreaterThan(0);
    expect(server.count(route)).toBe(4);
  });

  // A 429 is repeated by `whenRoom` only with the code `too_many_jobs`, so the plain one here must
  // end the call. Node's `http` client follows no redirect either: a client that did would send
  // the POST of a 307 again, body and all.
  test.each<[string, Reply, string | RegExp]>([
    ["its answer is lost", hangsUp, OFFLINE],
    ["its answer breaks off", breaksOff, OFFLINE],
    ["the server fails", problem(500), /service is having trouble/],
    ["the server is busy", problem(429), /too many requests right now/],
    ["the content filter refuses it", problem(400, { code: "moderation" }), /turned this \w+ down/],
    ["the account is out of credits", problem(402, { code: "insufficient_credits", message: "Buy 3." }), "Buy 3."],
    ["the answer holds nothing", json(200, {}), /sent back no|having trouble/],
    ["the server sends it elsewhere", (response) => void response.writeHead(307, { Location: "/" }).end(), /wrong/],
  ])("is paid once when %s", async (_when, reply, message) => {
    server.next(route, reply);
    await expect(make()).rejects.toThrow(message);
    expect(server.count(route)).toBe(1);
  });

  test.each([
    ["while it is made", silent],
    ["while it waits for room", noRoom],
  ])("stops when told to %s", async (_when, reply) => {
    server.always(route, reply);
    const user = new AbortController();
    const made = make({ abortSignal: user.signal });
    // Aborting earlier could stop the call before anything is sent, as `orStopped` looks at the
    // signal first. Waiting for the request makes sure that work under way is stopped.
    await vi.waitFor(() => expect(server.count(route)).toBeGreaterThan(0));
    user.abort();
    // The pattern allows nothing around the word, since the chat goes by it. The abort error
    // itself is kept only as the cause in `orStopped`.
    await expect(made).rejects.toThrow(/^stopped$/);
  });

  test("is asked of nobody when the account's address is missing", async () => {
    // The server's list shows only what reached this server; the spy also sees a `fetch` to any
    // other address.
    const lost = vi.spyOn(globalThis, "fetch");
    await expect(make({ baseUrl: "" })).rejects.toThrow("Sign in to your Plumora account in Settings first");
    expect([server.received.length, lost.mock.calls.length]).toEqual([0, 0]);
  });
});

test.each([picture, sound, track])("a server that says nothing is given up at last", async (make) => {
  server.always("POST /images", silent);
  server.always("POST /sounds", silent);
  server.always("POST /music", silent);
  // With a limit of 50 ms `post` also looks every 50 ms, so it gives up at the first or second
  // look. It destroys the request with a status of 504, which is worded as trouble with the
  // service.
  await expect(make({ answerLimitMs: 50 })).rejects.toThrow(/service is having trouble/);
  expect(server.received.length).toBeLessThan(2); // none, where a busy computer takes longer to send it
});

test("whoever waits too long for room is told so", async () => {
  server.always("POST /motions", noRoom);
  // When the time is up, `whenRoom` hands back the last 429 instead of throwing. Its code
  // `too_many_jobs` then picks this sentence, with "animation" as the word for a video.
  await expect(guidedClip({ roomMs: 20 })).rejects.toThrow("this animation waited too long for its turn.");
});

/** What a proxy says, which knows nothing of the account. */
const page =
  (status: number): Reply =>
  (response) =>
    void response.writeHead(status, { "Content-Type": "text/html" }).end("<html>Nothing here</html>");

// Once the order is placed, asking after the clip and downloading it may be repeated freely, but
// the order may not. These tests therefore hold the count of `POST /videos` at one, or at none
// where an earlier order is fetched.
describe("a clip that is being made", () => {
  const running = json(200, { status: "in_progress" });
  // The failure is in the body only: the HTTP status is still 200.
  const failed = (error?: unknown) => json(200, { status: "failed", error });
  const STATUS = "GET /videos/:id";
  const CONTENT = "GET /videos/:id/content";

  test.each<[string, Route, Reply[]]>([
    ["the server stumbles", STATUS, [problem(500), problem(429), hangsUp, breaksOff, running]],
    ["the download breaks off", CONTENT, [breaksOff]],
    ["the server can't hand it out at once", CONTENT, [problem(503), problem(429)]],
    ["the connection is gone for a while", CONTENT, [hangsUp, hangsUp, hangsUp, hangsUp, hangsUp]],
    ["a proxy on the way knows no such page", STATUS, [page(404), page(404)]],
    ["a proxy answers in place of the download", CONTENT, [page(404), page(200)]],
    ["the download is an error that says OK", CONTENT, [json(200, { error: { message: "storage" } })]],
  ])("arrives although %s", async (_when, route, replies) => {
    server.next(route, ...replies);
    expect((await clip()).data.length).toBeGreaterThan(500);
    // Each queued reply uses up one request, and one more succeeds. Five replies to the status
    // question thus make six requests, beside the single order.
    expect([server.count("POST /videos"), server.count(route)]).toEqual([1, replies.length + 1]);
  });

  test("arrives although the computer slept for an hour", async () => {
    let slept = 0;
    // The real clock is taken before the spy replaces it; calling `performance.now` inside the
    // replacement would call the replacement again. It is bound because the method needs its own
    // object.
    const awake = performance.now.bind(performance);
    vi.spyOn(performance, "now").mockImplementation(() => awake() + slept);
    const sleep: Reply = (response, request) => {
      slept += 3_600_000;
      return running(response, request);
    };
    // Two hours go by on this clock in all, each within a single question, so a plain difference
    // of times would count both of them as waiting.
    server.next(STATUS, sleep, running, sleep, running);
    expect((await clip()).data.length).toBeGreaterThan(500);
    expect(server.count("POST /videos")).toBe(1);
  });

  // A 404 from the account ends the wait for the clip, while the HTML page with a 404 in the table
  // above doesn't. `bodyOf` makes an empty body of such a page, so it carries no error of the
  // account's.
  test.each<[string, Route, Reply, string]>([
    ["it failed", STATUS, failed(), "Something went wrong with the video model."],
    [
      "the picture was refused",
      STATUS,
      failed({ message: "Risk control: 12" }),
      "the video model refused this picture (its content filter); try another video model",
    ],
    ["the sign-in ended", STATUS, problem(401), "Your Plumora account didn't accept this computer's sign-in."],
    ["a proxy keeps it back", STATUS, page(403), "Couldn't reach Plumora."],
    ["it is gone", CONTENT, problem(404), "The video model couldn't take this request."],
    ["it can't be had", CONTENT, problem(503), "The video model's service is having trouble right now."],
    ["it takes too long", STATUS, running, "the video took too long"],
  ])("ends in a plain sentence when %s", async (_when, route, reply, message) => {
    server.always(route, reply);
    // The reply never changes, so the short time limit is what ends those cases in which the clip
    // is asked for again and again.
    await expect(clip({ timeoutMs: 60 })).rejects.toThrow(message);
    expect(server.count("POST /videos")).toBe(1);
  });

  /** What was heard of an order that somebody asks for again, or that a game has been opened with. */
  async function fetched(order: Partial<ClipOrder>, isWantedAnew: boolean, payer?: string): Promise<unknown[]> {
    // Keeps the notes in the order they came: an order that is held back, or null for one that is
    // given up.
    const heard: unknown[] = [];
    const ordered = async (note: unknown) => void heard.push(note);
    // `payer` comes after the account's fields, so a test that names none sets it to undefined,
    // whatever the account holds.
    const request = { ...server.account, payer, pollMs: 5, timeoutMs: 20, ordered, isWantedAnew };
    await expect(fetchClip(request, { id: "clip-0", ...order }, "films")).rejects.toThrow();
    // Fetching an earlier order must never place a new one, however the fetch ends.
    expect(server.count("POST /videos")).toBe(0);
    return heard;
  }
  const held = (as: "pending" | "completed", hours: number) => ({
    held: { as, since: new Date(Date.now() - hours * 3_600_000).toISOString() },
  });
  // These words appear in the test titles and are also compared to choose the expected results.
  const [NEVER, AT_ONCE, ASKED_FOR] = ["never", "at once", "when it is asked for"];

  // An order is given up only on the account's own word. A 502 counts as a proxy's even when its
  // body says "failed", and a 404 whose error is a mere text, which `bodyOf` marks with `isText`,
  // doesn't mean that the clip is gone.
  test.each<[string, Route, Reply, string]>([
    ["the account has thrown it away", CONTENT, problem(410), AT_ONCE],
    ["nothing came of it", STATUS, failed(), AT_ONCE],
    ["it is still being made", STATUS, running, ASKED_FOR],
    ["it is there and not handed out", CONTENT, problem(500, { message: "storage" }), ASKED_FOR],
    ["the account is busy", CONTENT, problem(503), NEVER],
    ["the account is busy with everything", STATUS, problem(503), NEVER],
    ["nobody is signed in", STATUS, problem(401), NEVER],
    ["a proxy keeps it back", STATUS, page(403), NEVER],
    ["a proxy has failed to ask for it", STATUS, json(502, { status: "failed" }), NEVER],
    ["a proxy keeps the download back", CONTENT, page(403), NEVER],
    ["a proxy knows nothing of it", STATUS, json(404, { error: "Not Found" }), NEVER],
    ["a proxy knows nothing of the download", CONTENT, json(404, { error: "Not Found" }), NEVER],
  ])("is given up, where for days %s: %s", async (_what, route, reply, when) => {
    server.always(route, reply);
    // The held state has to fit what the server will say, as a different state starts the count of
    // hours afresh.
    const as = route === CONTENT ? "completed" : "pending";
    const isGivenUp = async (hours: number, isWantedAnew: boolean) =>
      (await fetched(held(as, hours), isWantedAnew)).includes(null);
    // The three tries lie on both sides of a day. An order that is given up when asked for gives
    // false after 25 hours if nobody wants it anew, false after 23 hours, and true only after 25
    // hours when it is wanted.
    expect([await isGivenUp(25, false), await isGivenUp(23, true), await isGivenUp(25, true)]).toEqual(
      when === AT_ONCE ? [true, true, true] : [false, false, when === ASKED_FOR],
    );
  });

  test("is noted as held back since the account has said so, and not when it says something else", async () => {
    server.always(STATUS, running);
    const now = { id: "clip-0", held: { as: "pending", since: expect.any(String) } };
    expect(await fetched({}, true)).toEqual([now]);
    expect(await fetched(held("pending", 1), true)).toEqual([]);
    // The order was held as completed for 48 hours, but the server now calls it pending. That is
    // noted anew, and the old hours don't get it given up.
    expect(await fetched(held("completed", 48), true)).toEqual([now]);
  });

  test("is left alone while another account is signed in than the one that pays for it", async () => {
    const orders: ClipOrder[] = [];
    const ordered = async (order: ClipOrder | null) => void orders.push(order as ClipOrder);
    await clip({ payer: "mira", ordered });
    const [order = { id: "" }] = orders;
    // The order must tell one payer from another, as the lines below show, yet without holding the
    // payer's name in plain text.
    expect(JSON.stringify(order)).not.toContain("mira");
    // Clears the first clip's requests from the record, because `fetched` expects no `POST
    // /videos` on it.
    server.received.length = 0;
    server.always(STATUS, problem(404));
    expect([await fetched(order, true, "kai"), server.received]).toEqual([[], []]);
    // The same order and the same 404 now count, since the one who pays is signed in: the order is
    // given up even though nobody wants it anew.
    expect(await fetched(order, false, "mira")).toEqual([null]);
  });

  test("gives its guide along, and an old version is told to update", async () => {
    expect(await guidedClip()).toMatchObject({ plan: { segments: [{ move: "walk", start: 0 }] } });
    // This answer has an id but no guide. The order is still noted before the call fails, so that
    // the paid clip can be fetched later.
    server.next("POST /motions", json(200, { id: "clip-2" }));
    const orders: unknown[] = [];
    await expect(guidedClip({ ordered: async (order) => void orders.push(order) })).rejects.toThrow(
      "This version of Plumora Engine is too old to make art.",
    );
    expect(orders).toMatchObject([{ id: "clip-2" }]); // a newer one has it then
    expect(server.count(STATUS)).toBe(1); // of the first clip
  });

  test("may lie on another server, which is told nothing about the account", async () => {
    // `await using` disposes of the second server when the test ends, also when an expectation
    // fails; `afterEach` knows only the first.
    await using other = await startGenerationServer();
    other.always("GET /file.mp4", (response) => void response.end("the clip"));
    const there = new URL("/file.mp4", other.account.baseUrl).href;
    server.next(CONTENT, (response) => void response.writeHead(302, { Location: there }).end());
    expect(`${(await clip()).data}`).toBe("the clip");
    expect(other.received).toHaveLength(1);
    // The whole record is searched as text, so the token or the account's host would be found in a
    // header as well as in the URL.
    const told = JSON.stringify(other.received);
    expect(told).not.toContain(server.account.apiKey);
    expect(told).not.toContain(new URL(server.account.baseUrl).host);
  });
});

test("requests say what is wanted", async () => {
  const references = ["a", "b", "c", "d", "e"].map((name) => `data:${name}`);
  const link = (url: string) => ({ type: "image_url", image_url: { url } });
  await generateImage({ ...server.account, model: "google/draws", prompt: "A bat", aspectRatio: "16:9", references });
  await picture();
  await generateVideo({
    ...{ ...server.account, model: "films", prompt: "It flies", seconds: 4, pollMs: 5 },
    ...{ firstFrame: "data:a", lastFrame: "data:b" },
  });
  // The bat takes two UTF-16 units, which makes 451 with the 449 letters once the leading space is
  // trimmed. The expected prompt has the letters alone: the character is dropped whole, and no
  // half of it is sent.
  await makeSound({ ...server.account, prompt: ` ${"x".repeat(449)}🦇`, seconds: 2 });
  // Requests without a body, such as the questions about the clip, are left out. What remains is
  // one entry for each order, in the order they were made.
  const sent = server.received.filter(({ body }) => body).map(({ body }) => body);
  expect(sent).toEqual([
    {
      ...{ model: "google/draws", prompt: "A bat", n: 1, aspect_ratio: "16:9" },
      input_references: references.slice(0, 4).map(link),
    },
    { model: "openai/draws", prompt: "A bat", n: 1, aspect_ratio: "1:1", quality: "low" },
    {
      ...{ model: "films", prompt: "It flies", aspect_ratio: "16:9", duration: 4, resolution: "720p" },
      generate_audio: false,
      frame_images: [
        { ...link("data:a"), frame_type: "first_frame" },
        { ...link("data:b"), frame_type: "last_frame" },
      ],
    },
    { prompt: "x".repeat(449), seconds: 2, loop: false },
  ]);
  expect(server.received.at(-1)?.headers).toMatchObject({ "x-plumora-version": "1.2.3" });
  expect(server.received[0]?.headers).toMatchObject({ "x-title": "Plumora Engine" });
});

test("the sound services' own words are shown, but for what the studio words itself", async () => {
  server.next("POST /sounds", problem(400, { code: "too_short", message: "Half a second at least." }));
  await expect(sound()).rejects.toMatchObject({ message: "Half a second at least.", status: 400 });
  // The status inside the error goes before the HTTP status. Without it, `failureOf` would make a
  // 502 of an answer that says 200.
  server.next("POST /sounds", problem(200, { code: "insufficient_credits", status: 402 }));
  await expect(sound()).rejects.toMatchObject({ message: "Out of credits.", status: 402 });
});

test("music is asked to loop, or to end", () => {
  const loop =
    "Background music for a video game, made to loop: a steady tempo the whole way, no fade-in, no fade-out and no ending.";
  // The loose full stops at the end have to shrink to one before the next sentence is joined on.
  const harp = { name: "Inn", kind: "music", prompt: "A calm harp at 80 BPM. . ." } as const;
  const voices = "Instrumental only, no vocals, except for voices that the description asks for.";
  expect(musicPrompt(harp)).toBe(
    `A calm harp at 80 BPM. ${loop} ${voices} About 90 seconds long, unless the description asks for another length.`,
  );
  const fanfare = musicPrompt({ name: "Victory", kind: "music", loop: false });
  expect(fanfare).toMatch(/^Victory: music for a video game\. .* clear ending\. Instrumental only, no vocals, .*\.$/);
  // "1300bpm" must give no tempo at all, and not one read from a part of its digits. 39 is a whole
  // number but too slow to be taken.
  const tempos = [harp.prompt, "1300bpm", "120 bpm", "39 bpm", undefined].map(askedBpm);
  expect(tempos).toEqual([80, undefined, 120, undefined, undefined]);
});

const { options: ofNode } = globalAgent as unknown as { options: { proxyEnv?: object } };

// Skipped where Node's global agent has no `proxyEnv` option, as there is then nothing to follow.
test.skipIf(!("proxyEnv" in ofNode))("what is paid takes the proxy that Node was told to follow", async () => {
  const { proxyEnv } = ofNode;
  ofNode.proxyEnv = process.env;
  // The test server plays the proxy. The lower-case variable is removed below, so that a proxy set
  // on the computer can't take its place.
  vi.stubEnv("HTTP_PROXY", new URL(server.account.baseUrl).origin);
  vi.stubEnv("http_proxy", undefined);
  // Names under ".invalid" never resolve, so the request can arrive only by way of the proxy. The
  // variables and the agent's option are put back even on failure, since `restoreAllMocks` undoes
  // neither.
  await picture({ baseUrl: "http://plumora.invalid/api/v1" }).finally(() => {
    vi.unstubAllEnvs();
    ofNode.proxyEnv = proxyEnv;
  });
  // A proxy is sent the full URL in place of a mere path, which shows that the request really went
  // through it.
  expect(server.received.map(({ url }) => url)).toEqual(["http://plumora.invalid/api/v1/images"]);
});
