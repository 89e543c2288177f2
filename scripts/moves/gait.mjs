import { keyed, smooth, swinging } from "./keys.mjs";

const atEase = keyed({})(0);

/**
 * A cycle of steps. It begins as the left foot lands, and the right leg and arm do the same half a cycle later.
 * `stride` is how far the ground goes by in a cycle; the planted foot goes with it from `lands`, for the share `planted`
 * of the cycle. `foot`, `sole`, `hand` and `elbow` are keys over the cycle, from 0 to 1, of the left side;
 * `body` gives the other channels from the phase.
 */
export function gait({ length, stride, planted, lands, out, foot, sole, hand, elbow, body }) {
  const stance = [];
  const steps = 12;
  for (let i = 0; i <= steps; i++) {
    const time = (planted * i) / steps;
    stance.push({ time, value: [out, 0, lands - stride * time] });
  }
  const curves = {
    foot: smooth([...stance, ...keysOf(foot)], 1),
    sole: smooth(keysOf(sole), 1),
    hand: swinging(keysOf(hand), 1),
    elbow: smooth(keysOf(elbow), 1),
  };
  return (frame) => {
    const phase = frame / length;
    const pose = { ...atEase, ...body(phase) };
    for (const [channel, at] of Object.entries(curves)) {
      pose[`${channel}_l`] = at(phase);
      pose[`${channel}_r`] = at(phase + 0.5);
    }
    return pose;
  };
}

const keysOf = (keys) =>
  Object.entries(keys)
    .map(([time, value]) => ({ time: Number(time), value }))
    .sort((a, b) => a.time - b.time);
