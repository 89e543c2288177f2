/** The AI partner is one of these command-line agents, which the user installs and signs in to with a plan of their own. */
export const ENGINE_IDS = ["claude", "codex", "gemini"] as const;
export type EngineId = (typeof ENGINE_IDS)[number];
export const DEFAULT_ENGINE: EngineId = "claude";

export function isEngineId(value: unknown): value is EngineId {
  return ENGINE_IDS.some((id) => id === value);
}

export type Engine = {
  id: EngineId;
  /** What the AI is called in the studio's texts. */
  name: string;
  /** The program that the user installs. */
  app: string;
  account: string;
  plan: string;
  site: string;
  /** The line to paste into a terminal; `mac` serves every system but Windows, whose terminal refuses to run plain `npm`. */
  install: { mac: string; windows: string };
  /** What the install line itself needs. */
  needs?: string;
  /** The user chooses its model and how hard it thinks. */
  hasModels: boolean;
  /** It reads what the user says while it works, and not only once its turn is over. */
  hearsAtOnce: boolean;
  /** What to choose there, when it signs in in a terminal and not in the browser. */
  inTerminal?: string;
};

export const ENGINES: Record<EngineId, Engine> = {
  claude: {
    id: "claude",
    name: "Claude",
    app: "Claude Code",
    account: "your Claude account",
    plan: "your Claude plan",
    site: "https://claude.com/product/claude-code",
    install: {
      mac: "curl -fsSL https://claude.ai/install.sh | bash",
      windows: "irm https://claude.ai/install.ps1 | iex",
    },
    hasModels: true,
    hearsAtOnce: true,
  },
  codex: {
    id: "codex",
    name: "ChatGPT",
    app: "Codex",
    account: "your ChatGPT account",
    plan: "your ChatGPT plan",
    site: "https://developers.openai.com/codex/cli",
    install: { mac: "npm install -g @openai/codex", windows: "npm.cmd install -g @openai/codex" },
    needs: "Node.js",
    hasModels: false,
    hearsAtOnce: false,
  },
  gemini: {
    id: "gemini",
    name: "Gemini",
    app: "Gemini CLI",
    account: "a Gemini API key or your company's Code Assist licence",
    plan: "a Gemini API key or your company's Code Assist licence",
    site: "https://geminicli.com",
    install: { mac: "npm install -g @google/gemini-cli", windows: "npm.cmd install -g @google/gemini-cli" },
    needs: "Node.js",
    hasModels: false,
    hearsAtOnce: false,
    inTerminal: "Use Gemini API Key, or Sign in with Google for a company licence",
  },
};

/** Whether an engine can work for the user. */
export type EngineStatus = {
  engine: EngineId;
  installed: boolean;
  /** Null when its program doesn't say. */
  signedIn: boolean | null;
  /** An e-mail address, or what the user signed in with. */
  who?: string;
  /** The studio's connection for AIs is on. */
  connected: boolean;
};

export type SignInResult = {
  ok: boolean;
  /** A sentence for the user. None when they cancelled. */
  error?: string;
  /** The rest happens in a terminal window. */
  terminal?: true;
  /** Of the engine that was signing in, which may no longer be the chosen one. */
  status: EngineStatus;
};

export const CHAT_MODELS = [
  { id: "claude-opus-5-5", label: "Opus 5.5", note: "The best at designing and building games" },
  { id: "claude-fable-5-1", label: "Fable 5.1", note: "Claude's newest model" },
  { id: "claude-sonnet-5-5", label: "Sonnet 5.5", note: "Quicker, and uses less of your Claude plan" },
  { id: "claude-haiku-5-5", label: "Haiku 5.5", note: "The quickest, for small changes and questions" },
] as const;
export type ChatModel = (typeof CHAT_MODELS)[number]["id"];
export const DEFAULT_CHAT_MODEL: ChatModel = "claude-opus-5-5";

/** Models that the picker once offered, and what took their place. */
const CHAT_MODELS_BEFORE = new Map<unknown, ChatModel>([["claude-haiku-4-5-20251001", "claude-haiku-5-5"]]);

export function currentChatModel(stored: unknown): unknown {
  return CHAT_MODELS_BEFORE.get(stored) ?? stored;
}

export function isChatModel(value: unknown): value is ChatModel {
  return CHAT_MODELS.some(({ id }) => id === value);
}

export const CHAT_EFFORTS = [
  { id: "low", label: "Low effort", note: "Answers fastest, thinks least" },
  { id: "medium", label: "Medium effort", note: "" },
  { id: "high", label: "High effort", note: "The default: thorough, and still quick to answer" },
  { id: "xhigh", label: "Extra-high effort", note: "" },
  { id: "max", label: "Max effort", note: "Thinks longest: slow, for the hardest problems" },
] as const;
export type ChatEffort = (typeof CHAT_EFFORTS)[number]["id"];
export const DEFAULT_CHAT_EFFORT: ChatEffort = "high";

export function isChatEffort(value: unknown): value is ChatEffort {
  return CHAT_EFFORTS.some(({ id }) => id === value);
}
