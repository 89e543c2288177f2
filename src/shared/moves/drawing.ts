/** The most frames that are drawn in one strip; a longer animation is drawn in two. */
export const STRIP_FRAMES = 8;

/** The strips that an animation is drawn in, `to` being one past a strip's last frame. */
export function animationStrips(frames: number): { from: number; to: number }[] {
  const count = Math.max(1, Math.round(frames));
  if (count <= STRIP_FRAMES) return [{ from: 0, to: count }];
  return [
    { from: 0, to: STRIP_FRAMES },
    { from: STRIP_FRAMES, to: count },
  ];
}

const FACING_WORDS: readonly [RegExp, string][] = [
  [/(?:^|[_\-\s])(?:up|back|north)$/i, "facing away from the camera (moving up the screen), seen from behind"],
  [/(?:^|[_\-\s])(?:down|front|south)$/i, "facing the camera (moving down the screen)"],
  [/(?:^|[_\-\s])(?:left|west)$/i, "facing left, seen in profile"],
  [/(?:^|[_\-\s])(?:right|side|east)$/i, "facing right, seen in profile"],
];

/** The image prompt's words for the way that an animation's name says it faces. */
export function facingFromName(name: string): string | undefined {
  return FACING_WORDS.find(([ending]) => ending.test(name))?.[1];
}
