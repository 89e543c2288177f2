/*
 * Cuts art again from the pictures an object already has and tells how it went in one notice.
 * `recut` does the work for some objects or for all, and the button calls it for the whole game
 * and shows that it is running.
 */
import { Scissors } from "lucide-react";
import { useState } from "react";
import type { RecutAnswer } from "../../shared/art.ts";
import { PaidButton } from "../kit/buttons.tsx";
import { lookForLostPictures } from "../kit/pictures/picture.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { say, sayWhy } from "../window/telling.ts";
import { because, counted, figures } from "../window/words.ts";

/** "Cut 11 of 12; Wolf couldn't be cut: its picture is gone." */
function recutNotice({ cut, failed }: RecutAnswer): string {
  const [first] = failed;
  if (!first) return `Cut the art of ${counted(cut, "object")} again.`;
  // Only the first failure is named and explained. With three it reads "Wolf and 2 others",
  // followed by the error of Wolf.
  const others = failed.length > 1 ? ` and ${counted(failed.length - 1, "other")}` : "";
  return because(
    `Cut ${figures(cut)} of ${figures(cut + failed.length)}; ${first.name}${others} couldn't be cut`,
    first.error,
  );
}

/** Cuts art again from the pictures that are there, of some objects or of all. */
export async function recut(gameId: string, ids?: string[]): Promise<void> {
  try {
    const answer = await plumora.project.recut(gameId, ids);
    lookForLostPictures();
    say(recutNotice(answer), answer.failed.length > 0 ? "warn" : "good");
  } catch (error) {
    sayWhy("The art couldn't be cut again", error);
  }
}

export function RecutButton() {
  const { id } = useBlueprint();
  const [isCutting, setCutting] = useState(false);
  const hasArt = useBlueprintState(({ project }) => project.design.board.some(({ image }) => image));
  // Stays below the hooks, since React needs the same hooks to run in each render.
  if (!hasArt) return null;
  return (
    <PaidButton
      variant="ghost"
      icon={Scissors}
      label={isCutting ? "Re-cutting…" : "Re-cut all art"}
      price="free"
      title="Cuts every object's art again from the pictures it has, with the latest clean-up: free, nothing is redrawn"
      onPay={async () => {
        setCutting(true);
        // A failed call is caught and told inside `recut`, so the label is set back then too.
        await recut(id);
        setCutting(false);
      }}
    />
  );
}
