/*
 * Draws the style page: a board of pinned pictures that can be panned, zoomed, selected, moved,
 * noted and removed by pointer, keys and buttons. The pins come from the design in the blueprint
 * state, and changes go back through apply or save, after which the new design draws the board
 * again. Selection, the open note and the picker are local state, while pan and zoom live in a
 * store that the gestures, pins and zoom bar share. During a drag, the places from useGestures
 * cover those of the design.
 */
import { Grid3x3, ImagePlus, Images, Library, Trash2, Upload, ZoomIn } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import type { MoodPin, Snapshot } from "../../shared/design/records/style.ts";
import { gameFile } from "../../shared/games.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { Spinner } from "../kit/labels.tsx";
import { keyName, useKeys } from "../kit/layers.tsx";
import { Page } from "../kit/page.tsx";
import { pickImages, useFileDrop } from "../kit/pictures/picture-files.ts";
import { viewImages } from "../kit/pictures/viewer.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { mod } from "../window/platform.ts";
import { readStored, writeStored } from "../window/stored.ts";
import { say } from "../window/telling.ts";
import { MAX_ADD, picturesWord, TYPING, useAddPictures, usePastedPictures } from "./add-pictures.ts";
import { fitView, learnShapes, pinBox, toBoard, zoomAt } from "./board-view.ts";
import { changePins, useGestures } from "./gestures.ts";
import { LibraryPicker } from "./library-picker.tsx";
import styles from "./moodboard.module.css";
import { NoteEditor, Pin } from "./pin.tsx";
import { frameSize, useBoardView, ZOOM_STEP, ZoomBar } from "./zoom.tsx";

/**
 * Stored as "1" or "0". Anything else, also nothing stored yet, means that pins are placed freely.
 */
const SNAP_KEY = "plumora.moodboard.snap";
/**
 * How far an arrow key moves pins with Shift held, in the board's units. Without Shift it is 1.
 */
const STEP_BIG = 20;
/**
 * Directions as x and y, with y growing downwards. A key that isn't listed gives undefined, which
 * the key handler takes as "not an arrow".
 */
const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

export function StylePage() {
  const { select } = useBlueprint();
  // The effect doesn't use its value. A change of it makes the effect run again while the page
  // stays mounted.
  const visit = useBlueprintState(({ place }) => place.visit);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever goes somewhere, also to this page, has selected nothing
  useEffect(() => select([{ kind: "style", id: "style", label: "Style" }]), [select, visit]);
  return (
    <Page className={styles.page}>
      <Moodboard />
    </Page>
  );
}

/** The names of the looks that were drawn after a picture. */
function looksDrawnAfter(snapshots: readonly Snapshot[], image: string): string[] {
  // Matched by the id of the picture, not of the pin, since a snapshot's references hold pictures.
  return snapshots.filter(({ references }) => references.some(({ id }) => id === image)).map(({ name }) => name);
}

/**
 * The label of a pin, as props that are spread onto it. The order of the cases matters: the look
 * has a frame as well and must be caught before the earlier ones. The comparison by identity works
 * because the look is taken from the same list as the pins that are drawn.
 */
function tagOf(pin: MoodPin, look: MoodPin | undefined, snapshots: readonly Snapshot[]) {
  if (pin === look) {
    return {
      tag: "The game's look",
      tagTitle: "The game's screenshot: every picture is drawn to fit it",
      isLook: true,
    };
  }
  if (pin.frame) {
    return { tag: "Earlier look", tagTitle: "An earlier screenshot of the game: the newest one is the look" };
  }
  // One snapshot is named in the tag itself, as in "In Dusk". Three give "In 3 looks", with the
  // names in the title. Without any there is no tag.
  const names = looksDrawnAfter(snapshots, pin.image.id);
  if (names.length === 0) return undefined;
  return {
    tag: names.length === 1 ? `In ${names[0]}` : `In ${names.length} looks`,
    tagTitle: `Looks drawn after it: ${names.join(", ")}`,
  };
}

/** The pictures that the game is to look like, placed freely. */
function Moodboard() {
  // latest() gives the design at the time of the call. Code that runs after a wait uses it, as the
  // moodboard of its render may be old by then.
  const { id: gameId, latest, apply, save } = useBlueprint();
  const { moodboard, snapshots } = useBlueprintState(({ project }) => project.design.style);
  const readOnly = useReadOnly();
  const frame = useRef<HTMLDivElement>(null);
  const view = useBoardView(gameId, frame);
  const [snaps, setSnaps] = useState(() => readStored(SNAP_KEY) === "1");
  // Ids, not pins, so a selection holds while pins change. It may still name pins that have been
  // taken off, which is why the code below works with the filtered list.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  // The id of the pin whose note is being written, or undefined.
  const [noting, setNoting] = useState<string>();
  const [picking, setPicking] = useState(false);
  /** The keys go on at the board, unless the user is somewhere else by then. */
  function takeKeys(): void {
    // When the focused element is removed from the page, as a header button is when the selection
    // changes, the focus falls back to the body. Any other focused element, such as a text field,
    // keeps it.
    if (document.activeElement === document.body) frame.current?.focus({ preventScroll: true });
  }
  /** New pins that are to be in sight as soon as they are there. */
  const toShow = useRef<readonly string[]>([]);

  // In the order of the board, not of the clicks, and without pins that are gone.
  const selected = moodboard.filter(({ id }) => chosen.has(id));
  const isChosen = selected.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the header's buttons come and go with it, also the one that was pressed
  useEffect(() => {
    // Runs after the header has been drawn anew, when a pressed button that went away has already
    // lost the focus.
    if (chosen.size > 0) takeKeys();
  }, [chosen, isChosen]);
  // Once pictures are added they become the selection. Those with a place of their own leave the
  // view as it is, as the user chose where they go. The others are noted down so that the view can
  // be fitted to them.
  const { adding, room, addFiles, addFromLibrary } = useAddPictures(snaps, (pins, at) => {
    setChosen(new Set(pins));
    if (at) return;
    toShow.current = pins;
    showNew();
  });
  const gestures = useGestures({ view, snaps, chosen, setChosen, readOnly });

  // Reads the newest design because it also runs after learnShapes, when other pins may be there.
  const showAll = () => view.setState(fitView(latest().style.moodboard.map(pinBox), frameSize(frame.current)));
  const showNew = useEffectEvent(() => {
    // Ids that the board doesn't have yet drop out here, so the two lengths tell whether all have
    // arrived. With two of three there, it returns and the next change of the pins tries again.
    const pins = toShow.current.flatMap((id) => byId(moodboard).get(id) ?? []);
    if (pins.length === 0 || pins.length < toShow.current.length) return;
    // Emptied before the wait, or each later change of the pins would fit the view again and undo
    // the user's panning.
    toShow.current = [];
    void learnShapes(gameId, pins).then(showAll);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever there are other pins
  useEffect(() => showNew(), [moodboard]);

  async function remove(ids: readonly string[]): Promise<void> {
    // The ids are checked against the design that is passed in, not the one drawn, as a pin may
    // have gone meanwhile. If none is left, null is returned in place of an edit.
    const { ok } = await apply(({ style }) => {
      const there = ids.filter((id) => byId(style.moodboard).has(id));
      return there.length > 0 ? { type: "mood.unpin", ids: there } : null;
    });
    const puts = ids.length === 1 ? "puts it back" : "puts them back";
    if (ok && ids.length > 0) say(`Took ${picturesWord(ids.length)} off the board (${mod("Z")} ${puts}).`);
  }
  // Opens all pictures of the board, starting at the first selected one. The button and the Space
  // key both need a selection, so the index is found. An empty note falls through to the source
  // and then to a general title.
  const lookClosely = () =>
    viewImages(
      moodboard.map(({ image, note, source }) => ({
        src: gameFile(gameId, `images/${image.id}.png`),
        title: note || source || "Moodboard picture",
      })),
      moodboard.findIndex(({ id }) => chosen.has(id)),
    );
  // Passes no position, unlike a paste or a drop. Without any files nothing happens.
  const upload = async () => {
    const files = await pickImages(true);
    if (files.length > 0) await addFiles(files);
  };

  /** The same functions for as long as the board is open: a pin is drawn anew only when it changes itself. */
  const acts = useRef({ remove });
  // Remove is a new function in each render. The lasting onRemove below reaches it through this
  // ref, and so calls the newest one without changing itself.
  acts.current = { remove };
  const [pinActs] = useState(() => ({
    onNote: setNoting,
    onRemove: (pin: string) => void acts.current.remove([pin]),
  }));

  // The middle of the frame in its own pixels, not in board units: 400 and 300 for a frame of 800
  // by 600. Pass it through toBoard to get a place on the board.
  const centre = () => {
    const { w, h } = frameSize(frame.current);
    return { x: w / 2, y: h / 2 };
  };
  // The factor multiplies the zoom, so a step in and a step out are a number and its inverse.
  const zoom = (factor: number) => view.setState(zoomAt(view.getState(), factor, centre()));

  // Selects the neighbour of the first selected pin and brings it to the middle, going round at
  // both ends. Of four pins, 3 + 1 gives 4 % 4 = 0, the first, and 0 - 1 gives -1, which at()
  // reads as the last.
  function selectNext(step: 1 | -1): void {
    const at = moodboard.findIndex(({ id }) => chosen.has(id));
    // Without a selection the index is -1. A step forward then gives 0, the first pin, but a step
    // back would give -2, the last but one, hence the case of its own. An empty board gives
    // undefined.
    const next = moodboard.at(at < 0 && step < 0 ? -1 : (at + step) % moodboard.length);
    if (!next) return;
    setChosen(new Set([next.id]));
    const { x, y, w, h } = pinBox(next);
    const { zoom } = view.getState();
    const middle = centre();
    // A board point is shown at its coordinate times the zoom plus the view's offset, and this
    // solves for the offset. A pin with its centre at 200, 100 in a frame of 800 by 600 at zoom 2
    // gives x = 400 - 400 = 0 and y = 300 - 200 = 100. The zoom itself stays.
    view.setState({ x: middle.x - (x + w / 2) * zoom, y: middle.y - (y + h / 2) * zoom });
  }

  useKeys((event) => {
    const { key, target, shiftKey } = event;
    // The keys count only inside the board and not in a text field, where Delete and the arrows
    // belong to the text.
    const isHere = frame.current?.contains(target as Node) && !(target as Element).closest(TYPING);
    if (!isHere) return;
    const arrow = ARROWS[key];
    const ids = selected.map(({ id }) => id);
    // Must come before the check for modifiers, which leaves all other combinations to whoever
    // else handles them.
    if (keyName(event) === "a" && (event.ctrlKey || event.metaKey)) setChosen(new Set(moodboard.map(({ id }) => id)));
    else if (event.ctrlKey || event.metaKey || event.altKey) return;
    else if (key === "Escape") {
      // With nothing to give up, Escape is left alone and its default is not prevented.
      if (ids.length === 0 && noting === undefined) return;
      setChosen(new Set());
      setNoting(undefined);
    } else if (key === "PageDown" || key === "PageUp") selectNext(key === "PageDown" ? 1 : -1);
    else if (key === "+" || key === "-") zoom(key === "+" ? ZOOM_STEP : 1 / ZOOM_STEP);
    else if (ids.length === 0) return;
    // A button keeps the keys that press it.
    else if (key === " " && target === frame.current) lookClosely();
    else if (key === "Enter" && target === frame.current && !readOnly) setNoting(ids[0]);
    else if ((key === "Delete" || key === "Backspace") && !readOnly) void remove(ids);
    else if (arrow && !readOnly) {
      const step = shiftKey ? STEP_BIG : 1;
      // The step is added to where each pin is when the edit is made, not to where it was drawn,
      // so quick repeats of a held key add up. Shift and the left arrow give x - 20.
      void apply(changePins(ids, (pin) => ({ x: pin.x + step * arrow[0], y: pin.y + step * arrow[1] })));
    } else return;
    // Reached only by keys that did something here. The branches that return leave the browser its
    // own action.
    event.preventDefault();
  });
  // Pasted pictures have no pointer position, so they go to the middle of what is in sight at that
  // moment.
  usePastedPictures(frame, (files) => !readOnly && void addFiles(files, toBoard(view.getState(), centre())));
  const { isOver, drop } = useFileDrop(
    (files, { currentTarget, clientX, clientY }) => {
      // The pointer is given relative to the window. Taking off the frame's corner makes it
      // relative to the frame, which is what toBoard expects.
      const { left, top } = currentTarget.getBoundingClientRect();
      void addFiles(files, toBoard(view.getState(), { x: clientX - left, y: clientY - top }));
    },
    { disabled: readOnly },
  );

  // Several pins can have a frame, and the last in the list counts as the look. The others are
  // tagged as earlier ones.
  const look = moodboard.findLast(({ frame: isFrame }) => isFrame);
  // Undefined once the pin is taken off, so its editor goes with it even while the id is still
  // set.
  const noted = byId(moodboard).get(noting);
  const ways = <Ways onLibrary={() => setPicking(true)} onUpload={upload} />;
  // A place from a running drag wins over the design's. It stays until the design has followed, or
  // the pin would jump back for a moment on release. Spreading undefined changes nothing for the
  // other pins.
  const placeOf = (pin: MoodPin) => ({ x: pin.x, y: pin.y, w: pin.w, ...gestures.moving.get(pin.id) });
  return (
    <>
      <BoardHeader
        count={moodboard.length}
        selected={selected.length}
        onLook={lookClosely}
        onRemove={() => remove(selected.map(({ id }) => id))}
      >
        {ways}
      </BoardHeader>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a look of its own */}
      <div
        ref={frame}
        role="group"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it has keys of its own, which its description tells
        tabIndex={0}
        aria-label="Moodboard"
        aria-description="Page Down and Page Up select pictures, the arrows move them, Enter writes a note, Space looks closely, Delete takes them off, plus and minus zoom."
        className={styles.frame}
        data-over={isOver || undefined}
        {...gestures.bind}
        {...drop}
        onDragStart={(event) => event.preventDefault()} // after Ctrl+A the browser would drag the page's text, not the pin
        onDoubleClick={({ clientX, clientY }) => {
          if (readOnly) return;
          // A press captures the pointer for the frame, so the event's target can be the frame
          // instead of the pin. What lies under the point is looked up for that reason.
          const under = document.elementFromPoint(clientX, clientY);
          const pin = under?.closest<HTMLElement>("[data-pin]")?.dataset.pin;
          // Parts marked data-own, such as the empty board's panel, handle their clicks
          // themselves. Without this, a double click there would open the file choice as well.
          if (under?.closest("[data-own]")) return;
          if (pin) setNoting(pin);
          else if (moodboard.length === 0) void upload();
        }}
      >
        <div data-layer className={styles.layer}>
          {moodboard.map((pin) => (
            <Pin
              key={pin.id}
              projectId={gameId}
              pin={pin}
              {...placeOf(pin)}
              selected={chosen.has(pin.id)}
              noting={pin.id === noting}
              view={view}
              {...tagOf(pin, look, snapshots)}
              {...pinActs}
            />
          ))}
          {noted && (
            <NoteEditor
              key={noted.id}
              pin={noted}
              {...placeOf(noted)}
              onSave={(note) => save(changePins([noted.id], () => ({ note })))}
              onClose={() => {
                // Closes only its own note. If another pin's note has been opened meanwhile, that
                // one stays open.
                setNoting((open) => (open === noted.id ? undefined : open));
                takeKeys();
              }}
            />
          )}
          {gestures.band && (
            <div
              className={styles.band}
              style={{
                transform: `translate(${gestures.band.x}px, ${gestures.band.y}px)`,
                width: gestures.band.w,
                height: gestures.band.h,
              }}
            />
          )}
        </div>
        {moodboard.length === 0 && !adding && <EmptyBoard>{ways}</EmptyBoard>}
        {adding && (
          <span role="status" data-own className={styles.adding}>
            <Spinner /> Pinning…
          </span>
        )}
        {isOver && <span className={styles.drop}>Drop to pin them here</span>}
        {moodboard.length > 0 && !readOnly && (
          <p className={styles.hint}>
            Drag to move · corner to resize · double-click to note · drag empty space to pan · {mod("scroll")} to zoom ·
            Shift+drag to select · {mod("V")} to paste
          </p>
        )}
        <ZoomBar view={view} onZoom={zoom} onFit={showAll}>
          <IconButton
            icon={Grid3x3}
            label={snaps ? "Snapping to the grid (click to place freely)" : "Place freely (click to snap to the grid)"}
            active={snaps}
            onClick={() => {
              // Here snaps is still the old value also on the next line, so "0" is stored when
              // snapping was on.
              setSnaps(!snaps);
              writeStored(SNAP_KEY, snaps ? "0" : "1");
            }}
          />
        </ZoomBar>
      </div>
      {picking && (
        <LibraryPicker
          title="Pictures for the moodboard"
          hint="From the games you own: private, for the vibe; nothing goes in the game"
          max={Math.min(MAX_ADD, room())}
          onPick={(hits) => void addFromLibrary(hits)}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  );
}

/** How pictures are brought onto the board. */
function Ways({ onLibrary, onUpload }: { onLibrary(): void; onUpload(): void }) {
  // Neither button looks at read-only. BoardHeader and EmptyBoard both leave their children out in
  // that case.
  return (
    <>
      <Button size="sm" icon={Library} onClick={onLibrary}>
        From library
      </Button>
      <Button size="sm" variant="primary" icon={Upload} onClick={onUpload}>
        Upload
      </Button>
    </>
  );
}

/**
 * The header keeps no state of its own: both numbers come from the board and decide what it
 * offers.
 */
type BoardHeaderProps = {
  count: number;
  selected: number;
  onLook(): void;
  onRemove(): void;
  /** What it offers while nothing is selected. */
  children: ReactNode;
};

/**
 * Shows either the actions for the selection or the ways to add pictures, not both. In read-only
 * mode looking closely remains, while removing and adding go away.
 */
function BoardHeader({ count, selected, onLook, onRemove, children }: BoardHeaderProps) {
  const readOnly = useReadOnly();
  return (
    <header className={styles.header}>
      <Images />
      <h2>Moodboard</h2>
      <p>Pictures you like for the game's look: screenshots, art, photos. Every picture the game draws follows them.</p>
      {selected > 0 ? (
        <>
          <span>{picturesWord(selected)} selected</span>
          <Button size="sm" icon={ZoomIn} title="Look at it closely (Space)" onClick={onLook}>
            Look closely
          </Button>
          {!readOnly && (
            <Button size="sm" icon={Trash2} onClick={onRemove}>
              Remove
            </Button>
          )}
        </>
      ) : (
        <>
          {count > 0 && <span>{picturesWord(count)}</span>}
          {!readOnly && children}
        </>
      )}
    </header>
  );
}

/**
 * The data-own mark keeps the gestures off this panel: a press on it starts no pan and captures no
 * pointer, so its buttons get their clicks.
 */
function EmptyBoard({ children }: { children: ReactNode }) {
  const readOnly = useReadOnly();
  return (
    <div data-own className={styles.empty}>
      <ImagePlus />
      <h2>Drop pictures you like here</h2>
      <p>
        Screenshots of games you love, concept art, photos, colours. Place them anywhere: this board is the game's look,
        and every picture it draws follows it.
      </p>
      {!readOnly && (
        <>
          <div>{children}</div>
          <small>or paste one with {mod("V")}</small>
        </>
      )}
    </div>
  );
}
