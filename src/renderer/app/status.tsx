import { Cloud, CloudOff, TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { AccountSync } from "../../shared/account.ts";
import type { GodotStatus } from "../../shared/games.ts";
import { formatCost } from "../../shared/planning/prices.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { Spinner } from "../kit/labels.tsx";
import { setupReport } from "../settings/setup-state.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { openSetup } from "../window/dialogs.ts";
import { useSettings } from "../window/settings.ts";
import { say } from "../window/telling.ts";
import styles from "./status.module.css";

/** The line under the studio: what runs, what went wrong, and what the game has cost so far. */
export function StatusBar() {
  const { showGame } = useBlueprint();
  const { state } = useBlueprintState(({ project }) => project.build);
  const costUsd = useBlueprintState(({ project }) => project.costUsd);
  useSettings(); // the cost is in credits for whoever has an account
  const cost = formatCost(costUsd);
  return (
    <footer className={styles.bar}>
      <EngineState />
      {state === "building" && (
        <span className={styles.item}>
          <span className={styles.dot} />
          Building
        </span>
      )}
      {state === "failed" && (
        <Button
          size="xs"
          variant="danger"
          icon={TriangleAlert}
          title="Open the game to see what went wrong"
          onClick={() => showGame(true)}
        >
          Build failed
        </Button>
      )}
      <Interrupted />
      <KeptCopies />
      <SetupProblems />
      <span
        className={styles.cost}
        title={`Used on this game so far: ${cost} (pictures and animations; your AI runs on your own plan)`}
      >
        Used so far: {cost}
      </span>
    </footer>
  );
}

function EngineState() {
  const [engine, setEngine] = useState<GodotStatus>();
  useEffect(() => {
    plumora.godot.status().then(setEngine, () => {}); // its next news comes by itself
    return plumora.onGodotStatus(setEngine);
  }, []);
  if (!engine || (engine.ready && !engine.installing)) return null;
  const { installing, updating } = engine;
  const [text, title] = installing
    ? updating
      ? ["Updating engine", "Updating the game engine"]
      : ["Installing engine", "Installing the game engine"]
    : updating
      ? ["Engine update to download", "A new version of the game engine downloads on the next build"]
      : ["Engine not installed", "The game engine downloads the first time you build"];
  return (
    <span className={styles.item} title={title}>
      {installing && <Spinner />}
      {text}
    </span>
  );
}

/** Art jobs in whose middle the studio was closed. */
function Interrupted() {
  const jobs = useBlueprintState(({ project }) => project.interrupted);
  const [dismissed, setDismissed] = useState(false);
  if (dismissed || jobs.length === 0) return null;
  const names = jobs.map(({ name }) => name).join(", ");
  return (
    <span
      className={styles.item}
      data-tone="warn"
      title={`The app closed while it was making: ${names}. What they were making wasn't saved: make them again.`}
    >
      {jobs.length === 1 ? `${names}: art interrupted` : `${jobs.length} art jobs interrupted`}
      <IconButton size="xs" icon={X} label="Dismiss" onClick={() => setDismissed(true)} />
    </span>
  );
}

/** Files that the user had changed by hand, and that the studio had to write anew. */
function KeptCopies() {
  const copies = useBlueprintState(({ project }) => project.build.keptCopies) ?? [];
  const [dismissed, setDismissed] = useState(0);
  const news = copies.slice(dismissed);
  if (news.length === 0) return null;
  return (
    <span
      className={styles.item}
      data-tone="warn"
      title={`You had changed these files by hand, and the game's design has its own for them. Your copies, in the game's folder:\n${news.join("\n")}`}
    >
      {news.length === 1
        ? `Your own file is kept in ${news[0]}`
        : `${news.length} of your own files are kept in .plumora/kept`}
      <IconButton size="xs" icon={X} label="Dismiss" onClick={() => setDismissed(copies.length)} />
    </span>
  );
}

function SetupProblems() {
  const problems = useStore(setupReport, (report) => report?.problems ?? 0);
  if (problems === 0) return null;
  return (
    <Button
      size="xs"
      icon={TriangleAlert}
      title="Something Plumora Engine needs on this computer isn't working: open the setup check"
      onClick={openSetup}
    >
      Setup: {problems} to fix
    </Button>
  );
}

const SYNC_LABEL: Readonly<Record<AccountSync["state"], string>> = {
  synced: "In step",
  syncing: "Syncing…",
  offline: "Offline",
  signed_out: "Signed out",
  error: "Not in step",
};
const clock = new Intl.DateTimeFormat(undefined, { hour: "numeric", minute: "2-digit" });

/** Whether the copy in the user's account is up to date. */
export function AccountSyncBadge({ sync }: { sync: AccountSync }) {
  const { state, at } = sync;
  const isQuiet = state === "synced" || state === "syncing";
  const SyncIcon = isQuiet ? Cloud : CloudOff;
  const notes = state === "synced" ? sync.notes?.join(" ") : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each exchange has its own, though they may read the same
  useEffect(() => {
    if (notes) say(notes, "warn");
  }, [notes, at]);
  return (
    <span
      className={styles.item}
      data-tone={isQuiet ? undefined : "warn"}
      title={
        isQuiet
          ? `Kept in your Plumora account${at ? `, last in step at ${clock.format(new Date(at))}` : ""}.`
          : ("error" in sync && sync.error) || "Not in step with your account."
      }
    >
      <SyncIcon />
      {SYNC_LABEL[state]}
    </span>
  );
}
