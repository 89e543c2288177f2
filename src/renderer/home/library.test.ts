import { expect, test } from "vitest";
import type { GameListing } from "../../shared/games.ts";
import { afterRemoving, libraryOf, shownGames } from "./library.ts";

function game(id: string, title: string, day: number, archived?: true): GameListing {
  return { id, title, updatedAt: `2026-03-0${day}T10:00:00.000Z`, hasGame: false, archived };
}

const idsOf = (games: readonly GameListing[]) => games.map(({ id }) => id).join(" ");

const games = [
  game("level10", "Level 10", 1),
  game("blank", "  ", 2),
  game("eclair", "Éclair", 3),
  game("old", "level 2", 4),
  game("new", "Level 2", 5),
  game("zebra", "zebra", 6, true),
];

test.each([
  { query: "", sort: "recent", ids: "zebra new old eclair blank level10" },
  { query: "", sort: "name", ids: "eclair new old level10 blank zebra" },
  { query: " LEVEL ", sort: "name", ids: "new old level10" },
  { query: "eclair", sort: "name", ids: "eclair" },
  { query: "untitled", sort: "recent", ids: "blank" },
  { query: "nothing", sort: "recent", ids: "" },
] as const)("searching “$query” by $sort", ({ query, sort, ids }) => {
  expect(idsOf(shownGames(games, query, sort))).toBe(ids);
});

test("archived games stand apart, and are searched too", () => {
  const { shown, archived } = libraryOf(games, "e", "recent");
  expect([idsOf(shown), idsOf(archived)]).toEqual(["new old eclair blank level10", "zebra"]);
});

test("a removed game hands on to its neighbour", () => {
  const list = games.slice(0, 3);
  expect(afterRemoving(list, "blank")?.id).toBe("eclair");
  expect(afterRemoving(list, "eclair")?.id).toBe("blank");
  expect(afterRemoving(list.slice(0, 1), "level10")).toBeUndefined();
});
