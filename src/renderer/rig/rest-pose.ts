/** Changes to where a rig's parts are at rest, which every animation starts from. */
import type { Rig } from "../../shared/design/records/rig.ts";
import type { RigPart } from "../../shared/design/records/rig-part.ts";
import { round2, round4 } from "../../shared/numbers.ts";
import type { Point } from "../../shared/pictures/raster.ts";
import { channelsAt } from "../../shared/rig/channels.ts";
import { partWidth } from "../../shared/rig/limbs.ts";
import { composeRig, type PartState } from "../../shared/rig/pose.ts";
import { pivotOf } from "./posing.ts";

/** The rest pose, hidden parts too. */
export function restStates(rig: Rig): PartState[] {
  const channels = channelsAt(rig, undefined, 0);
  return composeRig(rig, new Map([...channels].map(([name, own]) => [name, { ...own, show: true }])));
}

export function withPart(rig: Rig, name: string, change: (part: RigPart) => RigPart): Rig {
  return { ...rig, parts: rig.parts.map((part) => (part.name === name ? change(part) : part)) };
}

/** A way across the rig, as a part sees it that is posed like this; without one, as it is. */
export function inSpaceOf(
  states: readonly PartState[],
  name: string | undefined,
  dx: number,
  dy: number,
): [number, number] {
  const state = states.find((one) => one.name === name);
  if (!state) return [dx, dy];
  const [a, b, c, d] = state.m;
  const det = a * d - b * c || 1;
  return [(d * dx - c * dy) / det, (-b * dx + a * dy) / det];
}

const moved = (part: RigPart, dx: number, dy: number): RigPart => ({
  ...part,
  at: { x: round2(part.at.x + dx), y: round2(part.at.y + dy) },
});

export function movePart(rig: Rig, name: string, dx: number, dy: number): Rig {
  const states = restStates(rig);
  return withPart(rig, name, (part) => moved(part, ...inSpaceOf(states, part.parent, dx, dy)));
}

/** A rig's sockets, those of a part elsewhere on it: each is measured from its part's pivot. */
function socketsOf({ sockets }: Rig, name: string, change: (place: Point) => Point): Rig["sockets"] {
  return sockets.map((socket) => {
    const { x, y } = change(socket);
    return socket.part === name ? { ...socket, x: round2(x), y: round2(y) } : socket;
  });
}

/** Moves the point that a part turns about. Its picture stays where it is, and so does all that it carries. */
export function movePivot(rig: Rig, name: string, dx: number, dy: number): Rig {
  const part = rig.parts.find((one) => one.name === name);
  if (!part) return rig;
  const states = restStates(rig);
  const [ox, oy] = inSpaceOf(states, name, dx, dy);
  const [px, py] = inSpaceOf(states, part.parent, dx, dy);
  const pivot = { x: round4(part.pivot.x + ox / partWidth(rig, part)), y: round4(part.pivot.y + oy / part.height) };
  return {
    ...rig,
    sockets: socketsOf(rig, name, ({ x, y }) => ({ x: x - ox, y: y - oy })),
    parts: rig.parts.map((one) => {
      if (one === part) return { ...moved(part, px, py), pivot };
      return one.parent === name ? moved(one, -ox, -oy) : one;
    }),
  };
}

/** Makes a part larger about its pivot. What it carries stays at the same place of its picture. */
export function scalePart(rig: Rig, name: string, factor: number): Rig {
  const size = (value: number) => Math.max(1, round2(value * factor));
  return {
    ...rig,
    sockets: socketsOf(rig, name, ({ x, y }) => ({ x: x * factor, y: y * factor })),
    parts: rig.parts.map((part) => {
      if (part.parent === name)
        return { ...part, at: { x: round2(part.at.x * factor), y: round2(part.at.y * factor) } };
      if (part.name !== name) return part;
      return {
        ...part,
        height: size(part.height),
        ...(part.width !== undefined && { width: size(part.width) }),
      };
    }),
  };
}

/** Gives a part a width of its own; 0 gives it back its picture's. */
export function stretchPart(rig: Rig, name: string, width: number): Rig {
  return withPart(rig, name, ({ width: _, ...part }) => (width > 0 ? { ...part, width: round2(width) } : part));
}

/** Hangs a part from another one, or with "" from the feet. It keeps its place and its angle. */
export function reparent(rig: Rig, name: string, to: string): Rig {
  const states = restStates(rig);
  const [x, y] = pivotOf(states, name) ?? [0, 0];
  const [px, py] = pivotOf(states, to) ?? [0, 0];
  const [dx, dy] = inSpaceOf(states, to || undefined, x - px, y - py);
  const angleOf = (from: string | undefined) => {
    const [a, b] = states.find((state) => state.name === from)?.m ?? [1, 0];
    return (Math.atan2(b, a) * 180) / Math.PI;
  };
  return withPart(rig, name, ({ parent, turn = 0, pin, ...part }) => {
    // A pinned part doesn't turn with what it hangs from.
    const before = pin ? 0 : angleOf(parent);
    const after = pin && to ? 0 : angleOf(to);
    const next = round2(((((turn + before - after + 180) % 360) + 360) % 360) - 180);
    return {
      ...part,
      at: { x: round2(dx), y: round2(dy) },
      ...(Math.abs(next) > 0.01 && { turn: next }),
      ...(to && { parent: to, ...(pin !== undefined && { pin }) }),
    };
  });
}

/** Whether a part can hang from another one without hanging from itself in the end. */
export function canHangFrom({ parts }: Pick<Rig, "parts">, name: string, from: string): boolean {
  const met = new Set<string>();
  for (let above: string | undefined = from; above && !met.has(above); ) {
    if (above === name) return false;
    met.add(above);
    above = parts.find((part) => part.name === above)?.parent;
  }
  return true;
}
