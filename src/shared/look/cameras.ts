import type { Camera } from "../design/records/style.ts";

export type CameraInfo = {
  label: string;
  blurb: string;
  /** How the game is seen, as image prompts say it after "a". */
  prompt: string;
  /** How a sprite faces when it has no facing of its own. */
  facing: string;
};

export const CAMERAS: Readonly<Record<Camera, CameraInfo>> = {
  "top-down": {
    label: "Top-down",
    blurb: "Seen from above at a slight angle.",
    prompt:
      "top-down game in the classic straight three-quarter view: the floor seen from above on a square grid aligned with the screen, back walls seen face-on, not isometric, no diagonal angle",
    facing: "facing the camera (facing down the screen), seen from the front and slightly above",
  },
  side: {
    label: "Side view",
    blurb: "Seen from the side, like a platformer.",
    prompt: "side-view game, everything seen from the side",
    facing: "facing right, seen in profile from the side",
  },
  isometric: {
    label: "Isometric",
    blurb: "A 45° diagonal view.",
    prompt: "isometric game seen from a 45 degree diagonal angle",
    facing: "facing down and to the right, seen from the isometric angle",
  },
  front: {
    label: "Front",
    blurb: "Subjects face the player: cards, fighters, visual novels.",
    prompt: "front-facing game (like a card game, a fighting game or a visual novel)",
    facing: "facing the viewer",
  },
};
