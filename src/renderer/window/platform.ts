/** The system that the window runs on, by Node's name for it. */
export const PLATFORM = /mac/i.test(navigator.platform)
  ? "darwin"
  : /^win/i.test(navigator.platform)
    ? "win32"
    : "linux";

export const TRASH = PLATFORM === "win32" ? "Recycle Bin" : "Trash";
export const FOLDER = { darwin: "Show in Finder", win32: "Show in Explorer", linux: "Show in folder" }[PLATFORM];
/** The key that shortcuts are held with, as their labels name it. */
export const MOD = PLATFORM === "darwin" ? "⌘" : "Ctrl+";

/** A shortcut as its label writes it: "⌘Z", "⌘+scroll", "Ctrl+Z". */
export function mod(key: string): string {
  return PLATFORM === "darwin" && key.length > 1 ? `${MOD}+${key}` : `${MOD}${key}`;
}

export function modShift(key: string): string {
  return PLATFORM === "darwin" ? `⇧${MOD}${key}` : `${MOD}Shift+${key}`;
}
