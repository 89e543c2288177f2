import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { vi } from "vitest";
import { secretStore } from "../../src/main/desktop/secrets.ts";
import { Settings } from "../../src/main/settings/settings.ts";
import type { Folders } from "../studio.ts";
import type { AccountServer } from "./server.ts";

/** As if the user had signed in earlier. Unstub the environment after the test. */
export async function signIn({ userData }: Folders, server: AccountServer): Promise<void> {
  vi.stubEnv("PLUMORA_MOCK_KEYCHAIN", "1");
  await mkdir(userData, { recursive: true });
  const defaults = { projectsDir: "", updateChannel: "stable" } as const;
  const settings = await Settings.load(join(userData, "settings.json"), defaults, secretStore(userData), () => "");
  const { token, email } = server.visitors.signIn(server.visitors.people.credits as never);
  await settings.setAccount({ server: server.url, token, email });
}
