/*
 * Registers the bridge's handlers for setup, updates and reports. A request's arguments pass
 * through the readers in brackets, and the handler gets what those return; a reader that throws
 * keeps its handler from running, and the page gets a failure. The handlers for the channel, crash
 * reports and shared chats await the change before they answer through tellSettings.
 */
import type { Deps } from "../app/deps.ts";
import { chooseFolder } from "../desktop/system.ts";
import { moveGames, suggestedFolder } from "../setup/games-folder.ts";
import { setupReport } from "../setup/setup-check.ts";
import { text } from "./arguments.ts";
import { tellSettings } from "./settings.ts";

/**
 * Anything but a real true counts as off, also "true", 1 or a missing argument.
 */
const isOn = (on: unknown) => on === true;

/** All that looks after the studio itself: what it needs on this computer, its versions, and reports to its makers. */
export function registerUpkeep(deps: Deps): void {
  const { bridge, settings, updates, reports, quit } = deps;

  bridge.handle("setup:report", [isOn], (recheck) => setupReport(deps, recheck === true));
  bridge.handle("setup:seen", [], () => settings.setSetupSeen());
  bridge.handle("setup:chooseMoveTarget", [], () =>
    chooseFolder({ title: "Where to keep your games", from: suggestedFolder() }),
  );
  bridge.handle("setup:moveGames", [folder], (target) => moveGames(deps, target));

  bridge.handle("updates:status", [], () => updates.statusForPage());
  bridge.handle("updates:check", [], () => updates.check());
  bridge.handle("updates:install", [], async () => {
    // In any other state the request is answered and nothing happens.
    if (updates.status.state === "ready") await quit({ andStartAgain: true });
  });
  bridge.handle("updates:dismissWhatsNew", [], () => updates.setWhatsNew(undefined));
  // An unknown or missing channel becomes stable instead of failing the request.
  bridge.handle("updates:setChannel", [(channel) => (channel === "beta" ? "beta" : "stable")], async (channel) => {
    await settings.setUpdateChannel(channel);
    // Not awaited, so the answer with the settings doesn't wait until the change of channel is
    // done.
    void updates.changeChannel();
    return tellSettings(deps);
  });

  bridge.handle(
    "reports:crash",
    [(message) => (typeof message === "string" ? message : "unknown"), anyText],
    (message, detail) => {
      const error = Object.assign(new Error(message), { name: "WindowError" });
      void reports.crash("window", error, detail);
    },
  );
  bridge.handle("reports:problem", [(message) => anyText(message) ?? ""], (message) => reports.problem(message));
  bridge.handle("reports:setCrashReports", [isOn], async (on) => {
    await settings.setCrashReports(on);
    return tellSettings(deps);
  });
  bridge.handle("reports:setShareChats", [isOn], async (on) => {
    await settings.setShareChats(on);
    return tellSettings(deps);
  });
}

/**
 * This and folder are constants declared below their use, so registerUpkeep can run once the
 * module has loaded, not while it loads.
 */
const anyText = (value: unknown) => (typeof value === "string" ? value : undefined);

/**
 * Blank text such as "  " is refused as well, before moveGames could get it.
 */
const folder = (value: unknown) => {
  const path = text("a folder")(value);
  if (path.trim() === "") throw new Error("expected a folder");
  return path;
};
