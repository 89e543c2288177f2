/*
 * Shows what the chosen engine needs as three numbered steps: installed, signed in, connected.
 * Signing in and turning on the connection go out through plumora calls, and what they changed is
 * read back by asking for the status again, not assumed here. useEngineStatus keeps the last
 * answer and hands it on only if it is about the chosen engine; until then AiSection falls back on
 * the settings and on mcp. Notes and a sign-in under way carry their engine, so they don't show
 * under another one.
 */
import { ArrowUpRight, Check, RefreshCw } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import type { McpStatus } from "../../shared/ai-apps.ts";
import { ENGINE_IDS, ENGINES, type EngineId, type EngineStatus } from "../../shared/engines.ts";
import { aboutPrice, DEFAULT_ARTIST_CENTS } from "../../shared/planning/prices.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { takeOver } from "../kit/items.ts";
import { PLATFORM } from "../window/platform.ts";
import { useSettings } from "../window/settings.ts";
import { because, plainError } from "../window/words.ts";
import styles from "./ai.module.css";
import { CopyBox } from "./copy-box.tsx";
import { Block } from "./dialog.tsx";

const ABOUT =
  "The AI that chats with you and builds your games, on your own plan. Pictures and animations are paid with your Plumora credits.";

/** What the page says beside an engine's steps; only while that engine is the chosen one. */
type Note = { engine: EngineId; bad: boolean; text: string };

/** Picks the AI, and leads through what it needs. `mcp`: the studio's connection for AIs, as it stands. */
export function AiSection({ mcp }: { mcp: McpStatus | undefined }) {
  const { engine, installed: wasFound } = useSettings().ai;
  const { name, app, plan, inTerminal } = ENGINES[engine];
  // mcp?.running goes in so that the status is asked for again when the connection starts or
  // stops.
  const { status, ask } = useEngineStatus(engine, mcp?.running);
  const [note, setNote] = useState<Note>();
  // Holds the engine, not a plain yes: if the user picks another one while a sign-in waits, its
  // step shows its own button and not Cancel.
  const [signingIn, setSigningIn] = useState<EngineId>();
  const [turningOn, setTurningOn] = useState(false);

  // These three stand in until a status arrives. For signedIn, null means unknown, which is not
  // the same as false: it keeps step 2 open but doesn't stop the engine from counting as ready.
  // The line that says Ready also wants a real status, so these fallbacks alone never bring it up.
  const installed = status?.installed ?? wasFound;
  const signedIn = status?.signedIn ?? null;
  const connected = status?.connected ?? mcp?.running ?? false;
  const isSigningIn = signingIn === engine;

  // Asks for no status itself: once the settings name the new engine, the effect in
  // useEngineStatus does. A failure is noted under the engine that was chosen at the press,
  // because the choice hasn't moved and a note under `id` wouldn't show.
  async function pick(id: EngineId): Promise<void> {
    setNote(undefined);
    await plumora.ai.setEngine(id).catch((error) => {
      setNote({ engine, bad: true, text: because(`Couldn't change to ${ENGINES[id].name}`, plainError(error)) });
    });
  }

  // `engine` stays the one of the press through every await, so a late result is noted under the
  // engine it belongs to, even if another is chosen by then.
  async function signIn(): Promise<void> {
    setSigningIn(engine);
    setNote(undefined);
    try {
      // An error in the answer is shown as it is. Success through a terminal gets a note because
      // the user still has something to do there. Any other answer adds no note, and the status
      // asked for below tells how it stands.
      const { ok, terminal, error } = await plumora.ai.signIn();
      if (error) setNote({ engine, bad: true, text: error });
      else if (ok && terminal)
        setNote({ engine, bad: false, text: `${app} opened in Terminal. Choose ${inTerminal}, then close Terminal.` });
    } catch (error) {
      setNote({ engine, bad: true, text: plainError(error) });
    }
    // Clears only its own mark. If a sign-in for another engine has begun meanwhile, `current` is
    // that engine and stays.
    setSigningIn((current) => (current === engine ? undefined : current));
    // Runs after a failure too, since both ways out of the try come through here.
    ask();
  }

  // Leaves signingIn alone: the step goes back to its button when the request that signIn waits
  // for settles.
  function cancel(): void {
    plumora.ai.cancelSignIn().catch((error) => setNote({ engine, bad: true, text: plainError(error) }));
  }

  // The catch comes before the next line, so the button stops being busy after a failure as well.
  // Whether it is on now comes from the new status, not from this call's answer.
  async function turnOn(): Promise<void> {
    setTurningOn(true);
    await plumora.mcp.setEnabled(true).catch((error) => setNote({ engine, bad: true, text: plainError(error) }));
    setTurningOn(false);
    ask();
  }

  const picture = `A picture is ${aboutPrice(DEFAULT_ARTIST_CENTS.key)} with the default artist; the model picked beside Draw sets the price.`;
  return (
    <Block title="AI" hint={ABOUT} more={picture}>
      <Segmented
        value={engine}
        options={ENGINE_IDS.map((id) => {
          // These hide the outer names on purpose: each option's tooltip tells of its own engine,
          // not of the chosen one.
          const { name, app, plan } = ENGINES[id];
          return { value: id, label: name, title: `${name}, through ${app}, on ${plan}` };
        })}
        onChange={pick}
      />
      <ol className={styles.steps}>
        <Step
          n={1}
          done={installed}
          title={installed ? `${app} is installed` : `Install ${app}`}
          action={
            !installed && (
              <Button size="sm" icon={RefreshCw} onClick={ask}>
                Check again
              </Button>
            )
          }
        >
          {!installed && <HowToInstall engine={engine} />}
        </Step>
        <Step
          n={2}
          done={installed && signedIn === true}
          title={signedIn ? `Signed in${whoText(status?.who)}` : `Sign in with ${ENGINES[engine].account}`}
          action={
            installed &&
            signedIn !== true &&
            (isSigningIn ? (
              <Button size="sm" onClick={cancel}>
                Cancel
              </Button>
            ) : (
              <Button size="sm" variant={signedIn === false ? "primary" : "secondary"} onClick={signIn}>
                Sign in
              </Button>
            ))
          }
        >
          {isSigningIn && <p>Finish signing in in your browser…</p>}
          {!isSigningIn && installed && status && signedIn === null && (
            <p>{app} didn't say whether it's signed in. If the chat says it isn't, sign in here.</p>
          )}
          {!isSigningIn && installed && signedIn === false && inTerminal && (
            <p>{app} opens in a terminal window to sign in.</p>
          )}
          {note?.engine === engine && (
            <p role="status" data-bad={note.bad}>
              {note.text}
            </p>
          )}
        </Step>
        <Step
          n={3}
          done={connected}
          title={connected ? "Connected to Plumora Engine" : "Turn on the connection"}
          action={
            !connected && (
              <Button size="sm" variant="primary" busy={turningOn} disabled={turningOn} onClick={turnOn}>
                Turn on
              </Button>
            )
          }
        >
          {!connected && <p>The chat and the builds reach your game through it. It works on this computer only.</p>}
          {!connected && mcp?.error && (
            <p role="alert" data-bad="true">
              Couldn't start: {mcp.error}
            </p>
          )}
        </Step>
      </ol>
      {status && engineReady({ installed, signedIn, connected }) && (
        <p ref={takeOver} tabIndex={-1} className={styles.ready} title={`On ${plan}`}>
          Ready. The chat and the builds run on {name}.
        </p>
      )}
    </Block>
  );
}

/** One that doesn't say whether it is signed in may well be. */
export function engineReady({
  installed,
  signedIn,
  connected,
}: Pick<EngineStatus, "installed" | "signedIn" | "connected">) {
  // With installed and connected true, a signedIn of true or null gives true, and false gives
  // false.
  return installed && connected && signedIn !== false;
}

export function whoText(who: string | undefined): string {
  return who ? ` ${who.includes("@") ? "as" : "with"} ${who}` : "";
}

/** The chosen engine's state. It is asked for in seconds, so an answer about another engine than the chosen one is let go. */
function useEngineStatus(engine: EngineId, running: boolean | undefined) {
  const [known, setKnown] = useState<EngineStatus>();
  // A ref, not state: it must count at once, also for an `ask` kept from an earlier render, and
  // needs no new render.
  const asked = useRef(0);
  function ask(): void {
    const number = ++asked.current;
    plumora.ai.status().then(
      (status) => {
        // Only the newest question may set the state. If questions 1 and 2 are both out and 1 is
        // answered last, 1 is not 2 and its older news is dropped.
        if (number === asked.current) setKnown(status);
      },
      () => {}, // what is known stays; the user can ask again
    );
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these changes the answer
  useEffect(() => {
    // Asks at the start and each time the window gets the focus back, as when the user returns
    // from a terminal or the browser.
    ask();
    window.addEventListener("focus", ask);
    return () => window.removeEventListener("focus", ask);
  }, [engine, running]);
  // Right after a change of engine `known` is still about the old one. It is held back here, so
  // the page uses its fallbacks and not the other engine's state.
  return { status: known?.engine === engine ? known : undefined, ask };
}

function HowToInstall({ engine }: { engine: EngineId }) {
  const { name, app, install, needs, site } = ENGINES[engine];
  return (
    <>
      <p>
        {name} works through {app}. Run this in a terminal{needs && ` (it needs ${needs})`}, then come back here:
      </p>
      <CopyBox text={PLATFORM === "win32" ? install.windows : install.mac} />
      <a href={site} target="_blank" rel="noreferrer" className={styles.site}>
        Other ways to install {app}
        <ArrowUpRight />
      </a>
    </>
  );
}

/**
 * `action` stands at the end of the row and `children` under the title. Callers pass false for
 * either when there is nothing to show, which React leaves out.
 */
type StepProps = { n: number; done: boolean; title: string; action?: ReactNode; children?: ReactNode };

/** One thing that the AI needs, with its number until it is there. */
function Step({ n, done, title, action, children }: StepProps) {
  return (
    <li className={styles.step} data-done={done}>
      <span className={styles.number}>{done ? <Check aria-label="Done" /> : n}</span>
      <div className={styles.told}>
        <b>{title}</b>
        {children}
      </div>
      {action}
    </li>
  );
}
