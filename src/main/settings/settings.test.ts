/*
 * Checks how `Settings` reads, validates and writes its one JSON file, with a fresh temporary
 * folder for each test. `load` writes the content it is given or leaves the file as it is, so a
 * second `load` without content acts like a restart of the studio. `keychain` plays the system's
 * secret store, and its key decides whether a stored token can be read back. Together they cover
 * odd values, another computer, a system without a keychain and a keychain that doesn't answer.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEFAULT_MODELS, QUORVEL_HIGH, QUORVEL_MEDIUM } from "../../shared/paid-models.ts";
import { type Cipher, type SecretStore, Settings } from "./settings.ts";

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "settings-"));
  file = join(folder, "settings.json");
});
afterEach(() => rm(folder, { recursive: true }));

/** Reads back only what the same key wrote, as a keychain of another computer would. */
function keychain(key: string | null): SecretStore {
  const cipher: Cipher = {
    encrypt: (text) => Buffer.from(`${key}:${text}`),
    decrypt: (bytes) => {
      // Only the piece between the first two colons is read back, so neither keys nor tokens in
      // these tests may contain a colon.
      const [by, text] = bytes.toString().split(":");
      if (by !== key || text === undefined) throw new Error("another key");
      return text;
    },
  };
  return { open: async () => (key === null ? null : cipher) };
}

async function load(stored?: unknown, secrets = keychain("a")): Promise<Settings> {
  // A string is written as it stands, which lets a test store broken JSON; other values are turned
  // into JSON first.
  if (stored !== undefined) await writeFile(file, typeof stored === "string" ? stored : JSON.stringify(stored));
  return Settings.load(file, { projectsDir: "/games", updateChannel: "beta" }, secrets, () => "https://account");
}

test("every setting reads with its default, and what isn't valid reads as the default", async () => {
  const defaults = await (await load()).toApi();
  expect(defaults).toEqual({
    account: null,
    canMakeArt: false,
    crashReports: true,
    shareChats: true,
    updateChannel: "beta",
    designSync: "ask",
    chat: { model: "claude-opus-5-5", effort: "high", art: "ask" },
    lab: { animation: "strip" },
    models: { ...DEFAULT_MODELS, assistant: "" },
    projectsDir: "/games",
    engine: "claude",
  });
  // `constructor` and `toString` are names that every plain object inherits, so a check that
  // merely looked them up in a table would accept them.
  const odd = {
    chat: { model: "constructor", effort: 3 },
    engine: "toString",
    designSync: "no",
    models: [],
    mcp: null,
  };
  // The later keys win over those in `odd`. The image model isn't among the offered ones, so
  // `chosen` drops it, and the channel falls back to the "beta" that `load` passes.
  const settings = await load({ ...odd, updateChannel: 7, lab: "frames", models: { image: "gone/model" } });
  expect(await settings.toApi()).toEqual(defaults);
  // Too high, zero, not whole and not a number; 65,535 below is the highest port that still
  // counts.
  for (const port of [99_999, 0, 80.5, "80"]) expect((await load({ mcp: { port } })).mcpPort).toBe(47831);
  expect((await load({ mcp: { port: 65_535 } })).mcpPort).toBe(65_535);
});

test("a replaced chat model reads as its successor and is stored as it at the next choice", async () => {
  const settings = await load({ chat: { model: "claude-haiku-4-5-20251001" } });
  expect(settings.chatModel).toBe("claude-haiku-5-5");
  // No model is given, so `setChat` stores what `chatModel` reads, which is the successor. "never"
  // is no art mode, so the current "ask" stays.
  await settings.setChat({ effort: "max", art: "never" });
  expect(JSON.parse(await readFile(file, "utf8")).chat).toEqual({
    model: "claude-haiku-5-5",
    effort: "max",
    art: "ask",
  });
});

test("a model that is the default is no choice, but one for a role that follows another is", async () => {
  const settings = await load({ models: { coder: "x/y", image: QUORVEL_MEDIUM } });
  // The coder's default deletes its entry. The assistant follows another role, so even its default
  // id is stored as a choice. Chat is trimmed, and image isn't given and stays.
  await settings.setModels({ coder: DEFAULT_MODELS.coder, assistant: DEFAULT_MODELS.assistant, chat: " a/b " });
  expect(settings.chosen()).toEqual({ assistant: DEFAULT_MODELS.assistant, chat: "a/b", image: QUORVEL_MEDIUM });
  // Both entries go: the empty assistant follows chat again and becomes "a/b", and the image given
  // is the default one.
  await settings.setModels({ assistant: "", image: QUORVEL_HIGH });
  expect(settings.models).toEqual({ ...DEFAULT_MODELS, chat: "a/b", assistant: "a/b" });
});

test("the account's token is kept encrypted, and is no account on another computer", async () => {
  const account = { server: "https://s", email: "a@b", token: "secret" };
  await (await load()).setAccount(account);
  expect(await readFile(file, "utf8")).not.toContain("secret");
  // The mask leaves only the permission bits: the owner may read and write, others nothing.
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect(await (await load()).account()).toEqual(account);
  // The other key makes `decrypt` throw, which counts as no account.
  expect(await (await load(undefined, keychain("b"))).account()).toBeNull();

  const unsafe = await load(undefined, keychain(null));
  expect(await unsafe.account()).toBeNull();
  await expect(unsafe.setAccount(account)).rejects.toThrow("This system can't store the sign-in securely.");
});

test("the connection's token stays until it can't be read", async () => {
  const settings = await load();
  const token = await settings.mcpToken();
  // 24 random bytes make 32 base64url characters, four for every three bytes, without padding.
  expect(token).toMatch(/^[\w-]{32}$/);
  expect(await (await load()).mcpToken()).toBe(token);
  expect(await (await load(undefined, keychain("b"))).mcpToken()).not.toBe(token);
});

test("a keychain that doesn't answer signs nobody out and costs no token", async () => {
  const first = await load();
  await first.setAccount({ server: "https://s", email: "a@b", token: "secret" });
  const token = await first.mcpToken();

  const { open } = keychain("a");
  // `Settings` gets a function that looks up `answers` at each call, so one instance meets a
  // keychain that refuses, then hangs, then works.
  let answers: SecretStore["open"] = () => Promise.reject(new Error("no answer"));
  const settings = await load(undefined, { open: () => answers() });
  await expect(settings.account()).rejects.toThrow("no answer");
  await expect(settings.mcpToken()).rejects.toThrow("no answer");
  expect(await settings.toApi()).toMatchObject({ account: { email: "a@b" }, canMakeArt: true });
  answers = () => new Promise(() => {}); // it waits for the user's password
  // `account()` never settles here, so the one-second limit in `toApi` decides and the stored
  // email is shown.
  expect(await settings.toApi()).toMatchObject({ account: { email: "a@b" } });

  answers = open;
  expect(await settings.account()).toMatchObject({ token: "secret" });
  // The same token as before: the failed calls made no new one.
  expect(await settings.mcpToken()).toBe(token);
});

test("a damaged file gives the defaults and is kept before the first save; unknown keys stay", async () => {
  const settings = await load('{"engine":"codex"');
  expect([settings.existed, settings.engine]).toEqual([false, "claude"]);
  // Loading alone makes no copy; the damaged text is set aside only when the first save would
  // replace it.
  expect(await readdir(folder)).toEqual(["settings.json"]);
  await settings.setEngine("gemini");
  expect(await readFile(join(folder, "settings.damaged.json"), "utf8")).toBe('{"engine":"codex"');

  const newer = await load({ later: { a: 1 }, apiKey: "old" });
  // Both values are in the record before either write is done, so neither save can drop the
  // other's. `apiKey` was removed on loading, while the unknown `later` is written back.
  await Promise.all([newer.setShareChats(false), newer.setLastVersion("2")]);
  expect(await readFile(file, "utf8")).toBe(
    JSON.stringify({ later: { a: 1 }, shareChats: false, lastVersion: "2" }, null, 2),
  );
});
