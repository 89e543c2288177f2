/** Where AI agents reach the studio's tools, and who does. */
export type McpStatus = {
  running: boolean;
  url?: string;
  /** Why it couldn't start, as a sentence. */
  error?: string;
  /** Who has asked for something in the last half hour, by the names that users know. */
  clients: string[];
};

/** One finished call of a tool. */
export type McpActivity = {
  client: string;
  tool: string;
  ok: boolean;
  /** In milliseconds since the epoch. */
  at: number;
  /** What it worked on. */
  detail?: string;
};

/** The user's own AI apps that can be given the studio's tools with one click. */
export const AI_APPS = ["claudeCode", "codex", "gemini"] as const;
export type AiAppId = (typeof AI_APPS)[number];

/** Whether an app has the studio's address and token. Stale: it has old ones. */
export type AppEntryState = "none" | "current" | "stale";

/** The connection for AI apps, with what can be copied into their settings by hand. */
export type McpInfo = McpStatus & {
  enabled: boolean;
  url: string;
  apps: Record<AiAppId, AppEntryState>;
  /** The studio's own partner is at work: a new token would take its tools away. */
  inUse: boolean;
  claudeCode: string;
  codexConfig: string;
  geminiCommand: string;
  httpConfig: string;
  stdioConfig: string;
};
