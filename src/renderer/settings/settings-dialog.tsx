/*
 * Puts the settings that hold across games into one dialog, with a button that leads over to the
 * setup check. The connection status is read in one place and handed to both the AI section and
 * the app list, so the two can't show different states. The folder block reads its path through
 * useSettings and keeps its own busy and error state.
 */
import { useEffect, useState } from "react";
import type { McpStatus } from "../../shared/ai-apps.ts";
import { Button } from "../kit/buttons.tsx";
import { openSetup } from "../window/dialogs.ts";
import { followSettings, useSettings } from "../window/settings.ts";
import { plainError } from "../window/words.ts";
import { AboutSection } from "./about.tsx";
import { AccountSections } from "./account.tsx";
import { AiSection } from "./ai.tsx";
import { ConnectApps } from "./connect-apps.tsx";
import { Block, Dialog } from "./dialog.tsx";
import styles from "./settings-dialog.module.css";

/** Everything that the user sets for all games. */
export function SettingsDialog({ onClose }: { onClose(): void }) {
  const mcp = useMcpStatus();
  return (
    <Dialog
      title="Settings"
      width={620}
      closesOnEscape={false}
      onClose={onClose}
      footer={
        <>
          <Button
            size="sm"
            className={styles.check}
            title="What Plumora Engine needs on this computer: the game engine, your AI, art and the games folder"
            onClick={openSetup}
          >
            Check setup…
          </Button>
          <Button variant="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <AccountSections />
      <AiSection mcp={mcp} />
      <ConnectApps mcp={mcp} />
      <GamesFolder />
      <AboutSection />
    </Dialog>
  );
}

/** The studio's connection for AIs, as the main process told it last. */
function useMcpStatus(): McpStatus | undefined {
  const [status, setStatus] = useState<McpStatus>();
  // What onMcpStatus returns goes to React as the cleanup, so the subscription ends with the
  // dialog. The status is undefined until an answer or a push has come.
  useEffect(() => {
    plumora.mcp.info().then(setStatus, () => {}); // its next news comes by itself
    return plumora.onMcpStatus(setStatus);
  }, []);
  return status;
}

function GamesFolder() {
  const { projectsDir } = useSettings();
  const [choosing, setChoosing] = useState(false);
  const [problem, setProblem] = useState<string>();

  // The answer goes through followSettings and not into local state, as the path shown comes from
  // useSettings. The catch swallows the error, so the busy flag is cleared after a failure too.
  async function choose(): Promise<void> {
    setChoosing(true);
    setProblem(undefined);
    try {
      followSettings(await plumora.settings.chooseProjectsDir());
    } catch (error) {
      setProblem(plainError(error));
    }
    setChoosing(false);
  }

  return (
    <Block title="Projects folder">
      <div className={styles.folder}>
        <code>{projectsDir}</code>
        <Button size="sm" busy={choosing} disabled={choosing} onClick={choose}>
          Change…
        </Button>
      </div>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
    </Block>
  );
}
