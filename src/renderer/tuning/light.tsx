/*
 * Lets the user switch an object's light on or off and adjust it, with a glowing preview above the
 * controls. A control calls `set`, which shows the change at once and holds it in a ref; `send`
 * later merges what is held into the newest stored light and saves it through `useUpdate`. What is
 * shown comes from local state until the stored light changes after a save, then from the object
 * again. `cleanLight` runs on both paths, so the preview and the record obey the same ranges.
 */
import { Lightbulb } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { LightSpec } from "../../shared/design/records/traits.ts";
import { clamp, round4 } from "../../shared/numbers.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { Checkbox } from "../kit/fields/choices.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { keepUnsaved } from "../window/saving.ts";
import { say } from "../window/telling.ts";
import { counted } from "../window/words.ts";
import { cutSrc } from "./hands.tsx";
import styles from "./light.module.css";
import { useUpdate } from "./use-object.ts";

/**
 * Fills in what a partial light leaves out, and is what the checkbox starts from when the object
 * has no light stored.
 */
const LIGHT_DEFAULT: LightSpec = { color: "#ffd9a0", radius: 4, energy: 1, flicker: 0, shadow: false };

/**
 * The sliders take these limits as attributes and `cleanLight` rounds and clamps by them, so a
 * slider doesn't rest on a value that saving would move.
 */
const RANGES = {
  radius: { min: 0.5, max: 40, step: 0.5 },
  energy: { min: 0, max: 4, step: 0.05 },
  flicker: { min: 0, max: 1, step: 0.05 },
} as const;
type Slider = keyof typeof RANGES;

/** A light as it is stored: every value in its range and on its step. */
export function cleanLight(light: Partial<LightSpec>): LightSpec {
  // Rounds to the nearest step, then clamps: a radius of 0.74 is 1.48 steps, so 1 step, so 0.5.
  // `round4` removes the float noise of the multiplication, as 3 * 0.05 gives 0.15000000000000002.
  // NaN gets past `??` and ends at the minimum, not at the default.
  const number = (name: Slider) => {
    const { min, max, step } = RANGES[name];
    const value = round4(Math.round((light[name] ?? LIGHT_DEFAULT[name]) / step) * step);
    return Number.isFinite(value) ? clamp(value, min, max) : min;
  };
  const color = light.color ?? "";
  return {
    color: /^#[0-9a-f]{6}$/i.test(color) ? color.toLowerCase() : LIGHT_DEFAULT.color,
    radius: number("radius"),
    energy: number("energy"),
    flicker: number("flicker"),
    shadow: Boolean(light.shadow),
  };
}

/**
 * How long the controls must rest before a change is sent without a release or a blur.
 */
const SETTLE_MS = 400;

/**
 * What the card shows in place of the stored light; a null `light` means switched off. Objects of
 * this type are compared by identity, so each change needs a new one.
 */
type Shown = {
  light: LightSpec | null;
  /** What was stored when it was saved: once something else is, that holds. Until then the user's own does. */
  over?: LightSpec | undefined;
  isSaved?: true;
};

type Waiting = {
  mine: Shown;
  /** What of it the user has set: the rest stays as it is by then. */
  changes: Partial<LightSpec>;
  timer: ReturnType<typeof setTimeout>;
  safe(): void;
};

/**
 * The light as the user is setting it. A drag becomes one edit, once it is over or rests; whatever closes the page or the
 * window sends it first.
 */
function useLight({ id, light: stored }: BoardNode) {
  const { save } = useUpdate(id);
  const [shown, setShown] = useState<Shown>();
  const waiting = useRef<Waiting>(undefined);
  // `send` outlives the render that it began in, so after its await it reads the stored light from
  // here and not from its closure.
  const newestStored = useRef(stored);
  newestStored.current = stored;

  async function send(): Promise<string | undefined> {
    const next = waiting.current;
    if (!next) return undefined;
    clearTimeout(next.timer);
    // Emptied before the await: a second call then finds nothing to send, and a change made during
    // the save starts a waiting entry of its own.
    waiting.current = undefined;
    let { light } = next.mine;
    // Fields that the user left alone come from the newest stored light. If the radius was dragged
    // to 6 while the energy became 2 elsewhere, both are kept. A null light stays null, which
    // switches it off. The result is assigned to the outer variable so that the card goes on
    // showing exactly what was sent.
    const refusal = await save((newest) => {
      light &&= cleanLight({ ...light, ...newest.light, ...next.changes });
      return { light };
    });
    next.safe();
    if (refusal) say(refusal, "warn");
    // After a refusal nothing local is kept, so the card falls back to the stored light.
    const saved: Shown | undefined = refusal ? undefined : { light, over: newestStored.current, isSaved: true };
    setShown((now) => (now === next.mine ? saved : now)); // the user may have gone on meanwhile
    return refusal;
  }
  // The timer, the `keepUnsaved` callback and the unmount cleanup are made in one render and run
  // in a later one; through this ref they reach the latest `send`.
  const newest = useRef(send);
  newest.current = send;
  useEffect(() => () => void newest.current(), []);

  const isShown = shown && (!shown.isSaved || shown.over === stored);
  const light = isShown ? shown.light : stored ? cleanLight(stored) : null;

  function set(changes: Partial<LightSpec> | null, isOver = false): void {
    const before = waiting.current;
    // Each change restarts the wait, and the earlier changes are carried into the new entry, so a
    // radius and a colour set within 400 ms become one edit. The `safe` callback is carried over
    // too, which keeps it to one `keepUnsaved` call per waiting edit.
    clearTimeout(before?.timer);
    const mine = { light: changes && cleanLight({ ...light, ...changes }) };
    waiting.current = {
      mine,
      changes: { ...before?.changes, ...changes },
      timer: setTimeout(() => newest.current(), SETTLE_MS),
      safe: before?.safe ?? keepUnsaved(() => newest.current()),
    };
    setShown(mine);
    // The entry is already in the ref here, so `send` finds it and clears its timer.
    if (isOver) void send();
  }

  return { light, set, send: () => void newest.current() };
}

/** What has a light can lose it, whatever it is. */
export function takesLight(object: BoardNode): boolean {
  return object.light !== undefined || (formatOf(object) !== "background" && object.kind !== "ui");
}

/** The light that every placement of the object gives off. */
export function Light({ object }: { object: BoardNode }) {
  const { light, set, send } = useLight(object);
  const readOnly = useReadOnly();

  // Dragging calls `set` many times; releasing the pointer or key, or leaving the slider, sends
  // the result. These can follow one another, as `send` does nothing when no change waits.
  const slider = (name: Slider, label: string, shown: string) => (
    <label className={styles.slider}>
      <span>
        {label} <output>{shown}</output>
      </span>
      <input
        type="range"
        {...RANGES[name]}
        disabled={readOnly}
        value={light?.[name]}
        onChange={({ target }) => set({ [name]: target.valueAsNumber })}
        onPointerUp={send}
        onKeyUp={send}
        onBlur={send}
      />
    </label>
  );

  return (
    <div className={styles.card}>
      <header>
        <Lightbulb />
        Light
        <span className={styles.note}>every placement glows; levels can override it</span>
        <Checkbox
          label="Gives off light"
          checked={light !== null}
          onChange={(on) => set(on ? (object.light ?? LIGHT_DEFAULT) : null, true)}
        />
      </header>
      {light && (
        <>
          <Glow light={light} object={object} />
          <div className={styles.controls}>
            <label className={styles.slider}>
              <span>Colour</span>
              <input
                type="color"
                disabled={readOnly}
                value={light.color}
                onChange={({ target }) => set({ color: target.value })}
                onBlur={send}
              />
            </label>
            {slider("radius", "Radius", counted(light.radius, "cell"))}
            {slider("energy", "Energy", light.energy.toFixed(2))}
            {slider("flicker", "Flicker", light.flicker === 0 ? "steady" : `${Math.round(100 * light.flicker)}%`)}
          </div>
          <Checkbox
            label="Casts shadows (walls and solid objects block it)"
            checked={light.shadow}
            onChange={(shadow) => set({ shadow }, true)}
          />
        </>
      )}
    </div>
  );
}

const CELL_PX = 10;

function Glow({ light, object }: { light: LightSpec; object: BoardNode }) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const { color, radius, energy, flicker, shadow } = light;
  const [dim, setDim] = useState(0);
  // Picks a new dimming every 90 ms: a flicker of 0.4 takes away between 0.1 and 0.3 of the
  // strength. Starting from 0 brings a light that no longer flickers back to full.
  useEffect(() => {
    setDim(0);
    if (flicker === 0 || matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    const timer = setInterval(() => setDim(flicker * (0.25 + 0.5 * Math.random())), 90);
    return () => clearInterval(timer);
  }, [flicker]);

  const reach = clamp(CELL_PX * radius, 1, 400);
  // An energy of 2 already gives full strength and higher ones are capped, so the preview of an
  // energy of 4 dims visibly only once `dim` passes 0.5.
  const strength = clamp((energy / 2) * (1 - dim), 0, 1);
  // Appends the opacity as two hex digits, which needs the #rrggbb form that `cleanLight` ensures.
  // At strength 0.5 a share of 1 gives 128, so "80". Without the padding a 0 would add one digit
  // and make the colour invalid.
  const shine = (share: number) =>
    `${color}${Math.round(255 * strength * share)
      .toString(16)
      .padStart(2, "0")}`;
  const src = cutSrc(gameId, object);
  return (
    <div className={styles.glow} title={`Radius ${counted(radius, "cell")}; the grid is one cell`}>
      {src && <Picture src={src} alt="" data-pixel={isPixelObject(design, object) || undefined} />}
      <span
        style={{
          background: `radial-gradient(circle ${reach}px at 50% 55%, ${shine(1)}, ${shine(0.45)} 45%, ${shine(0)})`,
        }}
      />
      {shadow && <small>shadows on</small>}
    </div>
  );
}
