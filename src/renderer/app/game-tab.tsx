import { AppWindow, Ellipsis, FileDown, FolderOpen, Gamepad2, Play, Square, TriangleAlert, X } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { ENGINES } from "../../shared/engines.ts";
import { gameFile, type ProjectState } from "../../shared/games.ts";
import { scaleOf } from "../../shared/scale/resolve.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { takeOver } from "../kit/items.ts";
import { Empty, Spinner, Strip } from "../kit/labels.tsx";
import { WRITING } from "../kit/layers.tsx";
import { MenuItem } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { useBlueprintState } from "../state/blueprint.ts";
import { PLATFORM } from "../window/platform.ts";
import { useSettings } from "../window/settings.ts";
import { plainError } from "../window/words.ts";
import styles from "./game-tab.module.css";
import { playControls, usePlay } from "./play.tsx";

/** On a MacBook the key by itself is the system's. */
const LEAVE_KEY = PLATFORM === "darwin" ? "fn F6" : "F6";

/** The game itself, with what can be done with it. It stays on the page while it is hidden, and keeps its place. */
export function GameTab({ hidden }: { hidden: boolean }) {
  const project = useBlueprintState((state) => state.project);
  const ai = ENGINES[useSettings().ai.engine].name;
  const [starting, setStarting] = useState(false);
  const [exporting, setExporting] = useState(false);
  const [notice, setNotice] = useState<string>();
  const { id, build } = project;
  const building = build.state === "building";

  async function playInWindow(): Promise<void> {
    if (starting) return;
    setStarting(true); // the first time, the game engine may have to be fetched
    setNotice(undefined);
    const answer = await plumora.project.playNative(id).catch(failed);
    if (!answer.ok) setNotice(`Couldn't start the game: ${answer.error || "unknown error"}`);
    setStarting(false);
  }

  async function exportAs(what: "exportMac" | "exportExe"): Promise<void> {
    setExporting(true);
    setNotice(undefined);
    const answer = await plumora.project[what](id).catch((error) => ({ ok: false, issues: [plainError(error)] }));
    const [issue = "unknown error"] = answer.issues;
    setNotice(answer.ok && "path" in answer ? `Saved ${answer.path}` : `Export failed: ${issue}`);
    setExporting(false);
  }

  async function updateContent(): Promise<void> {
    setNotice(undefined);
    const answer = await plumora.content.update(id).catch(failed);
    if (!answer.ok) setNotice(`Update failed: ${answer.error || "unknown error"}`);
  }

  const failure = build.state === "failed" && build.log.findLast(({ kind }) => kind === "error")?.text;
  const noExport = !build.hasWebBuild ? "Build the game first" : exporting && "Exporting…";
  return (
    <section aria-label="Play" className={styles.tab} hidden={hidden}>
      <div className={styles.toolbar}>
        <ToolbarText project={project} onUpdate={updateContent} />
        {build.hasWebBuild && <span className={styles.hint}>{LEAVE_KEY} leaves the game</span>}
        {/* Never disabled while it starts: the focus would be gone. */}
        <Button size="sm" icon={AppWindow} busy={starting} disabled={!build.hasWebBuild} onClick={playInWindow}>
          Play in window
        </Button>
        <Popover
          align="end"
          width={220}
          trigger={(props) => <IconButton icon={exporting ? Spinner : Ellipsis} label="More" {...props} />}
        >
          {(close) => {
            const item = (act: () => unknown) => () => {
              close();
              void act();
            };
            return (
              <>
                {PLATFORM === "darwin" && (
                  <MenuItem
                    icon={FileDown}
                    label="Export Mac app"
                    disabled={noExport}
                    onClick={item(() => exportAs("exportMac"))}
                  />
                )}
                <MenuItem
                  icon={FileDown}
                  label="Export .exe"
                  disabled={noExport}
                  onClick={item(() => exportAs("exportExe"))}
                />
                <MenuItem
                  icon={FolderOpen}
                  label="Open project folder"
                  onClick={item(() => plumora.project.reveal(id).catch((error) => setNotice(plainError(error))))}
                />
              </>
            );
          }}
        </Popover>
      </div>
      {failure && <Strip tone="bad" icon={TriangleAlert} text={`The last build failed: ${failure}`} />}
      {notice && (
        <div role="status" className={styles.notice}>
          <p>{notice}</p>
          <IconButton size="xs" icon={X} label="Dismiss" onClick={() => setNotice(undefined)} />
        </div>
      )}
      {build.hasWebBuild ? (
        <Preview project={project} hidden={hidden} />
      ) : (
        <Empty icon={Gamepad2} title={building ? `${ai} is building your game…` : "Nothing to play yet"}>
          {building
            ? "Follow along in the chat. A first build usually takes a few minutes."
            : `Ask in the chat to build it: ${ai} writes the game, plays it to check it, and it appears here.`}
        </Empty>
      )}
    </section>
  );
}

function failed(error: unknown): { ok: false; error: string } {
  return { ok: false, error: plainError(error) };
}

/** What there is to say about the build that is shown: the first that holds. */
function ToolbarText({ project, onUpdate }: { project: ProjectState; onUpdate(): void }) {
  const { build, contentChanged, contentUpdate } = project;
  if (build.state === "building") {
    return (
      <span className={styles.text}>
        {build.hasWebBuild && "Changes in progress in the chat: this is the last finished version."}
      </span>
    );
  }
  if (contentUpdate.state === "updating") {
    return (
      <span className={styles.text}>
        <Spinner />
        Updating the game…
      </span>
    );
  }
  if (contentChanged && build.hasWebBuild && build.hasCode) {
    return (
      <span className={styles.text}>
        <Button
          size="sm"
          variant="primary"
          title="Puts the new data, levels and art into the game and reloads it, without writing its code again. Changes to how the game works: ask in the chat."
          onClick={onUpdate}
        >
          Update game <span className={styles.free}>· free</span>
        </Button>
      </span>
    );
  }
  if (!build.controls) return <span className={styles.text} />;
  return (
    <span className={styles.text} title={build.controls}>
      Controls: <span className={styles.controls}>{build.controls}</span>
    </span>
  );
}

/** A build that never says that it has started is taken as started after this time on screen. */
const START_LIMIT_MS = 12_000;

/** The last web build, in a frame of its own. */
function Preview({ project, hidden }: { project: ProjectState; hidden: boolean }) {
  const { run, pausable, asked } = usePlay();
  const { id, design } = project;
  const { version } = project.build;
  const [started, setStarted] = useState(false);
  /** It is loaded when it is first looked at. */
  const [seen, setSeen] = useState(!hidden);
  const frame = useRef<HTMLIFrameElement>(null);
  const stopped = run === "stopped";
  const frozen = hidden || run === "paused";
  /** Where the user was when they asked for the game. */
  const askedAt = useRef<Element>(null);
  if (!hidden && !seen) setSeen(true);

  // Before the frame is replaced, or the message of the new build would be heard as the old one's.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each build starts anew
  useLayoutEffect(() => {
    setStarted(false);
    playControls.setPausable(false);
    if (stopped) return;
    const onMessage = ({ source, data }: MessageEvent) => {
      if (!frame.current || source !== frame.current.contentWindow) return;
      if (data?.type === "plumora:started") {
        playControls.setPausable(data.pause === true);
        setStarted(true);
      } else if (data?.type === "plumora:leave" && document.activeElement === frame.current) {
        // As if the key had been pressed on the frame: it leads on from there.
        const key = { key: "F6", shiftKey: data.back === true, bubbles: true };
        frame.current.dispatchEvent(new KeyboardEvent("keydown", key));
      }
    };
    addEventListener("message", onMessage);
    return () => removeEventListener("message", onMessage);
  }, [version, stopped]);

  useEffect(() => {
    if (started || stopped || hidden) return; // hidden, it stands still and can't start
    const timer = setTimeout(() => setStarted(true), START_LIMIT_MS);
    return () => clearTimeout(timer);
  }, [started, stopped, hidden]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a game that was stopped is asked for anew
  useEffect(() => {
    if (!frozen) askedAt.current = document.activeElement;
  }, [frozen, stopped]);

  useEffect(() => {
    if (!started) return;
    const type = frozen ? "plumora:pause" : "plumora:resume";
    if (pausable) frame.current?.contentWindow?.postMessage({ type }, "*");
    const { activeElement, body } = document;
    const isFree = activeElement === body || (activeElement === askedAt.current && !activeElement?.matches(WRITING));
    if (!frozen && isFree) frame.current?.focus(); // who plays needs the keys there
  }, [started, pausable, frozen]);

  useEffect(() => {
    if (asked > 0) frame.current?.focus(); // one that is only now on its way takes the keys once it has started
  }, [asked]);

  const isUpdating = project.contentUpdate.state === "updating";
  useEffect(() => {
    if (isUpdating) takeOver(frame.current); // "Update game" has just gone, and one plays on
  }, [isUpdating]);

  useKeysMeanwhile(frame, started);
  const hasKeys = useHasKeys(frame);

  if (stopped) {
    return (
      <Empty icon={Square} title="The game is stopped">
        <p>Play starts it again from the beginning.</p>
        <Button variant="primary" icon={Play} className={styles.again} onClick={playControls.play}>
          Play
        </Button>
      </Empty>
    );
  }
  const { width, height } = scaleOf(design).viewport;
  return (
    <div className={styles.stage}>
      {seen && (
        <iframe
          key={version}
          ref={frame}
          title="Game preview"
          tabIndex={started ? 0 : -1}
          data-keys={hasKeys || undefined}
          allow="autoplay; fullscreen; gamepad"
          src={`${gameFile(id, "play/")}?v=${version}`}
          className={styles.frame}
          style={{ aspectRatio: `${width} / ${height}`, width: `min(100cqw, 100cqh * ${width / height})` }}
        />
      )}
      {!started && (
        <div className={styles.cover}>
          <Spinner />
          Loading the game…
        </div>
      )}
      {started && run === "paused" && (
        <button type="button" title="Resume the game" className={styles.paused} onClick={playControls.play}>
          Paused: click to resume
        </button>
      )}
    </div>
  );
}

/**
 * A game takes the keyboard as soon as it starts. Whoever is somewhere else at that moment keeps it: it can take a while to
 * load, and a new build can come while they tell the partner about the next one.
 */
function useKeysMeanwhile(frame: { current: HTMLIFrameElement | null }, started: boolean): void {
  useEffect(() => {
    if (started) return;
    let back: ReturnType<typeof setTimeout> | undefined;
    let left: HTMLElement | undefined;
    const giveBack = () => {
      clearTimeout(back);
      if (document.activeElement === frame.current) left?.focus({ preventScroll: true });
      left = undefined;
    };
    const onLeave = ({ target }: FocusEvent) => {
      clearTimeout(back); // on a busy computer it still waits to lead to where they were before
      left = target as HTMLElement;
      back = setTimeout(giveBack);
    };
    document.addEventListener("focusout", onLeave);
    return () => {
      document.removeEventListener("focusout", onLeave);
      giveBack(); // not later: the game has started, and may be given the keys now
    };
  }, [frame, started]);
}

/** Whether the keys go to the game. The browser's `:focus` doesn't tell that of a frame: the page around it is left. */
function useHasKeys(frame: { current: HTMLIFrameElement | null }): boolean {
  const [hasKeys, setHasKeys] = useState(false);
  useEffect(() => {
    const over = new AbortController();
    const look = (focused: EventTarget | null) => setHasKeys(focused !== null && focused === frame.current);
    addEventListener("blur", () => look(document.activeElement), { signal: over.signal });
    addEventListener("focus", ({ target }) => look(target), { signal: over.signal, capture: true });
    return () => over.abort();
  }, [frame]);
  return hasKeys;
}
