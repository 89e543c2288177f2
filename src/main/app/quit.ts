import type { OnlyStudio } from "../desktop/single.ts";
import type { StudioWindow } from "../desktop/window.ts";
import type { OpenSessions } from "../session/open-sessions.ts";

/** A page or a disk that hangs must not keep the studio from ending. */
const STEP_MS = 5000;

/** Has the page leave its field, save its document and send what is still on its way. */
export function savePage(window: StudioWindow | null): Promise<void> {
  return atMost(STEP_MS, window?.evaluate("plumoraBeforeClose()"));
}

type Studio = { window(): StudioWindow | null; sessions: OpenSessions; only: OnlyStudio };

/** Every road to quitting leads through the same steps, once, in this order. */
export function quitInOrder({ window, sessions, only }: Studio): (exitCode?: number) => Promise<void> {
  let over: Promise<void> | undefined;

  async function steps(exitCode: number): Promise<void> {
    only.ending(); // a start from now on waits until the games are on the disk
    await savePage(window());
    await atMost(STEP_MS, window()?.close());
    await atMost(STEP_MS, sessions.closeAll());
    await only.release();
    process.exit(exitCode);
  }

  return (exitCode = 0) => {
    over ??= steps(exitCode);
    return over;
  };
}

/** Waits for a step, but not for ever. A window that is gone already fails each: the next one must still be taken. */
async function atMost(ms: number, step: Promise<unknown> | undefined): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise((pass) => {
    timer = setTimeout(pass, ms);
  });
  await Promise.race([Promise.resolve(step).catch(() => {}), limit]);
  clearTimeout(timer);
}
