import { useEffect, useRef } from "react";

const open: object[] = [];

/** What the component library tells of a change that it is about to make. */
type Change = {
  reason: string;
  event: Event;
  cancel(): void;
  allowPropagation(): void;
};

/**
 * Escape closes one thing at a time: of all open overlays, wherever their owners stand in the page, the one opened last,
 * and none when the key has already done something, such as leaving a field. The function answers whether an overlay is
 * to follow a change.
 */
export function useTopmost(isOpen: boolean): (change: Change) => boolean {
  const self = useRef({});
  useEffect(() => {
    if (!isOpen) return;
    const place = self.current;
    open.push(place);
    return () => void open.splice(open.indexOf(place), 1);
  }, [isOpen]);

  return ({ reason, event, cancel, allowPropagation }) => {
    if (reason !== "escape-key") return true;
    if (open.at(-1) === self.current && !event.defaultPrevented) return true;
    cancel(); // or the library would mark the key as used, and the overlay that it is for would leave it alone
    allowPropagation();
    return false;
  };
}
