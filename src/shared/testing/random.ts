/** Gives a whole number from 0 to below the one given. */
export type Pick = (below: number) => number;

/** A seeded generator: the same seed gives the same numbers, so that a failure can be run again. */
export function numbers(seed: number): Pick {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}
