import { ZodError } from "zod";
import type { ReleaseNotes, UpdateStatus } from "../../shared/updates.ts";
import type { UpdateChannel } from "../../shared/window-settings.ts";

const EVERY_MS = 3_600_000;

export type Release = { version: string; notes?: unknown };

/** Finds, brings and installs new versions of an installed studio. It never goes back to an older one. */
export type Updater = {
  /** The newest version of the channel, or null when this one is. */
  find(channel: UpdateChannel): Promise<Release | null>;
  /** Brings it so far that the next start is its own. */
  prepare(release: Release, onProgress: (percent: number) => void, signal: AbortSignal): Promise<void>;
  /** Takes away one that was brought and has never run. */
  forget(release: Release): Promise<void>;
};

type UpdateDeps = {
  version: string;
  /** None for a studio that runs from its sources: it changes with them. */
  updater: Updater | null;
  channel: () => UpdateChannel;
  onStatus(status: UpdateStatus): void;
  /** The window's page has been drawn: this version works here. */
  onDrawn?(): void;
};

/** Keeps the studio at its newest version: looks at the start and every hour, and has it ready for the next start. */
export class Updates {
  readonly #deps: UpdateDeps;
  #status: UpdateStatus;
  #checking: Promise<void> | undefined;
  /** The newer version that is on its way or ready. */
  #brought: { release: Release; arrived: Promise<void>; stop: AbortController } | undefined;

  constructor(deps: UpdateDeps) {
    this.#deps = deps;
    this.#status = { version: deps.version, state: deps.updater ? "idle" : "unsupported" };
  }

  get status(): UpdateStatus {
    return this.#status;
  }

  /** What the page asks for once it is drawn, and nobody before. */
  statusForPage(): UpdateStatus {
    this.#deps.onDrawn?.();
    return this.#status;
  }

  #tell(changes: Partial<UpdateStatus>): void {
    this.#status = { ...this.#status, ...changes };
    this.#deps.onStatus(this.#status);
  }

  start(): void {
    if (!this.#deps.updater) return;
    void this.check();
    setInterval(() => this.check(), EVERY_MS).unref();
  }

  /** Over when it is known whether there is a newer version; that one comes in the background. */
  async check(): Promise<UpdateStatus> {
    const { updater } = this.#deps;
    if (!updater || this.#status.state === "downloading" || this.#status.state === "ready") return this.#status;
    this.#checking ??= this.#look(updater).finally(() => {
      this.#checking = undefined;
    });
    await this.#checking;
    return this.#status;
  }

  /** The user has chosen another channel. No way leads back from a beta version, so one that hasn't run yet goes. */
  async changeChannel(): Promise<void> {
    const { updater, channel } = this.#deps;
    const brought = this.#brought;
    if (updater && brought?.release.version.includes("-") && channel() === "stable") {
      this.#brought = undefined;
      brought.stop.abort(new Error("another channel was chosen"));
      await brought.arrived;
      await updater.forget(brought.release);
      this.#tell({ state: "idle" });
    }
    await this.check();
  }

  async #look(updater: Updater): Promise<void> {
    this.#tell({ state: "checking", error: undefined, next: undefined, notes: undefined, percent: undefined });
    try {
      const channel = this.#deps.channel();
      const release = await updater.find(channel);
      if (channel !== this.#deps.channel()) return await this.#look(updater); // the user has changed it meanwhile
      if (!release) return this.#tell({ state: "latest" });
      this.#tell({ state: "downloading", next: release.version, notes: notesText(release.notes), percent: 0 });
      const stop = new AbortController();
      this.#brought = { release, arrived: this.#prepare(updater, release, stop.signal), stop };
    } catch (error) {
      this.#tell({ state: "error", error: plainUpdateError(error) });
    }
  }

  async #prepare(updater: Updater, release: Release, signal: AbortSignal): Promise<void> {
    const tell = (changes: Partial<UpdateStatus>) => signal.aborted || this.#tell(changes);
    try {
      const onProgress = (percent: number) =>
        Math.round(percent) !== this.#status.percent && tell({ percent: Math.round(percent) });
      await updater.prepare(release, onProgress, signal);
      tell({ state: "ready", percent: 100 });
    } catch (error) {
      tell({ state: "error", error: plainUpdateError(error) });
    }
  }

  setWhatsNew(whatsNew: ReleaseNotes | undefined): void {
    if (whatsNew || this.#status.whatsNew) this.#tell({ whatsNew });
  }
}

const PROBLEMS: readonly (readonly [RegExp, string])[] = [
  [/404|Cannot find channel/i, "no version has been published yet"],
  [/ENOSPC|no space left/i, "the disk is full"],
  [
    /ENOTFOUND|ECONNREFUSED|ETIMEDOUT|ERR_INTERNET_DISCONNECTED|ERR_NAME_NOT_RESOLVED|net::|network|^terminated$|JSON/i,
    "the update site can't be reached (check the internet connection)",
  ],
  [/signature|code sign|not signed/i, "the update isn't signed like this copy, so it wasn't installed"],
];

export function plainUpdateError(error: unknown): string {
  if (error instanceof ZodError) return "the update site's answer can't be read";
  const message = error instanceof Error ? error.message : String(error);
  const known = PROBLEMS.find(([form]) => form.test(message));
  return known ? known[1] : (message.split("\n", 1)[0] ?? "").slice(0, 160);
}

/** Release notes as plain text: they come as one text or as several versions' notes, with or without HTML. */
export function notesText(notes: unknown): string | undefined {
  const texts = Array.isArray(notes) ? notes.map((entry) => (entry as { note?: unknown } | null)?.note) : [notes];
  const told = texts.filter((text): text is string => typeof text === "string" && text !== "");
  return (
    told
      .join("\n")
      .replace(/<[^>]*>/g, "")
      .trim() || undefined
  );
}

/** What is new for someone who used another version before; nothing on a first start. */
export function whatsNewOnStart(
  previous: string | undefined,
  version: string,
  changelog: string | null,
): ReleaseNotes | undefined {
  if (previous === undefined || previous === version || changelog === null) return undefined;
  const notes = notesFor(version, changelog);
  return notes ? { version, notes } : undefined;
}

/** A version's section of the changelog. */
function notesFor(version: string, changelog: string): string | undefined {
  const lines = changelog.split(/\r?\n/);
  const start = lines.findIndex((line) => /^##\s/.test(line) && line.slice(2).trim() === version);
  if (start < 0) return undefined;
  const rest = lines.slice(start + 1);
  const end = rest.findIndex((line) => /^##?\s/.test(line));
  return (end < 0 ? rest : rest.slice(0, end)).join("\n").trim() || undefined;
}
