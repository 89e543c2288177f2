import type { OnlyStudio } from "../desktop/single.ts";
import type { StudioWindow } from "../desktop/window.ts";
import type { McpHost } from "../mcp/host.ts";
import type { Reports } from "../reports/reports.ts";
import type { OpenSessions } from "../session/open-sessions.ts";
import { startAgain } from "./start-again.ts";

/** A page or a disk that hangs must not keep the studio from ending. */
const STEP_MS = 5000;
/** What ended the studio is worth a moment. */
const REPORT_MS = 2000;

/**
 * Has the page leave its field, save its document and send what is still on its way. Gives a sentence for each thing that
 * couldn't be saved.
 */
async function savePage(window: StudioWindow | null): Promise<string[]> {
  const unsaved = await atMost(STEP_MS, window?.evaluate("plumoraBeforeClose()"));
  return Array.isArray(unsaved) ? unsaved.map(String) : []; // a page that hangs or is gone has nothing to ask about
}

/** Whether the page may load anew. What it couldn't save, the user decides about, for as long as they need. */
export async function mayReload(window: StudioWindow | null): Promise<boolean> {
  const answer = await window?.evaluate("plumoraBeforeReload()").catch(() => true); // a page that is broken helps nobody
  return answer !== false;
}

/** Has the page show home, once everything of its game is saved. Gives what couldn't be; then the game stays on screen. */
export async function leaveGame(window: StudioWindow | null): Promise<string[]> {
  const unsaved = await savePage(window);
  if (unsaved.length === 0) await atMost(STEP_MS, window?.evaluate("plumoraGoHome()"));
  return unsaved;
}

type Studio = {
  window(): StudioWindow | null;
  /** Ends what the AI partner is doing. */
  endChats(): Promise<void>;
  mcp: Pick<McpHost, "stop">;
  sessions: OpenSessions;
  reports: Pick<Reports, "sent">;
  only: OnlyStudio;
};

export type Quit = {
  /** The user wants to leave. What can't be saved holds the studio back until they say that it may go. */
  ask(options?: { andStartAgain?: boolean }): Promise<void>;
  /** Nobody can be asked: the system ends, or the studio is no longer sound. */
  now(exitCode?: number): Promise<void>;
};

/** Every road to quitting leads through the same steps, once, in this order. */
export function quitInOrder({ window, endChats, mcp, sessions, reports, only }: Studio): Quit {
  let startsAgain = false;
  let asking: Promise<void> | undefined;
  let over: Promise<void> | undefined;

  async function ask(): Promise<void> {
    only.ending(); // a start from now on waits until the games are on the disk
    const unsaved = await savePage(window());
    if (unsaved.length > 0) {
      only.staying(); // whoever starts the studio now gets to see the question
      const question = `plumoraCloseAnyway(${JSON.stringify(unsaved)})`;
      const mayClose = await window()
        ?.evaluate(question)
        .catch(() => false); // the page has crashed: it comes back
      if (mayClose === false) {
        startsAgain = false;
        return;
      }
    }
    await now();
  }

  async function end(exitCode: number): Promise<void> {
    only.ending();
    void sessions.payNoMore();
    await savePage(window());
    await atMost(STEP_MS, window()?.close());
    await atMost(STEP_MS, endChats());
    await atMost(STEP_MS, mcp.stop()); // what AI agents are told is done from here on would be lost
    const unsaved = (await atMost(STEP_MS, sessions.unsaved())) ?? [];
    for (const { title, reason } of unsaved) console.error(`Not all of "${title}" is saved: ${reason}`);
    await atMost(STEP_MS, sessions.closeAll());
    await atMost(REPORT_MS, reports.sent());
    await only.release();
    if (startsAgain) startAgain();
    process.exit(exitCode);
  }

  function now(exitCode = 0): Promise<void> {
    over ??= end(exitCode);
    return over;
  }

  return {
    ask({ andStartAgain = false } = {}) {
      startsAgain = andStartAgain;
      asking ??= ask().finally(() => {
        asking = undefined;
      });
      return asking;
    },
    now,
  };
}

/** Waits for a step, but not for ever. A window that is gone already fails each: the next one must still be taken. */
async function atMost<T>(ms: number, step: Promise<T> | undefined): Promise<T | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<undefined>((pass) => {
    timer = setTimeout(() => pass(undefined), ms);
  });
  const result = await Promise.race([Promise.resolve(step).catch(() => undefined), limit]);
  clearTimeout(timer);
  return result;
}
