import { Popover as Base } from "@base-ui/react/popover";
import { type ComponentProps, type ReactElement, type ReactNode, type SyntheticEvent, useId, useState } from "react";
import { classes } from "../classes.ts";
import { moveInMenu } from "./menu.tsx";
import styles from "./popover.module.css";
import { useTopmost } from "./topmost.ts";

export type PopoverProps = {
  /** Draws the control that opens the panel: a button that takes over all the props. */
  trigger(props: ComponentProps<"button">, open: boolean): ReactElement;
  /** The panel's content; as a function it is given what closes the panel. */
  children: ReactNode | ((close: () => void) => ReactNode);
  open?: boolean;
  onOpenChange?(open: boolean): void;
  align?: "start" | "end";
  width?: number;
  className?: string;
};

/** A floating panel at the control that opens it. */
export function Popover({
  trigger,
  children,
  open: openOutside,
  onOpenChange,
  align = "start",
  width = 260,
  className,
}: PopoverProps) {
  const [openInside, setOpenInside] = useState(false);
  const open = openOutside ?? openInside;
  const setOpen = (next: boolean) => {
    setOpenInside(next);
    onOpenChange?.(next);
  };
  const follows = useTopmost(open);
  const control = useId();
  return (
    <Base.Root
      open={open}
      onOpenChange={(next, change) => {
        if (follows(change)) setOpen(next);
      }}
      modal="trap-focus" // without it the panel would outlive a drag that begins outside
    >
      <Base.Trigger id={control} render={(props, state) => trigger(props, state.open)} />
      <Base.Portal className={styles.layer}>
        <Base.Positioner
          align={align}
          sideOffset={6}
          positionMethod="fixed"
          collisionPadding={8}
          collisionAvoidance={{ side: "flip", align: "shift", fallbackAxisSide: "none" }}
          disableAnchorTracking
        >
          <Base.Popup
            aria-labelledby={control}
            className={classes(styles.panel, className)}
            style={{ width }}
            onKeyDown={moveInMenu}
            onPointerDown={stay}
            onMouseDown={stay}
            onClick={stay}
          >
            {typeof children === "function" ? children(() => setOpen(false)) : children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

/** The panel's owner, such as a card that opens when it is clicked, doesn't hear the presses inside the panel. */
function stay(event: SyntheticEvent): void {
  event.stopPropagation();
}
