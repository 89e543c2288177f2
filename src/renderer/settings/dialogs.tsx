import { useStore } from "zustand";
import { dialogs } from "../window/dialogs.ts";
import { PlansDialog } from "./plans-dialog.tsx";
import { SettingsDialog } from "./settings-dialog.tsx";
import { SetupDialog } from "./setup-dialog.tsx";

/** The window's own dialogs, each while it is open. */
export function Dialogs() {
  const { settings, setup, plans } = useStore(dialogs);
  return (
    <>
      {settings && <SettingsDialog onClose={() => dialogs.setState({ settings: false })} />}
      {setup && <SetupDialog onClose={() => dialogs.setState({ setup: false })} />}
      {plans && <PlansDialog tab={plans} onClose={() => dialogs.setState({ plans: null })} />}
    </>
  );
}
