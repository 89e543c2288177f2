import { join } from "node:path";

/** For a studio that isn't the user's own: it writes into the settings of the AI apps that it finds at home. */
export function homeIn(folder: string) {
  return {
    HOME: folder,
    USERPROFILE: folder,
    CLAUDE_CONFIG_DIR: join(folder, ".claude"),
    CODEX_HOME: join(folder, ".codex"),
  };
}
