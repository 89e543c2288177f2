import { Popover as Base } from "@base-ui/react/popover";
import { type ReactNode, useEffect, useEffectEvent } from "react";
import { InMenu, moveInMenu } from "./menu.tsx";
import styles from "./popover.module.css";
import { useTopmost } from "./topmost.ts";

type PointMenuProps = {
  /** Where it opens, in window pixels. */
  point: { x: number; y: number };
  onClose(): void;
  width?: number;
  children: ReactNode;
};

/** A context menu: it opens at a point, and is open for as long as it is on the page. */
export function PointMenu({ point, onClose, width = 236, children }: PointMenuProps) {
  const follows = useTopmost(true);
  const close = useEffectEvent(onClose);
  useEffect(() => {
    const leave = () => close();
    window.addEventListener("blur", leave);
    window.addEventListener("resize", leave);
    return () => {
      window.removeEventListener("blur", leave);
      window.removeEventListener("resize", leave);
    };
  }, []);
  return (
    <Base.Root
      open
      onOpenChange={(_open, change) => {
        if (follows(change)) onClose();
      }}
      modal="trap-focus"
    >
      <Base.Portal className={styles.layer}>
        <Base.Positioner
          anchor={{ getBoundingClientRect: () => new DOMRect(point.x, point.y) }}
          align="start"
          positionMethod="fixed"
          collisionPadding={8}
          collisionAvoidance={{ side: "shift", align: "shift", fallbackAxisSide: "none" }}
          sticky
          disableAnchorTracking
        >
          <Base.Popup
            role="menu"
            className={styles.panel}
            style={{ width }}
            onKeyDown={moveInMenu}
            onContextMenu={(event) => event.preventDefault()}
          >
            <InMenu value={true}>{children}</InMenu>
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
