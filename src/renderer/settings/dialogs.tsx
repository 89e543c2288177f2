import { useStore } from "zustand";
import { dialogs } from "../window/dialogs.ts";
import { PlansDialog } from "./plans-dialog.tsx";
import { SettingsDialog } from "./settings-dialog.tsx";
import { SetupDialog } from "./setup-dialog.tsx";
import { checkSetup } from "./setup-state.ts";

/** The user may have put right there what the notices on the pages say. */
function closeSettings(): void {
  dialogs.setState({ settings: false });
  checkSetup().catch(() => {}); // whoever opens the setup is told
}

/** The window's own dialogs, each while it is open. */
export function Dialogs() {
  const { settings, setup, plans } = useStore(dialogs);
  return (
    <>
      {settings && <SettingsDialog onClose={closeSettings} />}
      {setup && <SetupDialog onClose={() => dialogs.setState({ setup: false })} />}
      {plans && <PlansDialog tab={plans} onClose={() => dialogs.setState({ plans: null })} />}
    </>
  );
}
