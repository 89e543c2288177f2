/** How an object has to do with hands: a character's that are empty, an item's place in them. */
import { Hand } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, useEffect, useMemo, useRef, useState } from "react";
import { emptyHandedIn, formatOf, handsOf } from "../../shared/design/node-facts.ts";
import { spriteVersion } from "../../shared/design/records/image.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Grip, HeldUse } from "../../shared/design/records/traits.ts";
import { gameFile } from "../../shared/games.ts";
import { clamp, round2 } from "../../shared/numbers.ts";
import { detectGrip } from "../../shared/pictures/grip.ts";
import type { Raster } from "../../shared/pictures/raster.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { heldThing } from "../../shared/scale/report.ts";
import { capital } from "../../shared/words.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { Select } from "../kit/fields/choices.tsx";
import { Field } from "../kit/fields/text-fields.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import styles from "./hands.module.css";
import { useUpdate } from "./use-object.ts";

const USES = [
  { value: "", label: "Not held" },
  { value: "swing", label: "Swing (tools, swords)" },
  { value: "thrust", label: "Thrust (spears, daggers)" },
  { value: "aim", label: "Aim (guns, wands, bows)" },
  { value: "hold", label: "Hold (torches, lanterns)" },
  { value: "throw", label: "Throw (bombs, knives)" },
];

/** The cut-out that the game uses, if the object is a sprite that has one. */
export function cutSrc(gameId: string, object: BoardNode): string | undefined {
  const { image } = object;
  if (formatOf(object) !== "sprite" || !image?.sprite) return undefined;
  return gameFile(gameId, `images/${image.id}.cut.png?v=${spriteVersion(image.sprite)}`);
}

/** The pixels of a picture, once they are there. */
function usePixels(src: string | undefined): Raster | undefined {
  const [pixels, setPixels] = useState<Raster>();
  useEffect(() => {
    setPixels(undefined);
    if (!src) return;
    const picture = new Image();
    picture.onload = () => {
      const { naturalWidth: width, naturalHeight: height } = picture;
      const pen = new OffscreenCanvas(width, height).getContext("2d");
      pen?.drawImage(picture, 0, 0);
      const data = pen?.getImageData(0, 0, width, height).data;
      if (data) setPixels({ width, height, data: new Uint8Array(data.buffer) });
    };
    picture.src = src;
    return () => {
      picture.onload = null;
    };
  }, [src]);
  return pixels;
}

export function Hands({ object }: { object: BoardNode }) {
  const { update } = useUpdate(object.id);
  const readOnly = useReadOnly();
  const isEmpty = useBlueprintState(({ project }) => emptyHandedIn(project.design, object));
  if (formatOf(object) !== "sprite" || (object.kind !== "character" && object.kind !== "creature")) return null;
  const hands = handsOf(object);
  const found = object.image?.sprite?.hand !== undefined;
  const hint =
    hands === "drawn"
      ? "Whatever it holds is part of its art (a signature weapon that never changes)."
      : found
        ? "Its art is drawn empty-handed; the front hand was found, so the game draws whatever is selected there."
        : !isEmpty
          ? "Once an item of the game is held, its art is drawn empty-handed. Until then it's drawn as described."
          : "Its art is drawn empty-handed, with a hand marker the processing finds and paints out. Make (or remake) its image to find the hand.";
  return (
    <div className={styles.part}>
      <span className={styles.label}>Hands</span>
      <Segmented
        name="Hands"
        value={hands}
        disabled={readOnly}
        options={[
          { value: "empty", label: "Empty (game draws held items)" },
          { value: "drawn", label: "Drawn in" },
        ]}
        onChange={(picked) => picked !== hands && void update({ hands: picked })}
      />
      <p className={styles.hint}>{hint}</p>
    </div>
  );
}

export function Held({ object }: { object: BoardNode }) {
  const { id: gameId } = useBlueprint();
  const { update } = useUpdate(object.id);
  const isHeld = formatOf(object) === "sprite" && (object.kind === "item" || object.held !== undefined);
  const pixels = usePixels(isHeld ? cutSrc(gameId, object) : undefined);
  if (!isHeld) return null;
  return (
    <Field label="Held">
      <Select
        value={object.held ?? ""}
        options={USES}
        onChange={(picked) => {
          if (!picked) return void update({ held: null, grip: null });
          const held = HeldUse.parse(picked);
          return void update(({ grip }) => {
            const isPlaced = grip?.source === "user"; // by hand: that is kept
            return { held, ...(pixels && !isPlaced && { grip: detectGrip(pixels, held) }) };
          });
        }}
      />
    </Field>
  );
}

export function HeldGrip({ object }: { object: BoardNode }) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const { update } = useUpdate(object.id);
  const { held, image } = object;
  const isHeld = held !== undefined && formatOf(object) === "sprite";
  const src = isHeld ? cutSrc(gameId, object) : undefined;
  const pixels = usePixels(src);
  const detected = useMemo(() => pixels && held && detectGrip(pixels, held), [pixels, held]);
  if (!isHeld) return null;
  const grip = object.grip ?? detected;
  const isPlaced = object.grip?.source === "user";
  return (
    <div className={styles.part}>
      <span className={styles.label}>Grip</span>
      {src && image?.sprite && grip && (
        <GripEditor
          src={src}
          width={image.sprite.width}
          height={image.sprite.height}
          grip={grip}
          pixel={isPixelObject(design, object)}
          onChange={(change) => void update((live) => ({ grip: change(live.grip ?? grip) }))}
        />
      )}
      <p className={styles.hint}>
        {!image?.sprite
          ? "Draw its concept to find where it's held."
          : isPlaced
            ? "You placed the grip; it's kept when the art is resized (a new image finds it again). "
            : `The grip (hand) and tip (dot) were found on the art${readOnly ? "" : "; drag them to adjust"}.`}
        {isPlaced && detected && !readOnly && (
          <Button size="xs" onClick={() => void update({ grip: detected })}>
            Find again
          </Button>
        )}
      </p>
    </div>
  );
}

type GripEditorProps = {
  src: string;
  width: number;
  height: number;
  grip: Grip;
  pixel: boolean;
  onChange(change: (grip: Grip) => Grip): void;
};

type Handle = "grip" | "tip";
type Point = { x: number; y: number };
const HANDLES = [
  { id: "grip", label: "Grip: where the hand holds it" },
  { id: "tip", label: "Tip: the blade's point, the muzzle" },
] as const;
const ARROWS: Readonly<Record<string, [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

function GripEditor({ src, width, height, grip, pixel, onChange }: GripEditorProps) {
  const area = useRef<HTMLDivElement>(null);
  const readOnly = useReadOnly();
  const [dragged, setDragged] = useState<Point & { handle: Handle }>();
  const scale = Math.min(160 / width, 120 / height, pixel ? 8 : 2);
  const points = { grip: { x: grip.x, y: grip.y }, tip: { x: grip.tipX, y: grip.tipY } };
  if (dragged) points[dragged.handle] = dragged;

  const within = (x: number, y: number) => ({
    x: round2(clamp(x, 0, width)),
    y: round2(clamp(y, 0, height)),
  });
  function pointAt({ clientX, clientY }: PointerEvent) {
    const { left = 0, top = 0 } = area.current?.getBoundingClientRect() ?? {};
    return within((clientX - left) / scale, (clientY - top) / scale);
  }
  function move(handle: Handle, to: (from: Point) => Point): void {
    onChange((from) => {
      if (handle === "grip") return { ...from, ...to({ x: from.x, y: from.y }), source: "user" };
      const tip = to({ x: from.tipX, y: from.tipY });
      return { ...from, tipX: tip.x, tipY: tip.y, source: "user" };
    });
  }

  return (
    <div ref={area} className={styles.editor} style={{ width: width * scale, height: height * scale }}>
      <Picture src={src} alt="" data-pixel={pixel || undefined} />
      <svg viewBox={`0 0 ${width} ${height}`} aria-hidden="true">
        <line x1={points.grip.x} y1={points.grip.y} x2={points.tip.x} y2={points.tip.y} />
      </svg>
      {HANDLES.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          aria-label={label}
          title={label}
          data-handle={id}
          disabled={readOnly}
          style={{ left: points[id].x * scale, top: points[id].y * scale }}
          onPointerDown={(event) => {
            if (readOnly) return;
            event.currentTarget.setPointerCapture(event.pointerId);
            setDragged({ handle: id, ...pointAt(event) });
          }}
          onPointerMove={(event) => dragged && setDragged({ handle: id, ...pointAt(event) })}
          onPointerUp={() => {
            if (dragged) move(id, () => ({ x: dragged.x, y: dragged.y }));
            setDragged(undefined);
          }}
          onPointerCancel={() => setDragged(undefined)}
          onKeyDown={(event: KeyboardEvent) => {
            const [x, y] = ARROWS[event.key] ?? [];
            if (x === undefined || y === undefined) return;
            event.preventDefault();
            move(id, (from) => within(from.x + x, from.y + y));
          }}
        >
          {id === "grip" && <Hand />}
        </button>
      ))}
    </div>
  );
}

/** For a character that is drawn empty-handed, and described as holding something. */
export function HandsFixes({ object }: { object: BoardNode }) {
  const { apply } = useBlueprint();
  const { update } = useUpdate(object.id);
  const thing = heldThing(`${object.description}. ${object.imagePrompt}`);
  const name = thing && capital(thing);
  if (useReadOnly()) return null;
  return (
    <span className={styles.fixes}>
      <Button size="xs" onClick={() => void update({ hands: "drawn" })}>
        Draw it in hand
      </Button>
      {name && (
        <Button
          size="xs"
          onClick={() =>
            void apply(({ board }) => {
              const there = board.find((one) => one.name.trim().toLowerCase() === name.toLowerCase());
              if (there) return { type: "node.update", id: there.id, patch: { held: "hold" } };
              const node = { description: `Held by ${object.name}.`, imagePrompt: name, name: name.slice(0, 60) };
              return { type: "node.add", node: { ...node, kind: "item", held: "hold" } };
            })
          }
        >
          Make “{name}” a held item
        </Button>
      )}
    </span>
  );
}
