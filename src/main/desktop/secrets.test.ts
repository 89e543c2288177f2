import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { secretStore } from "./secrets.ts";

test("a secret can be read after a restart, but not changed, nor read on another computer", async () => {
  vi.stubEnv("PLUMORA_MOCK_KEYCHAIN", "1");
  const [here, elsewhere] = await Promise.all([1, 2].map(() => mkdtemp(join(tmpdir(), "secrets-"))));
  const secret = secretStore(here as string).encrypt("tökén");
  expect(secretStore(here as string).decrypt(secret)).toBe("tökén");
  expect(() => secretStore(elsewhere as string).decrypt(secret)).toThrow();
  secret[secret.length - 1] = (secret.at(-1) as number) ^ 1;
  expect(() => secretStore(here as string).decrypt(secret)).toThrow();
  await Promise.all([here, elsewhere].map((folder) => rm(folder as string, { recursive: true })));
  vi.unstubAllEnvs();
});
