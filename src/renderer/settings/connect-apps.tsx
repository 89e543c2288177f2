/*
 * Lets the user switch the connection on, add or remove the studio in AI apps, and replace the
 * token. What is shown comes from one McpInfo kept by useMcpInfo: it is asked for when something
 * may have changed, and replaced at once by the info that a finished request brings back. Presses
 * go through run, which marks what is busy and puts a failure where it belongs, beside its row or
 * above the list. Until the first info arrives, nothing is shown.
 */
import { Check, RefreshCw } from "lucide-react";
import { Fragment, useEffect, useRef, useState } from "react";
import type { AiAppId, AppEntryState, McpInfo, McpStatus } from "../../shared/ai-apps.ts";
import { Button } from "../kit/buttons.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { plainError } from "../window/words.ts";
import styles from "./ai.module.css";
import { CopyBox } from "./copy-box.tsx";
import { Block } from "./dialog.tsx";

/**
 * `id` also finds the app's state in info.apps and its note in `notes`; `after` is the note once
 * adding has worked. Claude Desktop isn't listed because it is installed as an extension and has
 * no such state.
 */
const APPS: readonly { id: AiAppId; name: string; detail: string; after: string }[] = [
  {
    id: "claudeCode",
    name: "Claude Code",
    detail: "In a terminal or your code editor, on your Claude plan.",
    after: "Added. Start Claude Code again (with Plumora Engine open) and say what you want to make.",
  },
  {
    id: "codex",
    name: "Codex",
    detail: "The Codex app, its CLI and the code editor extension, on your ChatGPT plan.",
    after: "Added. Start a new Codex session (with Plumora Engine open) and say what you want to make.",
  },
  {
    id: "gemini",
    name: "Gemini CLI",
    detail: "In a terminal, with your Gemini API key or your company's licence.",
    after: "Added. Start Gemini CLI again (with Plumora Engine open) and say what you want to make.",
  },
];

/**
 * The second entry names the field of McpInfo that holds the text to copy. It is the React key
 * too, so each field may stand here once.
 */
const BY_HAND: readonly [
  label: string,
  text: "claudeCode" | "codexConfig" | "geminiCommand" | "httpConfig" | "stdioConfig",
][] = [
  ["Claude Code, in a terminal:", "claudeCode"],
  ["Codex, in ~/.codex/config.toml:", "codexConfig"],
  ["Gemini CLI, in a terminal:", "geminiCommand"],
  ["Other apps that connect to MCP servers over HTTP (Cursor, VS Code, Windsurf…):", "httpConfig"],
  ["Apps that only start local servers (needs Node.js):", "stdioConfig"],
];

const IN_USE_MS = 3000;

/**
 * What can have a note of its own. The switch and the token button aren't rows, so their failures
 * go to `problem`.
 */
type Row = AiAppId | "claudeDesktop";
type RowNote = { bad: boolean; text: string };

/** Lets the user's AI apps outside the studio use its tools. */
export function ConnectApps({ mcp }: { mcp: McpStatus | undefined }) {
  const { info, take } = useMcpInfo(mcp);
  // One value for the whole block, so a newer press takes the busy mark over from an older one.
  const [busy, setBusy] = useState<Row | "switch" | "token">();
  const [notes, setNotes] = useState<Partial<Record<Row, RowNote>>>({});
  const [problem, setProblem] = useState<string>();

  /** One request at a time shows that it is busy. */
  async function run(what: NonNullable<typeof busy>, request: () => Promise<void>): Promise<void> {
    // The request's failure is caught here, so the busy mark is always taken off and callers in
    // event handlers can leave the promise alone. An old problem goes at the start of every
    // request, but the rows' notes stay until they are replaced.
    setBusy(what);
    setProblem(undefined);
    await request().catch((error) => {
      const text = plainError(error);
      if (what === "switch" || what === "token") setProblem(text);
      else setNotes((all) => ({ ...all, [what]: { bad: true, text } }));
    });
    setBusy(undefined);
  }

  // Builds on the latest notes, not on those of this render: requests end later, and another row's
  // note may have come in between.
  const note = (row: Row, bad: boolean, text: string) => setNotes((all) => ({ ...all, [row]: { bad, text } }));

  // A good answer only means that Claude Desktop is asking the user, so the note tells what is
  // left to do. There is no info to take here.
  async function openClaudeDesktop(): Promise<void> {
    const answer = await plumora.mcp.installClaudeDesktop();
    if (answer.ok) {
      const text =
        "Claude Desktop is asking to install it. Once it's in, start a new chat in Claude and say what you want to make.";
      return note("claudeDesktop", false, text);
    }
    // If it couldn't be opened, the user can still install it by hand from the path in the answer.
    const way = `In Claude Desktop: Settings, Extensions, Advanced settings, Install Extension, and pick ${answer.path}.`;
    note("claudeDesktop", true, `Couldn't open it (${answer.error}). ${way}`);
  }

  // A refusal comes as an answer with ok false, and its info is taken all the same, so the row
  // shows how things stand. Only a rejected call ends up in the catch of `run`. An empty error
  // gets a text of its own here.
  async function add(id: AiAppId, after: string): Promise<void> {
    const answer = await plumora.mcp.addTo(id);
    take(answer.info);
    note(id, !answer.ok, answer.ok ? after : answer.error || "Couldn't add it.");
  }

  async function remove(id: AiAppId): Promise<void> {
    const answer = await plumora.mcp.removeFrom(id);
    take(answer.info);
    note(id, !answer.ok, answer.ok ? "Removed from its settings." : answer.error);
  }

  // Has to stay below the hooks, which must run in the same order on every render.
  if (!info) return null;
  const { enabled, inUse } = info;
  return (
    <Block
      title="Use it from your AI's own app"
      hint="Add Plumora Engine to Claude, Codex or Gemini CLI to design and build from there. What they change shows up here as they work."
    >
      <Checkbox
        label="Let AI apps on this computer connect"
        checked={enabled}
        aria-busy={busy === "switch"}
        // Not disabled meanwhile: it would lose the focus. Each press counts, in its turn.
        onChange={(on) => run("switch", async () => take(await plumora.mcp.setEnabled(on)))}
      />
      {problem && (
        <p role="alert" className={styles.note} data-tone="bad">
          {problem}
        </p>
      )}
      {(!enabled || inUse) && (
        <p className={styles.note}>The chat and the builds use this connection too: they stop while it's off.</p>
      )}
      {enabled && (
        <>
          <Connection info={info} />
          <ul className={styles.apps}>
            <AppRow
              name="Claude Desktop"
              detail="Adds Plumora Engine as an extension. Claude opens Plumora Engine by itself when it needs it."
              state="button"
              busy={busy === "claudeDesktop"}
              note={notes.claudeDesktop}
              onAdd={() => run("claudeDesktop", openClaudeDesktop)}
            />
            {APPS.map(({ id, name, detail, after }) => (
              <AppRow
                key={id}
                name={name}
                detail={detail}
                state={info.apps[id]}
                busy={busy === id}
                note={notes[id]}
                onAdd={() => run(id, () => add(id, after))}
                onRemove={() => run(id, () => remove(id))}
              />
            ))}
          </ul>
          <details className={styles.manual}>
            <summary>Set it up by hand</summary>
            {BY_HAND.map(([label, text]) => (
              <Fragment key={text}>
                <p className={styles.byHand}>{label}</p>
                <CopyBox text={info[text]} />
              </Fragment>
            ))}
          </details>
          <div className={styles.token}>
            <Button
              size="sm"
              icon={RefreshCw}
              busy={busy === "token"}
              disabled={inUse || busy === "token"}
              title={inUse ? "Your AI is at work: with a new token it would lose its tools halfway" : undefined}
              onClick={() =>
                run("token", async () => {
                  // The notes are cleared only after the new token is there: if the request fails,
                  // the line below isn't reached and they stay.
                  take(await plumora.mcp.newToken());
                  setNotes({}); // they tell of apps that were set up with the old one
                })
              }
            >
              New token
            </Button>
            Apps set up with the old one have to be set up again.
          </div>
        </>
      )}
    </Block>
  );
}

/** What can be set up, as it stands: asked for anew whenever it may have changed. Of two answers the later one counts. */
function useMcpInfo(mcp: McpStatus | undefined) {
  const [info, setInfo] = useState<McpInfo>();
  const asked = useRef(0);
  // Can be called at any time, since only the answer to the latest question is kept.
  function ask(): void {
    const number = ++asked.current;
    plumora.mcp.info().then(
      (news) => {
        if (number === asked.current) setInfo(news);
      },
      () => {}, // what is known stays
    );
  }
  // For info that came with a finished request. Counting up makes any question still out too old:
  // if number 4 is on its way, the count becomes 5 and its answer, which may be from before the
  // change, is dropped.
  function take(news: McpInfo): void {
    asked.current++;
    setInfo(news);
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever is told of the connection changes the answer
  useEffect(() => {
    // Runs again with each new `mcp` object, and on focus, because the user may have changed an
    // app's settings outside the studio.
    ask();
    window.addEventListener("focus", ask);
    return () => window.removeEventListener("focus", ask);
  }, [mcp]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: nothing tells when a reply is over
  useEffect(() => {
    // Only while the AI is at work. Each answer is set as a new info, which runs this effect again
    // and starts the next wait, so the asking goes on by itself and ends with the first answer
    // that says it isn't in use.
    if (!info?.inUse) return;
    const timer = setTimeout(ask, IN_USE_MS);
    // Drops the wait when newer info comes first, so there is never more than one timer.
    return () => clearTimeout(timer);
  }, [info]);
  return { info, take };
}

/**
 * An error goes before `running`, in the dot as in the text. Neither one means that it is still
 * starting.
 */
function Connection({ info: { running, error, clients } }: { info: McpInfo }) {
  return (
    <p role="status" className={styles.status}>
      <span className={styles.dot} data-state={error ? "bad" : running ? "good" : "waiting"} />
      {error ? (
        `Couldn't start: ${error}`
      ) : running ? (
        <span>
          Listening on this computer only.{" "}
          {clients.length > 0 ? (
            <span className={styles.good}>Connected: {clients.join(", ")}.</span>
          ) : (
            "Nothing connected yet."
          )}
        </span>
      ) : (
        "Starting…"
      )}
    </p>
  );
}

type AppRowProps = {
  name: string;
  detail: string;
  /**
   * "button" is for a row whose state isn't known: it always offers Add and never shows Added or
   * Update.
   */
  state: AppEntryState | "button";
  busy: boolean;
  note: RowNote | undefined;
  onAdd(): void;
  /**
   * Needed only for a row that can be "current", since Remove shows in that state alone.
   */
  onRemove?(): void;
};

/** One app, and whether it has the studio's address and token. What has come of a press stands in place of what the app is. */
function AppRow({ name, detail, state, busy, note, onAdd, onRemove }: AppRowProps) {
  const old = state === "stale" ? "Set up with an old token: update it to keep it working." : undefined;
  // A note's tone wins over the stale warning, just as its text does. A good note on a stale row
  // gives false, which becomes undefined below, so the row has no tone at all.
  const tone = note ? note.bad && "bad" : old && "warn";
  return (
    <li className={styles.app}>
      <div>
        {name}
        <p role="status" className={styles.note} data-tone={tone || undefined}>
          {note?.text ?? old ?? detail}
        </p>
      </div>
      {state === "current" ? (
        <span className={styles.added}>
          <Check />
          Added
          <Button
            size="xs"
            variant="ghost"
            busy={busy}
            disabled={busy}
            aria-label={`Remove from ${name}`}
            onClick={() => onRemove?.()}
          >
            Remove
          </Button>
        </span>
      ) : (
        <Button
          size="sm"
          busy={busy}
          disabled={busy}
          aria-label={state === "stale" ? `Update ${name}` : `Add to ${name}`}
          title={state === "stale" ? "It was set up with an earlier address or token: set it up again" : undefined}
          onClick={onAdd}
        >
          {state === "stale" ? "Update" : "Add"}
        </Button>
      )}
    </li>
  );
}
