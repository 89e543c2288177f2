/*
 * Mounts one scene of overlays at a time on an otherwise empty page, for a test that works through
 * `window.stage`. `show` picks the scene by its name in `SCENES`, hands it the given props and
 * puts the window's overlays beside it. What the scenes' handlers are told goes to `stage.heard`
 * in the order it happens, and each `show` starts that list afresh.
 */
import { type ReactNode, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../base.css";
import { confirm, type PlanAsk } from "../../window/telling.ts";
import { Button } from "../buttons.tsx";
import { TextInput } from "../fields/text-fields.tsx";
import { MenuItem } from "../overlays/menu.tsx";
import { Modal, PointMenu, Popover, type PopoverProps } from "../overlays/panels.tsx";
import { WindowOverlays } from "../overlays/telling.tsx";
import { ViewerHost, viewImages } from "../pictures/viewer.tsx";

const root = createRoot(document.body);

/** Overlays on an otherwise empty page, and what their owners heard. */
const stage = {
  heard: [] as string[],
  // The answer is noted only when the promise of `confirm` resolves, so after `ask` has returned:
  // a request titled "Delete" that gets a yes adds "Delete true".
  ask(request: PlanAsk): void {
    flushSync(() => void confirm(request).then((yes) => stage.heard.push(`${request.title} ${yes}`)));
  },
  show(name: keyof typeof SCENES, props: object = {}): void {
    stage.heard = [];
    // The scenes take different props, and the cast drops their types: the compiler won't notice a
    // missing `left` or `src`.
    const Scene = SCENES[name] as (props: object) => ReactNode;
    flushSync(() =>
      root.render(
        <>
          <Scene key={Math.random()} {...props} />
          <WindowOverlays />
        </>,
      ),
    );
  },
};
Object.assign(window, { stage });

type PlacedProps = Pick<PopoverProps, "align" | "width"> & {
  left: number;
  top: number;
  height: number;
};

const SCENES = {
  /** A control 80 px wide and 20 px high, in a card that can be clicked itself. */
  Placed({ left, top, height, ...popover }: PlacedProps) {
    // React passes clicks up the component tree, even out of a portal, so one inside the popover
    // adds "card" too unless the popover stops it. The fixed position makes `left` and `top`
    // window coordinates, whatever the layout around the button.
    return (
      // biome-ignore lint/a11y: stands for any owner that hears clicks
      <div onClick={() => stage.heard.push("card")}>
        <Popover
          {...popover}
          trigger={(props) => (
            <button {...props} type="button" style={{ position: "fixed", left, top, width: 80, height: 20 }}>
              Open
            </button>
          )}
        >
          <div data-content style={{ height }} />
        </Popover>
      </div>
    );
  },

  // The second modal comes first in the markup but is opened later, from a menu within the first,
  // so the order of the markup isn't the order of opening. Both flags live here, so the second
  // stays when the menu that opened it is gone.
  Stacked() {
    const [first, setFirst] = useState(false);
    const [second, setSecond] = useState(false);
    return (
      <>
        <Button onClick={() => setFirst(true)}>First</Button>
        {second && (
          <Modal label="Second" width={200} onClose={() => setSecond(false)}>
            <TextInput value="inside" onSave={() => {}} />
          </Modal>
        )}
        {first && (
          <Modal label="First" onClose={() => setFirst(false)}>
            <TextInput value="old" autoFocus onSave={(text) => void stage.heard.push(text)} />
            <Popover trigger={(props) => <Button {...props}>More</Button>}>
              {(close) => (
                <MenuItem
                  label="Ask"
                  onClick={() => {
                    close();
                    setSecond(true);
                  }}
                />
              )}
            </Popover>
          </Modal>
        )}
      </>
    );
  },

  /** As a game's "More" on home. */
  More() {
    const [open, setOpen] = useState(false);
    return (
      <>
        <Button onClick={() => setOpen(true)}>More</Button>
        {open && (
          <PointMenu point={{ x: 300, y: 300 }} onClose={() => setOpen(false)}>
            <MenuItem label="Open" />
          </PointMenu>
        )}
      </>
    );
  },

  // Draws nothing of its own, which leaves the page to what `stage.ask` brings up.
  Questions: () => null,

  /** Rows that go once they are pressed, over something that hears presses. */
  Rows() {
    const [rows, setRows] = useState(["one", "two"]);
    return (
      <div style={{ height: 600 }} onPointerDown={() => stage.heard.push("beneath")}>
        <Popover trigger={(props) => <Button {...props}>Open</Button>}>
          {rows.map((row) => (
            <MenuItem
              key={row}
              label={row}
              onClick={() => {
                stage.heard.push(row);
                // Takes the pressed button off the page as a result of its own click: after "one",
                // just "two" is left in the open popover.
                setRows((left) => left.filter((one) => one !== row));
              }}
            />
          ))}
        </Popover>
      </div>
    );
  },

  Picture({ src }: { src: string }) {
    // React runs the effects of children first, so those of `ViewerHost` have run by the time the
    // picture is asked for.
    useEffect(() => viewImages([{ src }]), [src]);
    return <ViewerHost />;
  },

  Menu({ x, y }: { x: number; y: number }) {
    // Open from the start, so no click is needed first. Once closed, it takes another `show` to
    // bring it back.
    const [open, setOpen] = useState(true);
    return (
      <>
        {open && (
          <PointMenu point={{ x, y }} onClose={() => setOpen(false)}>
            <MenuItem label="Play" disabled="It isn't built yet" />
            <MenuItem label="Open" title="Design it" />
            <MenuItem label="Delete" />
          </PointMenu>
        )}
        <WindowOverlays />
      </>
    );
  },
};
