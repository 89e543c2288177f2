import { Dialog } from "@base-ui/react/dialog";
import { Popover as Base } from "@base-ui/react/popover";
import {
  type ComponentProps,
  type ReactElement,
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from "react";
import { classes } from "../classes.ts";
import { Layer } from "../layers.tsx";
import { isPressedAgain } from "../presses.ts";
import { InMenu, moveInMenu } from "./menu.tsx";
import styles from "./panels.module.css";

/** What the component library tells of a change that it is about to make. */
type Change = { reason: string; event: Event; cancel(): void; allowPropagation(): void };

/** Escape is the layers' business: the library would close what isn't on top, and use the key up for the others. */
export function isOurs(change: Change): boolean {
  if (change.reason !== "escape-key") return false;
  change.cancel();
  change.allowPropagation();
  return true;
}

type ModalProps = {
  /** What the dialog is called. */
  label: string;
  onClose(): void;
  /** Off for one that holds more than an Escape should throw away. */
  closesOnEscape?: boolean;
  width?: number;
  /** Nothing in it has the focus at first: for one that begins with something to read. */
  startsUnfocused?: boolean;
  className?: string;
  children: ReactNode;
};

/** A dialog over the dimmed window, for as long as it is on the page. Its content provides what closes it. */
export function Modal({
  label,
  onClose,
  closesOnEscape = true,
  width = 440,
  startsUnfocused,
  className,
  children,
}: ModalProps) {
  const dialog = useRef<HTMLDivElement>(null);
  return (
    <Layer onClose={() => closesOnEscape && onClose()}>
      <Dialog.Root
        open
        onOpenChange={(_open, change) => {
          if (!isOurs(change)) onClose();
        }}
      >
        <Dialog.Portal className={styles.dialogLayer}>
          <Dialog.Backdrop className={styles.backdrop} />
          <Dialog.Popup
            ref={dialog}
            data-modal
            initialFocus={startsUnfocused ? dialog : undefined}
            aria-label={label}
            className={classes(styles.dialog, className)}
            style={{ width }}
            finalFocus={false}
          >
            {children}
          </Dialog.Popup>
        </Dialog.Portal>
      </Dialog.Root>
    </Layer>
  );
}

export type PopoverProps = {
  /** Draws the control that opens the panel: a button that takes over all the props. */
  trigger(props: ComponentProps<"button">, open: boolean): ReactElement;
  /** The panel's content; as a function it is given what closes the panel. */
  children: ReactNode | ((close: () => void) => ReactNode);
  open?: boolean;
  onOpenChange?(open: boolean): void;
  align?: "start" | "end";
  width?: number;
  /** Nothing in it has the focus at first: for a panel whose first button does more than choose. */
  startsUnfocused?: boolean;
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
  startsUnfocused,
  className,
}: PopoverProps) {
  const panel = useRef<HTMLDivElement>(null);
  const [openInside, setOpenInside] = useState(false);
  const open = openOutside ?? openInside;
  const setOpen = (next: boolean) => {
    setOpenInside(next);
    onOpenChange?.(next);
  };
  const close = () => setOpen(false);
  const control = useId();
  return (
    <Base.Root
      open={open}
      onOpenChange={(next, change) => {
        if (!isOurs(change)) setOpen(next);
      }}
      modal="trap-focus" // without it the panel would outlive a drag that begins outside
    >
      <Base.Trigger id={control} render={(props, state) => trigger(props, state.open)} />
      {open && (
        <Layer onClose={close}>
          <Base.Portal className={styles.popoverLayer}>
            <Base.Positioner
              align={align}
              sideOffset={6}
              positionMethod="fixed"
              collisionPadding={8}
              collisionAvoidance={{ side: "flip", align: "shift", fallbackAxisSide: "none" }}
              disableAnchorTracking
            >
              <Base.Popup
                ref={panel}
                initialFocus={startsUnfocused ? panel : undefined}
                aria-labelledby={control}
                className={classes(styles.popover, className)}
                style={{ width }}
                finalFocus={false}
                onKeyDown={moveInMenu}
                onPointerDown={stay}
                onMouseDown={stay}
                onClick={stay}
              >
                {typeof children === "function" ? children(close) : children}
              </Base.Popup>
            </Base.Positioner>
          </Base.Portal>
        </Layer>
      )}
    </Base.Root>
  );
}

/** The panel's owner, such as a card that opens when it is clicked, doesn't hear the presses inside the panel. */
function stay(event: SyntheticEvent): void {
  event.stopPropagation();
}

type PointMenuProps = {
  /** Where it opens, in window pixels. */
  point: { x: number; y: number };
  onClose(): void;
  width?: number;
  children: ReactNode;
};

/** A context menu: it opens at a point, and is open for as long as it is on the page. */
export function PointMenu({ point, onClose, width = 236, children }: PointMenuProps) {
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
    <Layer onClose={onClose}>
      <Base.Root
        open
        onOpenChange={(_open, change) => {
          if (!isOurs(change) && !isPressedAgain(change.event)) onClose();
        }}
        modal="trap-focus"
      >
        <Base.Portal className={styles.popoverLayer}>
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
              className={styles.popover}
              style={{ width }}
              finalFocus={false}
              onKeyDown={moveInMenu}
              onContextMenu={(event) => event.preventDefault()}
            >
              <InMenu value={true}>{children}</InMenu>
            </Base.Popup>
          </Base.Positioner>
        </Base.Portal>
      </Base.Root>
    </Layer>
  );
}
