import type { Design } from "../design/design.ts";
import { byId, byKey } from "../design/lookup.ts";

/** What is being made, in words. Running jobs go by keys: "n_ab12cd:a_cd34ef:side" is one view of an object's animation. */
export function generatingName(design: Design, key: string): string {
  const { board, sounds, characters, lore, style } = design;
  const [first = "", second = "", third = ""] = key.split(":");
  const named = () => {
    switch (first) {
      case "cover":
        return "the cover";
      case "style":
        return "the game's screenshot";
      case "objects":
        return "the list of objects";
      case "sound":
        return byId(sounds).get(second)?.name;
      case "story":
        return (second === "character" ? byKey(characters).get(third) : byKey(lore).get(third))?.name;
      case "snapshot":
        return byId(style.snapshots).get(second)?.name;
      default:
        return byId(board).get(first)?.name;
    }
  };
  return named() ?? key;
}
