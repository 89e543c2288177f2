import { useEffect, useEffectEvent } from "react";

/**
 * Hears every key in the window that nobody has used yet. Whoever uses one calls its `preventDefault`, and so keeps it
 * from the others.
 */
export function useKeys(onKey: (event: KeyboardEvent) => void): void {
  const hear = useEffectEvent(onKey);
  useEffect(() => {
    const listener = (event: KeyboardEvent) => {
      if (!event.defaultPrevented) hear(event);
    };
    // Not on the window: there the studio takes Ctrl+N and the like away from the browser, before any of our listeners.
    document.addEventListener("keydown", listener);
    return () => document.removeEventListener("keydown", listener);
  }, []);
}
