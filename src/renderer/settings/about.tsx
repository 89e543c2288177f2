/*
 * Shows the app's version and update state, the switches for the beta channel and for what is
 * shared, and a form for reporting a problem. The update status comes from one request and then
 * from a subscription, and it decides the hint, which button is there and whether notes are
 * listed. The switches keep no state here: each sends its new value over the bridge, and the
 * settings that come back go to `followSettings`. The report's draft lies in the window's storage
 * until it is sent or cancelled.
 */
import { useEffect, useState } from "react";
import type { Done } from "../../shared/bridge.ts";
import type { UpdateStatus } from "../../shared/updates.ts";
import type { WindowSettings } from "../../shared/window-settings.ts";
import { Button } from "../kit/buttons.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { areaCls } from "../kit/fields/text-fields.tsx";
import { followSettings, useSettings } from "../window/settings.ts";
import { dropStored, readStored, writeStored } from "../window/stored.ts";
import { sayWhy } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
import styles from "./about.module.css";
import { Block } from "./dialog.tsx";

/** The studio's version, what may be sent to its makers, and a way to write to them. */
export function AboutSection() {
  const { updateChannel, crashReports, shareChats } = useSettings();
  const [update, setUpdate] = useState<UpdateStatus>();
  useEffect(() => {
    plumora.updates.status().then(setUpdate, () => {}); // its next news comes by itself
    // What the subscription returns becomes the effect's cleanup, which React runs when the
    // section goes away.
    return plumora.onUpdateStatus(setUpdate);
  }, []);

  // Until the first status is in, all of these are undefined: there is no hint, and the check
  // button is disabled.
  const { version, state, next, notes } = update ?? {};
  const isComing = state === "downloading" || state === "ready";
  return (
    <Block title="About" hint={update && `Plumora Engine ${version}. ${updateLine(update)}`}>
      <div className={styles.row}>
        {state === "ready" ? (
          <Button
            variant="primary"
            onClick={() => plumora.updates.install().catch((error) => sayWhy("Couldn't restart", error))}
          >
            Restart to update
          </Button>
        ) : (
          <Button
            disabled={!state || state === "unsupported" || state === "checking" || state === "downloading"}
            onClick={() =>
              plumora.updates.check().then(setUpdate, (error) => sayWhy("Couldn't check for updates", error))
            }
          >
            Check for updates
          </Button>
        )}
        <Checkbox
          label="Get beta versions early"
          title="Beta gets new versions a few days early"
          checked={updateChannel === "beta"}
          onChange={(on) => change(plumora.updates.setChannel(on ? "beta" : "stable"))}
        />
      </div>
      {isComing && next && notes && (
        <div>
          What's new in {next}
          <PatchNotes notes={notes} />
        </div>
      )}
      <div className={styles.sharing}>
        <Checkbox
          label="Send crash reports to help fix bugs"
          note="(never your games)"
          checked={crashReports}
          onChange={(on) => change(plumora.reports.setCrashReports(on))}
        />
        <Checkbox
          label="Share my chats to help improve Plumora"
          note="(when signed in)"
          checked={shareChats}
          onChange={(on) => change(plumora.reports.setShareChats(on))}
        />
      </div>
      <ProblemReport />
    </Block>
  );
}

/**
 * The boxes show what `useSettings` holds, not what was clicked. When saving fails,
 * `followSettings` isn't called, so nothing here claims the new value, and the user is told why.
 */
function change(answer: Promise<WindowSettings>): void {
  answer.then(followSettings, (error) => sayWhy("Couldn't save the setting", error));
}

/** What an update's state means for the user. */
export function updateLine({ state, next = "the update", percent, error }: UpdateStatus): string {
  switch (state) {
    case "unsupported":
      return "Run from source: it updates with the code.";
    case "checking":
      return "Checking for updates…";
    case "downloading":
      // A percent of 0 is left out like a missing one: 40 gives "(40%)", 0 gives no brackets.
      return `Downloading ${next}${percent ? ` (${percent}%)` : ""}…`;
    case "ready":
      return `Version ${next} is ready: restart to update.`;
    case "latest":
      return "Up to date.";
    case "error":
      return `Couldn't check for updates${error ? `: ${error}` : ""}.`;
    // A state without a case of its own ends up here, with no type error to point it out.
    default:
      return "Updates are checked when the app opens and every hour after.";
  }
}

/** The beginning of a version's notes, a point each line. */
export function PatchNotes({ notes, max = 6 }: { notes: string; max?: number }) {
  // One leading bullet is taken off each line, so "- Faster" and "* Faster" become the same text.
  // Blank lines and lone bullets end up empty and are dropped.
  const lines = notes
    .split(/\r?\n/)
    .map((line) => line.trim().replace(/^[-*•]\s*/, ""))
    .filter(Boolean);
  // Duplicates go before the cut, so they don't use up places: A, A, B with a `max` of 2 shows A
  // and B. It also keeps the keys unique, as each line is its own key.
  return (
    <ul className={styles.notes}>
      {[...new Set(lines)].slice(0, max).map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}

/** The dialog's own "Done", which sends nothing, would else be the one button in sight. */
const showWhole = (form: HTMLElement | null) => form?.scrollIntoView({ block: "nearest" });

const REPORT_KEY = "plumora.report.text";

/** Tells the makers what went wrong, in the user's own words. They wait here until they are sent or given up. */
function ProblemReport() {
  const [isOpen, setOpen] = useState(false);
  // Read once, when the component mounts: a draft left from earlier is there again as soon as the
  // form is opened.
  const [text, setText] = useState(() => readStored(REPORT_KEY) ?? "");
  // While this is true the text is read-only and can't be sent twice, so typing can't add words
  // that a successful answer would then erase unsent.
  const [busy, setBusy] = useState(false);
  const [result, setResult] = useState<Done>();

  // Every change of the text goes through here, so that state and storage stay the same. An
  // earlier answer is cleared, as it was about other words; empty text removes the stored entry.
  function write(words: string): void {
    setText(words);
    setResult(undefined);
    if (words) writeStored(REPORT_KEY, words);
    else dropStored(REPORT_KEY);
  }

  async function send(): Promise<void> {
    setBusy(true);
    // A rejected call becomes the same kind of answer as a refused one, so both are shown alike
    // and `busy` is reset either way.
    const answer = await plumora.reports
      .problem(text)
      .catch((error): Done => ({ ok: false, error: plainError(error) }));
    setBusy(false);
    // This has to come before `setResult`: `write` clears the result, and the other way round the
    // thanks would never be seen. After a failure the words stay, to be sent again.
    if (answer.ok) write("");
    setResult(answer);
  }

  function close(): void {
    setOpen(false);
    write("");
  }

  if (!isOpen) {
    return (
      <Button size="sm" onClick={() => setOpen(true)}>
        Report a problem…
      </Button>
    );
  }
  // `showWhole` is the same function at each render, so React calls it when the form appears, and
  // with null when it goes. An inline function would scroll again at each keystroke.
  return (
    <div ref={showWhole} className={styles.problem}>
      <textarea
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here
        autoFocus
        rows={4}
        readOnly={busy}
        aria-label="What happened"
        placeholder="What happened, and what did you expect?"
        className={areaCls}
        value={text}
        onChange={({ target }) => write(target.value)}
      />
      <div className={styles.row}>
        <Button size="sm" variant="primary" busy={busy} disabled={busy || !text.trim()} onClick={send}>
          Send report
        </Button>
        <Button size="sm" variant="ghost" onClick={close}>
          Cancel
        </Button>
        {result && (
          <span role="status" className={styles.result} data-ok={result.ok}>
            {result.ok ? "Sent. Thank you!" : result.error}
          </span>
        )}
      </div>
    </div>
  );
}
