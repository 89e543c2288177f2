const mac = /mac/i.test(navigator.platform);
const windows = /^win/i.test(navigator.platform);

export const TRASH = windows ? "Recycle Bin" : "Trash";
export const FOLDER = mac ? "Show in Finder" : windows ? "Show in Explorer" : "Show in folder";
/** The key that shortcuts are held with, as their labels name it. */
export const MOD = mac ? "⌘" : "Ctrl+";
