import { randomBytes } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import {
  type ChatEffort,
  type ChatModel,
  currentChatModel,
  DEFAULT_CHAT_EFFORT,
  DEFAULT_CHAT_MODEL,
  DEFAULT_ENGINE,
  type EngineId,
  isChatEffort,
  isChatModel,
  isEngineId,
} from "../../shared/engines.ts";
import {
  DEFAULT_MODELS,
  IMAGE_MODELS,
  MODEL_ROLES,
  type ModelChoices,
  type ModelRole,
  resolveModels,
  VIDEO_MODELS,
} from "../../shared/paid-models.ts";
import { type Fields, isRecord, recordOf } from "../../shared/record.ts";
import {
  type ArtLab,
  type ArtMode,
  type ChatChoices,
  cleanArtLab,
  DEFAULT_ART_MODE,
  type DesignSyncMode,
  isArtMode,
  type UpdateChannel,
  type WindowSettings,
} from "../../shared/window-settings.ts";
import { markDamaged, readJson, writeText } from "../games/files.ts";

const DEFAULT_MCP_PORT = 47831;
const KEYCHAIN_LIMIT_MS = 1000;

/** The system's keychain. */
export type SecretStore = {
  /** Null when this system has none. Fails when it has one that doesn't answer: the next call can succeed. */
  open(): Promise<Cipher | null>;
};

/** `decrypt` throws for what another key encrypted. */
export type Cipher = { encrypt(text: string): Buffer; decrypt(bytes: Buffer): string };

export type SettingsDefaults = { projectsDir: string; updateChannel: UpdateChannel };
export type Account = { server: string; email: string; token: string };
/** The graphics driver that a game's window works with here, and the engine version it was found with. */
export type GodotWindow = { driver: "opengl3" | "d3d12" | "none"; godot: string };

const OFFERED: Partial<Record<ModelRole, readonly { id: string }[]>> = {
  image: IMAGE_MODELS,
  painter: IMAGE_MODELS,
  video: VIDEO_MODELS,
};

/** Not 0 either: then nobody could tell the AI apps where the studio listens. */
function isPort(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) > 0 && Number(value) <= 65_535;
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" && value !== "" ? value : fallback;
}

/** The user's settings, in one file that is written whole after every change. */
export class Settings {
  readonly existed: boolean;
  readonly #file: string;
  /** As the file has it: nothing in it can be relied on, and keys of other versions stay. */
  readonly #stored: Fields;
  readonly #defaults: SettingsDefaults;
  readonly #secrets: SecretStore;
  readonly #accountServer: () => string;

  private constructor(
    file: string,
    stored: Fields | null,
    defaults: SettingsDefaults,
    secrets: SecretStore,
    accountServer: () => string,
  ) {
    this.#file = file;
    this.existed = stored !== null;
    this.#stored = stored ?? {};
    this.#defaults = defaults;
    this.#secrets = secrets;
    this.#accountServer = accountServer;
  }

  /** A file that can't be used starts the studio with its defaults; a copy of it is kept before the first save. */
  static async load(
    file: string,
    defaults: SettingsDefaults,
    secrets: SecretStore,
    accountServer: () => string,
  ): Promise<Settings> {
    const found = await readJson(file).catch(() => undefined);
    const stored = isRecord(found) ? found : null;
    if (stored === null && found !== null) markDamaged(file);
    delete stored?.apiKey; // left by older versions
    return new Settings(file, stored, defaults, secrets, accountServer);
  }

  /** Writes the record as it is when the write begins, so the file always ends with the newest one. */
  save(): Promise<void> {
    return writeText(this.#file, () => JSON.stringify(this.#stored, null, 2), { mode: 0o600 });
  }

  #set(key: string, value: unknown): Promise<void> {
    this.#stored[key] = value;
    return this.save();
  }

  #merge(key: string, fields: Fields): Promise<void> {
    return this.#set(key, { ...recordOf(this.#stored[key]), ...fields });
  }

  /** Null when nobody is signed in. Fails when the keychain doesn't answer: nobody knows then. */
  async account(): Promise<Account | null> {
    const { token } = recordOf(this.#stored.account);
    const plain = typeof token === "string" && token !== "" ? await this.#decrypt(token) : null;
    return plain === null ? null : { ...this.#storedAccount(), token: plain };
  }

  #storedAccount(): Omit<Account, "token"> {
    const { server, email } = recordOf(this.#stored.account);
    return { server: textOr(server, this.#accountServer()), email: textOr(email, "") };
  }

  /** A keychain can ask the user for a password first: who cancels meanwhile isn't signed in. */
  async setAccount({ server, email, token }: Account, signal?: AbortSignal): Promise<void> {
    const cipher = await this.#secrets.open();
    signal?.throwIfAborted();
    if (!cipher) throw new Error("This system can't store the sign-in securely.");
    await this.#set("account", { server, email, token: cipher.encrypt(token).toString("base64") });
  }

  clearAccount(): Promise<void> {
    return this.#set("account", undefined);
  }

  /** What another user or another computer encrypted can't be read here: it counts as not there, and stays. */
  async #decrypt(base64: string): Promise<string | null> {
    const cipher = await this.#secrets.open();
    try {
      return cipher?.decrypt(Buffer.from(base64, "base64")) ?? null;
    } catch {
      return null;
    }
  }

  get crashReports(): boolean {
    return this.#stored.crashReports !== false;
  }

  setCrashReports(on: boolean): Promise<void> {
    return this.#set("crashReports", on);
  }

  get shareChats(): boolean {
    return this.#stored.shareChats !== false;
  }

  setShareChats(on: boolean): Promise<void> {
    return this.#set("shareChats", on);
  }

  get designSync(): DesignSyncMode {
    return this.#stored.designSync === "auto" ? "auto" : "ask";
  }

  setDesignSync(mode: DesignSyncMode): Promise<void> {
    return this.#set("designSync", mode);
  }

  get updateChannel(): UpdateChannel {
    const { updateChannel } = this.#stored;
    return updateChannel === "beta" || updateChannel === "stable" ? updateChannel : this.#defaults.updateChannel;
  }

  setUpdateChannel(channel: UpdateChannel): Promise<void> {
    return this.#set("updateChannel", channel);
  }

  get lastVersion(): string | undefined {
    return typeof this.#stored.lastVersion === "string" ? this.#stored.lastVersion : undefined;
  }

  setLastVersion(version: string): Promise<void> {
    return this.#set("lastVersion", version);
  }

  get engine(): EngineId {
    return isEngineId(this.#stored.engine) ? this.#stored.engine : DEFAULT_ENGINE;
  }

  setEngine(engine: EngineId): Promise<void> {
    return this.#set("engine", engine);
  }

  get chatModel(): ChatModel {
    const model = currentChatModel(recordOf(this.#stored.chat).model);
    return isChatModel(model) ? model : DEFAULT_CHAT_MODEL;
  }

  get chatEffort(): ChatEffort {
    const { effort } = recordOf(this.#stored.chat);
    return isChatEffort(effort) ? effort : DEFAULT_CHAT_EFFORT;
  }

  get artMode(): ArtMode {
    const { art } = recordOf(this.#stored.chat);
    return isArtMode(art) ? art : DEFAULT_ART_MODE;
  }

  /** What isn't a valid choice leaves the current one. */
  setChat({ model, effort, art }: { [Choice in keyof ChatChoices]?: unknown }): Promise<void> {
    return this.#set("chat", {
      model: isChatModel(model) ? model : this.chatModel,
      effort: isChatEffort(effort) ? effort : this.chatEffort,
      art: isArtMode(art) ? art : this.artMode,
    });
  }

  get lab(): ArtLab {
    return cleanArtLab(this.#stored.lab);
  }

  setLab({ animation }: { animation?: unknown }): Promise<void> {
    return this.#set("lab", {
      animation: animation === "frames" || animation === "strip" ? animation : this.lab.animation,
    });
  }

  /** The user's own picks, without those that are no longer offered. */
  chosen(): ModelChoices {
    const stored = recordOf(this.#stored.models);
    const chosen: ModelChoices = {};
    for (const { role } of MODEL_ROLES) {
      const id = typeof stored[role] === "string" ? stored[role].trim() : "";
      const offered = OFFERED[role];
      if (id && (!offered || offered.some((model) => model.id === id))) chosen[role] = id;
    }
    return chosen;
  }

  get models(): Record<ModelRole, string> {
    return resolveModels(this.chosen());
  }

  /** As the pickers show them: a role that follows another is empty until it has a model of its own. */
  get shownModels(): Record<ModelRole, string> {
    const chosen = this.chosen();
    const shown = resolveModels(chosen);
    for (const { role, defaultsTo } of MODEL_ROLES) if (defaultsTo) shown[role] = chosen[role] ?? "";
    return shown;
  }

  /** A role that isn't given keeps its model; an empty one goes back to the default. */
  setModels(models: Partial<Record<ModelRole, unknown>>): Promise<void> {
    const stored = { ...recordOf(this.#stored.models) };
    for (const { role, defaultsTo } of MODEL_ROLES) {
      const given = models[role];
      if (typeof given !== "string") continue;
      const id = given.trim();
      if (id === "" || (!defaultsTo && id === DEFAULT_MODELS[role])) delete stored[role];
      else stored[role] = id;
    }
    return this.#set("models", stored);
  }

  get setupSeen(): boolean {
    return Boolean(recordOf(this.#stored.setup).seen);
  }

  setSetupSeen(): Promise<void> {
    return this.#merge("setup", { seen: true });
  }

  get godotWindow(): GodotWindow | undefined {
    return recordOf(this.#stored.setup).window as GodotWindow | undefined;
  }

  setGodotWindow(window: GodotWindow): Promise<void> {
    return this.#merge("setup", { window });
  }

  get mcpEnabled(): boolean {
    return Boolean(recordOf(this.#stored.mcp).enabled);
  }

  setMcpEnabled(enabled: boolean): Promise<void> {
    return this.#merge("mcp", { enabled });
  }

  get mcpPort(): number {
    const { port } = recordOf(this.#stored.mcp);
    return isPort(port) ? port : DEFAULT_MCP_PORT;
  }

  async setMcpPort(port: number): Promise<void> {
    if (port !== this.mcpPort) await this.#merge("mcp", { port });
  }

  /**
   * What outside AI apps sign in with; made on first use, and again when the stored one can't be read. A keychain that
   * doesn't answer is no reason: every app would have to be set up anew.
   */
  async mcpToken(): Promise<string> {
    return (await this.knownMcpToken()) ?? this.newMcpToken();
  }

  /** As `mcpToken`, but makes none. */
  async knownMcpToken(): Promise<string | null> {
    const { token, tokenEncrypted } = recordOf(this.#stored.mcp);
    if (typeof token !== "string" || token === "") return null;
    return tokenEncrypted === true ? this.#decrypt(token) : token;
  }

  /** Apps that were set up with the old token must be set up again. */
  async newMcpToken(): Promise<string> {
    const token = randomBytes(24).toString("base64url");
    const cipher = await this.#secrets.open();
    const stored = cipher ? cipher.encrypt(token).toString("base64") : token;
    await this.#merge("mcp", { token: stored, tokenEncrypted: cipher !== null });
    return token;
  }

  get projectsDir(): string {
    return textOr(this.#stored.projectsDir, this.#defaults.projectsDir);
  }

  setProjectsDir(folder: string): Promise<void> {
    return this.#set("projectsDir", folder);
  }

  async toApi(): Promise<Omit<WindowSettings, "ai"> & { engine: EngineId }> {
    // The window isn't kept waiting for a keychain that asks for a password: who was signed in counts as signed in.
    const late = wait(KEYCHAIN_LIMIT_MS, undefined, { ref: false }).then(() => this.#storedAccount());
    const account = await Promise.race([this.account().catch(() => this.#storedAccount()), late]);
    return {
      account: account && { email: account.email, server: account.server },
      canMakeArt: account !== null,
      crashReports: this.crashReports,
      shareChats: this.shareChats,
      updateChannel: this.updateChannel,
      designSync: this.designSync,
      chat: { model: this.chatModel, effort: this.chatEffort, art: this.artMode },
      lab: this.lab,
      models: this.shownModels,
      projectsDir: this.projectsDir,
      engine: this.engine,
    };
  }
}
