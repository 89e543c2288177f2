import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { secretStore } from "../../src/main/desktop/secrets.ts";
import { Settings } from "../../src/main/settings/settings.ts";
import type { Folders } from "../studio.ts";
import type { AccountServer } from "./server.ts";

/** As if the user had signed in earlier, with an account of this kind. */
export async function signIn({ userData }: Folders, server: AccountServer, kind = "credits"): Promise<void> {
  process.env.PLUMORA_MOCK_KEYCHAIN = "1"; // or the secret would go into this computer's own
  await mkdir(userData, { recursive: true });
  const defaults = { projectsDir: "", updateChannel: "stable" } as const;
  const settings = await Settings.load(join(userData, "settings.json"), defaults, secretStore(userData), () => "");
  const { token, email } = server.visitors.signIn(server.visitors.people[kind] as never);
  await settings.setAccount({ server: server.url, token, email });
}
