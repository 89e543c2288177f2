import { expect, test } from "vitest";
import { Style } from "../design/records/style.ts";
import { picture } from "../edits/testing/small-game.ts";
import { lookFrame, shotsByRank } from "./look-in-use.ts";

test("pictures are fitted to the newest pinned screenshot, else to the look's level if that is a reference", () => {
  const shots = [
    { kind: "ui", image: picture("ui") },
    { kind: "level" },
    { kind: "title", image: picture("title") },
    { kind: "level", image: picture("level") },
  ];
  const look = {
    snapshots: [{ id: "snap_1", name: "Candlelit", createdAt: "2024-01-01T00:00:00.000Z", shots }],
    snapshot: "snap_1",
    references: [picture("level")],
  };
  const moodboard = [
    { id: "pin_1", image: picture("old"), frame: true },
    { id: "pin_2", image: picture("new"), frame: true },
    { id: "pin_3", image: picture("mood") },
  ];
  expect(lookFrame(Style.parse({ ...look, moodboard }))?.id).toBe("new");
  expect(lookFrame(Style.parse(look))?.id).toBe("level");
  expect(lookFrame(Style.parse({ ...look, references: [] }))).toBeNull();
  expect(lookFrame(Style.parse({ ...look, snapshot: "gone" }))).toBeNull();
  const drawn = Style.parse(look).snapshots[0]?.shots ?? [];
  expect(shotsByRank(drawn).map(({ id }) => id)).toEqual(["level", "title", "ui"]);
});
