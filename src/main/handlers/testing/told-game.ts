/*
 * Derives one design from the small game when the module loads. The character mara gets a bio,
 * looks and three panels, the others are marked storyOnly, and each lore entry gets a description.
 * An added creature takes its remaining fields from the first lore entry, so it needs an id and
 * key of its own. The result passes through settleDesign.
 */
import type { Design } from "../../../shared/design/design.ts";
import { settleDesign } from "../../../shared/design/frozen.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";

/**
 * Serves as mara's bio, as her Backstory and as the end of the gull's Behaviour, so a change here
 * alters all three.
 */
const LONG = "She has kept the light since her father was lost at sea, and she speaks little and means all of it.";

/** The small game with its Story written, so that nothing holds back what is made from it. */
export const toldGame: Design = settleDesign({
  ...smallGame,
  characters: smallGame.characters.map((character) =>
    character.key === "mara"
      ? {
          ...character,
          bio: LONG,
          looks: "A tall woman in oilskin.",
          panels: [
            { id: "p_1", kind: "fields", title: "Details", rows: [{ label: "Goal", value: "Keep the light" }] },
            { id: "p_2", kind: "bars", title: "Personality", bars: [{ low: "Shy", high: "Bold", value: 90 }] },
            { id: "p_3", kind: "text", title: "Backstory", body: LONG },
          ],
        }
      : { ...character, storyOnly: true },
  ),
  lore: [
    ...smallGame.lore.map((entry) => ({ ...entry, description: "A town on a cliff above a hungry sea." })),
    {
      ...(smallGame.lore[0] as Design["lore"][number]),
      id: "lo_gull",
      key: "grey_gull",
      name: "Grey Gull",
      kind: "creature",
      description: "A gull the size of a dog that the storm has driven mad; it defends the rocks where its young died.",
      looks: "Grey, torn feathers.",
      panels: [{ id: "p_4", kind: "text", title: "Behaviour", body: `It circles, then dives. ${LONG}` }],
    },
  ],
});
