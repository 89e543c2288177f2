/*
 * Builds a small, fixed game design for tests and picks single objects out of it by key. The
 * design goes through Design.parse, so callers get what that returns and not the bare literals
 * written here. Style and camera are the only parts a caller can vary; the objects are written out
 * the same for each call.
 */
import { Design } from "../../../shared/design/design.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Camera } from "../../../shared/design/records/style.ts";

/** Ten objects that have little in common, so that no sentence about all objects is true of them by chance. */
export function tavernGame(style: object = {}, camera: Camera = "side"): Design {
  // The id follows from the key, so "hero" gets "n_hero", and ids stay unique as long as no key is
  // used twice.
  const object = (key: string, fields: object) => ({ id: `n_${key}`, key, ...fields });
  // The caller's style is spread last, so it wins over the camera argument and replaces the
  // palette as a whole: a palette passed in keeps neither of the two colours.
  return Design.parse({
    version: 3,
    title: "The Last Tavern",
    style: { camera, palette: ["#20304a", "#e8c170"], ...style },
    board: [
      object("hero", { name: "Mira", kind: "character", imagePrompt: "A young innkeeper in a green apron" }),
      object("boss", {
        ...{ name: "Cellar King", kind: "creature", cells: 8.5 },
        imagePrompt: "An enormous toad (crowned, in rusty armour), with a beer barrel on its back",
      }),
      object("coin", { name: "Coin", kind: "item", cells: 0.5, imagePrompt: "A thick gold coin with a mug on it" }),
      object("door", {
        ...{ name: "Cellar door", kind: "tile", tiling: "piece", footprint: { w: 1, h: 2 } },
        imagePrompt: "An oak door with iron bands",
      }),
      object("floor", {
        ...{ name: "Plank floor", kind: "tile", tiling: "floor", footprint: { w: 3, h: 1 } },
        imagePrompt: "Worn oak planks.",
      }),
      object("torch", {
        name: "Wall torch",
        kind: "prop",
        cells: 1,
        imagePrompt: "A burning torch in an iron bracket",
      }),
      object("bat", {
        name: "Cellar bat",
        kind: "creature",
        cells: 0.75,
        imagePrompt: "A small purple bat, wings wide",
      }),
      object("sign", { name: "Shop sign", kind: "prop", imagePrompt: 'A hanging wooden sign that says "ALE"' }),
      object("sky", {
        ...{ name: "Night sky", kind: "environment", backdrop: { depth: "sky" } },
        imagePrompt: "A starry night sky over distant hills",
      }),
      object("button", { name: "Menu button", kind: "ui", imagePrompt: "A wooden plank with a brass edge" }),
    ],
  });
}

/**
 * Throws on an unknown key, so a mistyped one fails at once with its name and callers need no
 * check for undefined.
 */
export function objectOf({ board }: Design, key: string): BoardNode {
  const found = board.find((object) => object.key === key);
  if (!found) throw new Error(`no ${key}`);
  return found;
}
