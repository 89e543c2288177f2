import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { secretStore } from "./secrets.ts";

test("a secret can be read after a restart, but not changed, nor read on another computer", async () => {
  vi.stubEnv("PLUMORA_MOCK_KEYCHAIN", "1");
  const [here = "", elsewhere = ""] = await Promise.all([1, 2].map(() => mkdtemp(join(tmpdir(), "secrets-"))));
  const open = async (folder: string) => {
    const cipher = await secretStore(folder).open();
    if (!cipher) throw new Error("no keychain");
    return cipher;
  };
  const secret = (await open(here)).encrypt("tökén");
  const [again, other] = [await open(here), await open(elsewhere)];
  expect(again.decrypt(secret)).toBe("tökén");
  expect(() => other.decrypt(secret)).toThrow();
  secret[secret.length - 1] = (secret.at(-1) as number) ^ 1;
  expect(() => again.decrypt(secret)).toThrow();
  await Promise.all([here, elsewhere].map((folder) => rm(folder, { recursive: true })));
  vi.unstubAllEnvs();
});
