/*
 * Lists what the last setup report found, gives a check its fix button where it has one, and looks
 * at the computer again after a fix has run. The report sits in a store outside the dialog, so an
 * earlier one can be shown at once while a new check is under way; running fixes, their problems
 * and the move are state of the dialog. Two actions leave the common path: one opens the settings,
 * the other unfolds the copying form inside the row of the games. After a successful copy the
 * settings are read again, then the checks run again.
 */
import { CircleCheck, FolderOpen, Info, RefreshCw, TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { MoveAnswer, MovedGames, SetupCheck, SetupFix } from "../../shared/setup.ts";
import { Button } from "../kit/buttons.tsx";
import { Spinner } from "../kit/labels.tsx";
import { openSettings } from "../window/dialogs.ts";
import { followSettings } from "../window/settings.ts";
import { counted, figures, plainError, quoted } from "../window/words.ts";
import { Dialog } from "./dialog.tsx";
import styles from "./setup-dialog.module.css";
import { checkSetup, setupReport } from "./setup-state.ts";

const ICON = { ok: CircleCheck, note: Info, problem: TriangleAlert } as const;

/** What each fix does, but for those that open something. Gives why it didn't help, when it says so itself. */
const FIXES: Readonly<Record<Exclude<SetupFix, "openSettings" | "moveGames">, () => Promise<string | undefined>>> = {
  // An error inside the answer is returned as text to show; a rejected call is left to the catch
  // in fix.
  installGodot: async () => (await plumora.godot.install()).error,
  // Has nothing to do itself: fix passes the recheck on to check afterwards, and that does the
  // work.
  recheck: async () => undefined,
  async enableConnection() {
    const { error } = await plumora.mcp.setEnabled(true);
    return error && `Couldn't start: ${error}`;
  },
  async chooseFolder() {
    followSettings(await plumora.settings.chooseProjectsDir());
    return undefined;
  },
};

/**
 * Without an answer the form is still asking. A failed answer keeps the form open with its error,
 * and a successful one replaces it with the summary.
 */
type Moving = { target: string; answer?: MoveAnswer };

/** Whether this computer has what the studio needs, and a way out where it hasn't. */
export function SetupDialog({ onClose }: { onClose(): void }) {
  const report = useStore(setupReport);
  const [checking, setChecking] = useState(false);
  const [fixing, setFixing] = useState<SetupFix>();
  // Keyed by the check whose fix failed. A new fix empties the whole record first, so an old
  // message doesn't stand beside a new attempt.
  const [problems, setProblems] = useState<Partial<Record<SetupCheck["id"], string>>>({});
  const [moving, setMoving] = useState<Moving>();

  // Never rejects, since a failed look is swallowed. So the busy flag is cleared in either case,
  // and the catch in fix sees only what the fix itself threw.
  async function check(recheck = false): Promise<void> {
    setChecking(true);
    await checkSetup(recheck).catch(() => {}); // the last report stays
    setChecking(false);
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the dialog opens
  useEffect(() => void check(), []);

  async function fix({ id, fix }: SetupCheck): Promise<void> {
    if (!fix) return;
    const { action } = fix;
    if (action === "openSettings") return openSettings(); // the user isn't done here
    // Without a suggested folder the target is empty, and the copy button stays disabled until the
    // user has chosen one.
    if (action === "moveGames") return setMoving({ target: report?.suggestedFolder ?? "" });
    setFixing(action);
    setProblems({});
    try {
      // The checks run again even if the fix reported a problem, and the message is set after
      // them, beside the fresh summary. A fix that throws skips the checks and goes straight to
      // its message.
      const problem = await FIXES[action]();
      await check(action === "recheck");
      if (problem) setProblems({ [id]: problem });
    } catch (error) {
      setProblems({ [id]: plainError(error) });
    }
    // Reached after a failure too, as the catch doesn't throw again; otherwise the buttons would
    // stay disabled.
    setFixing(undefined);
  }

  function close(): void {
    // Not awaited, so the dialog closes at once whether or not this gets through.
    plumora.setup.seen().catch(() => {}); // then it opens once more
    onClose();
  }

  // One thing at a time: a running check or fix disables the buttons of all rows. Copying games
  // isn't part of this and has its own flag in MoveGames.
  const isBusy = checking || fixing !== undefined;
  return (
    <Dialog
      title="Setup"
      width={560}
      onClose={close}
      aside={
        report &&
        !checking && (
          <span className={styles.sum} data-state={report.problems > 0 ? "problem" : "ok"}>
            {report.problems > 0 ? `${report.problems} to fix` : "All set"}
          </span>
        )
      }
      footer={
        <>
          <Button
            size="sm"
            icon={RefreshCw}
            busy={checking}
            disabled={isBusy}
            className={styles.again}
            onClick={() => check(true)}
          >
            Check again
          </Button>
          <Button variant="primary" onClick={close}>
            Done
          </Button>
        </>
      }
    >
      {report?.firstRun && (
        <p className={styles.intro}>
          What Plumora Engine needs on this computer. You can open this again from Settings.
        </p>
      )}
      {!report && (
        <p role="status" className={styles.wait}>
          <Spinner />
          Checking this computer… (opening a test game window takes a few seconds)
        </p>
      )}
      <ul>
        {report?.checks.map((item) => (
          <Row
            key={item.id}
            check={item}
            busy={item.fix !== undefined && item.fix.action === fixing}
            disabled={isBusy}
            problem={problems[item.id]}
            onFix={() => fix(item)}
          >
            {item.id === "games" && moving && (
              <MoveGames
                games={report.games}
                moving={moving}
                onChange={setMoving}
                onMoved={async () => {
                  // The settings come first, so that a new games folder is known before the checks
                  // are drawn. If reading them fails, the checks still run.
                  await plumora.settings.get().then(followSettings, () => {}); // the next change tells
                  await check();
                }}
              />
            )}
          </Row>
        ))}
      </ul>
    </Dialog>
  );
}

/**
 * busy marks a row whose own action is running, disabled that something is running at all. Rows
 * that share an action show it together.
 */
type RowProps = {
  check: SetupCheck;
  busy: boolean;
  disabled: boolean;
  problem: string | undefined;
  onFix(): void;
  children: React.ReactNode;
};

function Row({ check: { state, title, summary, fix }, busy, disabled, problem, onFix, children }: RowProps) {
  // The capital matters: JSX would take a lower-case name for an HTML element.
  const StateIcon = ICON[state];
  return (
    <li className={styles.check}>
      <span className={styles.icon} data-state={state}>
        <StateIcon />
      </span>
      <div className={styles.told}>
        {title}
        <p>{summary}</p>
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </div>
      {fix && (
        <Button
          size="sm"
          variant={state === "problem" ? "primary" : "secondary"}
          busy={busy}
          disabled={disabled}
          onClick={onFix}
        >
          {fix.label}
        </Button>
      )}
      {children}
    </li>
  );
}

/**
 * The target and the answer belong to the dialog, and this form changes them through onChange.
 * Calling that with undefined closes the form.
 */
type MoveGamesProps = {
  games: number;
  moving: Moving;
  onChange(moving: Moving | undefined): void;
  onMoved(): Promise<void>;
};

/** It opens in a list that can be longer than the dialog. */
const intoView = (question: HTMLElement | null) => question?.scrollIntoView({ block: "nearest" });

/** Copies the games to another folder, and says which copies count from then on. */
function MoveGames({ games, moving: { target, answer }, onChange, onMoved }: MoveGamesProps) {
  const [busy, setBusy] = useState(false);

  // Closing the chooser without a folder changes nothing. A new folder comes without an answer,
  // which clears the error of the last attempt; a failed chooser keeps the target.
  async function choose(): Promise<void> {
    try {
      const chosen = await plumora.setup.chooseMoveTarget();
      if (chosen) onChange({ target: chosen });
    } catch (error) {
      onChange({ target, answer: { ok: false, error: plainError(error) } });
    }
  }

  // A rejected call is turned into a failed answer, so both kinds of failure show up in the same
  // place. The answer is handed over before onMoved, so the user reads the summary while the
  // settings and checks are still being renewed.
  async function move(): Promise<void> {
    setBusy(true);
    const result = await plumora.setup
      .moveGames(target)
      .catch((error): MoveAnswer => ({ ok: false, error: plainError(error) }));
    onChange({ target, answer: result });
    setBusy(false);
    if (result.ok) await onMoved();
  }

  if (answer?.ok) return <Moved answer={answer} />;
  return (
    <div ref={intoView} className={styles.move}>
      <p>
        {games === 1 ? "Copy your game to " : `Copy all ${figures(games)} games to `}
        <code>{target}</code>?
      </p>
      <p className={styles.faint}>
        Each copy is checked before Plumora Engine switches to it, and the old copies stay where they are.
      </p>
      {answer && (
        <p role="alert" className={styles.problem}>
          {answer.error}
        </p>
      )}
      <div className={styles.buttons}>
        <Button size="sm" icon={FolderOpen} disabled={busy} onClick={choose}>
          Choose another folder…
        </Button>
        <Button size="sm" variant="ghost" disabled={busy} onClick={() => onChange(undefined)}>
          Cancel
        </Button>
        <Button size="sm" variant="primary" busy={busy} disabled={busy || !target} onClick={move}>
          {busy ? "Copying…" : "Copy them"}
        </Button>
      </div>
    </div>
  );
}

/**
 * The advice that old copies can be deleted appears only if no title was skipped and no restart is
 * needed, since otherwise the old folder is still in use or holds the only copy. With skipped
 * titles A and B, the text names both and says "They exist".
 */
function Moved({ answer: { moved, to, restartNeeded, skippedTitles } }: { answer: MovedGames }) {
  const left = skippedTitles.map((title) => quoted(title)).join(", ");
  return (
    <div role="status" className={styles.move}>
      <p className={styles.good}>
        Copied {counted(moved, "game")} to {to}.
      </p>
      <p>
        {restartNeeded
          ? "This window was started with its own games folder, so it keeps using the old one until Plumora Engine is started normally. What you change before that stays in the old folder."
          : "Plumora Engine keeps games there from now on."}{" "}
        {left
          ? `Left out (a folder with the same name was already there): ${left}. ${skippedTitles.length === 1 ? "It exists" : "They exist"} only in the old folder: keep that.`
          : !restartNeeded &&
            "The old copies are still where they were; you can delete them once you've checked your games."}
      </p>
    </div>
  );
}
