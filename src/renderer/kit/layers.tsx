import { createContext, type ReactNode, useContext, useEffect, useEffectEvent, useLayoutEffect, useState } from "react";

/** Something that lies over the page: a popover, a menu, a dialog. */
type OpenLayer = {
  /** What had the focus when it opened, and the layer on which that stood. */
  opener: Element | null;
  under: OpenLayer | undefined;
};

/** All that is open, from the lowest up. Whoever asks about focus or keys has the answer from here. */
const stack: OpenLayer[] = [];
const LayerContext = createContext<OpenLayer | undefined>(undefined);

/**
 * Stands around the content of everything that opens over the page, for as long as it is open. Escape closes the highest
 * one only, and none when the key has already done something, such as leaving a field. When it goes, the focus goes back
 * to what opened it, or to what had opened that when it is gone too, as the row of a menu is by then.
 */
export function Layer({ onClose, children }: { onClose(): void; children: ReactNode }) {
  // Taken before the content is there: a field in it may take the focus as soon as it appears.
  const [layer] = useState<OpenLayer>(() => ({ opener: document.activeElement, under: stack.at(-1) }));
  useLayoutEffect(() => {
    stack.push(layer);
    return () => {
      stack.splice(stack.indexOf(layer), 1);
      queueMicrotask(() => giveBackFocus(layer)); // by then what opens in its place is there
    };
  }, [layer]);
  return (
    <LayerContext value={layer}>
      <LayerKeys onClose={onClose} />
      {children}
    </LayerContext>
  );
}

function LayerKeys({ onClose }: { onClose(): void }) {
  useKeys((event) => {
    // Where the focus goes round, it rests for a frame: a Tab that comes so soon would walk on into the page below.
    const goesRound = event.key === "Tab" && document.activeElement?.matches("[data-base-ui-focus-guard]");
    if (event.key !== "Escape" && !goesRound) return;
    event.preventDefault();
    if (!goesRound) onClose();
  });
  return null;
}

function giveBackFocus(closed: OpenLayer): void {
  const hasMoved = document.activeElement !== document.body || stack.at(-1)?.under === closed;
  if (hasMoved) return;
  let layer: OpenLayer | undefined = closed;
  while (layer && !layer.opener?.isConnected) layer = layer.under;
  const opener = layer?.opener as HTMLElement | undefined;
  opener?.focus({ preventScroll: true });
  // Base UI takes what is in a panel out of Tab's way when the focus leaves it, and puts it back only when the focus comes
  // from somewhere: from what has gone it comes from nowhere.
  opener?.dispatchEvent(new FocusEvent("focusin", { bubbles: true, relatedTarget: document.body }));
}

/**
 * Hears every key in the window that nobody has used yet, unless something lies over the place where this is called:
 * under a dialog a page hears nothing. Whoever uses a key calls its `preventDefault`, and so keeps it from the others.
 */
export function useKeys(onKey: (event: KeyboardEvent) => void): void {
  const layer = useContext(LayerContext);
  const hear = useEffectEvent(onKey);
  useEffect(() => {
    const listener = (event: KeyboardEvent) => {
      // A key that belongs to an input method is no command.
      if (!event.defaultPrevented && !event.isComposing && stack.at(-1) === layer) hear(event);
    };
    // Not on the window: there the studio takes Ctrl+N and the like away from the browser, before any of our listeners.
    document.addEventListener("keydown", listener);
    return () => document.removeEventListener("keydown", listener);
  }, [layer]);
}

/** Matches what the user writes in. */
export const WRITING = "input, textarea, [contenteditable]";

/** A key's letter or digit; by its place where it has none of ours, as on Greek, Arabic and French keyboards. */
export function keyName({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
  return (/^[a-z0-9]$/i.test(key) ? key : code.replace(/^(Key|Digit)/, "")).toLowerCase();
}

/** Whether nothing lies over the place where this is called: for what is done to the whole window and is no key, a paste. */
export function useIsOnTop(): () => boolean {
  const layer = useContext(LayerContext);
  return () => stack.at(-1) === layer;
}
