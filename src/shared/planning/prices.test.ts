/*
 * Checks what pictures, clips and sounds are priced at, how amounts are worded in cents or
 * credits, and how `estimate` adds them up for a job. The expected numbers are written out, so a
 * changed price constant shows up here in several tests. Wording and some prices depend on
 * settings that the price module holds for everyone; tests switch them midway, and a hook puts
 * them back after each one. The estimates run on small made-up games whose objects are addressed
 * by ids such as "n_fox".
 */
import { afterEach, expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import { QUORVEL_HIGH, QUORVEL_MEDIUM } from "../paid-models.ts";
import { type EstimateJob, estimate, sheetChoice } from "./estimate.ts";
import {
  aboutPrice,
  artCall,
  artQuality,
  CREDIT_MARKUP,
  coverCents,
  DEFAULT_ART_LAB,
  formatCents,
  formatSpent,
  formatUsed,
  pricedText,
  priceMark,
  setArtLab,
  setPainterModel,
  showPricesInCredits,
  soundCents,
} from "./prices.ts";
import { board, cutPicture, frames, gameOf, object, thing } from "./testing/games.ts";

// Without arguments these go back to cents and to the default painter. The settings outlive a
// test, so one that ends in credits would otherwise change the wording in the next.
afterEach(() => {
  showPricesInCredits();
  setArtLab(DEFAULT_ART_LAB);
  setPainterModel();
});

// In cents the short form rounds, so 0.33 shows as "~0¢", while the long form never goes below a
// cent, even for 0. Credits round up after tripling: 4.2 × 3 = 12.6 gives 13. Only the short form
// turns to dollars, from 100 cents on.
test.each([
  [0, "free", "about a cent", "free", "about 1 credit"],
  [0.33, "~0¢", "about a cent", "~1 credit", "about 1 credit"],
  [4.2, "~4¢", "about 4 cents", "~13 credits", "about 13 credits"],
  [7.2, "~7¢", "about 7 cents", "~22 credits", "about 22 credits"],
  [10.5, "~11¢", "about 11 cents", "~32 credits", "about 32 credits"],
  [1000, "~$10.00", "about 1000 cents", "~3,000 credits", "about 3,000 credits"],
])("a price of %d cents", (cents, short, long, shortCredits, longCredits) => {
  expect([formatCents(cents), aboutPrice(cents)]).toEqual([short, long]);
  showPricesInCredits(CREDIT_MARKUP);
  expect([formatCents(cents), aboutPrice(cents)]).toEqual([shortCredits, longCredits]);
});

test("what was charged is told as the account counted it, without the markup of prices", () => {
  expect([0, 0.004, 0.25].map(formatUsed)).toEqual(["$0.00", "$0.004", "$0.25"]);
  expect(formatSpent(1.5)).toBe("$1.50 so far");
  showPricesInCredits(CREDIT_MARKUP);
  // Both ways lead to 13: $0.13 is 13 cents, a credit each, while the price of 4.2 cents is
  // tripled to 12.6 and rounded up.
  expect([formatUsed(0.13), formatSpent(0.13), formatCents(4.2)]).toEqual([
    "13 credits",
    "13 credits so far",
    "~13 credits",
  ]);
});

test("prices in texts are worded when the text is handed over", () => {
  // The last mark holds no number, so `pricedText` leaves it as it stands. The same string is
  // worded twice below, once for each setting, which shows that the mark itself keeps only cents.
  const text = `One is ${priceMark(0.22 * 1.5)}, one ${priceMark(4)}, none ⟨price:x⟩.`;
  expect(pricedText(text)).toBe("One is about a cent, one about 4 cents, none ⟨price:x⟩.");
  showPricesInCredits(CREDIT_MARKUP);
  expect(pricedText(text)).toContain("about 1 credit, one about 12 credits");
});

test("sounds, covers and the quality of pictures", () => {
  const cents = [{ kind: "sfx" }, { kind: "sfx", loop: true }, { kind: "ambience" }, { kind: "music" }] as const;
  // At 0.22 cents a second the first three come to 1.5, 10 and 20 seconds; music has a flat price.
  expect(cents.map((sound) => Number(soundCents(sound).toFixed(2)))).toEqual([0.33, 2.2, 4.4, 8]);
  // The default painter's cover has its own price of 22. The others are 3.2 pictures, rounded to a
  // tenth: 4.2 × 3.2 = 13.44 gives 13.4, and an unknown model's 4 × 3.2 gives 12.8.
  expect([coverCents(), coverCents(QUORVEL_MEDIUM), coverCents("new")]).toEqual([22, 13.4, 12.8]);
  expect(artCall(QUORVEL_HIGH)).toEqual({ model: "openai/gpt-image-2.5-flare", tier: "high" });
  // Only "medium" and "high" are split off as a tier; any other ending stays part of the model's
  // id.
  expect(artCall("a/b@low")).toEqual({ model: "a/b@low" });
  const [high, draft] = [{ quality: "high" }, { quality: "draft" }] as const;
  // A draft is low even when painting. Otherwise painting comes before the "pass" rule, and falls
  // back to "high" where the model names no tier; a key picture falls back to "medium".
  expect(artQuality(draft, "key", QUORVEL_HIGH, true)).toBe("low");
  expect(artQuality(high, "pass", QUORVEL_HIGH)).toBe("low");
  expect(artQuality(high, "pass", "a", true)).toBe("high");
  expect([artQuality(high, "key", QUORVEL_HIGH), artQuality(high, "key")]).toEqual(["high", "medium"]);
});

/**
 * Rounds to two decimals, since sums of fractional cents such as 4.2 may not come out exact.
 */
function price(design: Design, job: EstimateJob, model?: string): [number, number, string] {
  const { images, cents, note } = estimate(design, job, model);
  return [images, Number(cents.toFixed(2)), note];
}

test("pictures cost what their batches do, backgrounds at the painter's price", () => {
  const design = board(
    thing("Fox", "creature"),
    thing("Sky", "environment"),
    ...Array.from({ length: 10 }, (_, i) => thing(`Prop ${i}`, "prop")),
  );
  const ids = design.board.map(({ id }) => id);
  // An id given twice is counted once, and one that isn't on the board adds nothing.
  expect(price(design, { kind: "concepts", ids: ["n_fox", "n_fox", "gone"] }, QUORVEL_MEDIUM)).toEqual([1, 4.2, ""]);
  // Three pictures at 4.2 and the sky at the default painter's 7.2 make 19.8.
  expect(price(design, { kind: "concepts", ids }, QUORVEL_MEDIUM)).toEqual([4, 19.8, "2 drawn alone, 2 sheets"]);
  expect(sheetChoice(design, ["n_prop_0", "n_prop_1"])).toEqual({ together: 4, apart: 8 });
  expect(sheetChoice(design, ["n_fox", "n_sky"])).toBeNull();
  const draft = gameOf({ ...design, style: { quality: "draft" } });
  expect(price(draft, { kind: "sheet", id: "n_fox" }, QUORVEL_HIGH)).toEqual([1, 1.5, ""]);
  expect(price(design, { kind: "breakdown" })).toEqual([0, 0, ""]);
});

const moves = (...names: string[]) => names.map((name) => ({ id: `a_${name}`, name }));
/**
 * Takes the first object on the board, so a game passed here must have the one to animate in
 * front.
 */
const allOf = (design: Design, missingOnly?: boolean): EstimateJob => {
  const { id, animations } = design.board[0] as Design["board"][number];
  return { kind: "frames", id, animations: animations.map((one) => one.id), missingOnly };
};

test("a clip a direction, a fall and a landing out of the jump's, library moves together", () => {
  const wolf = (camera: string, animations: object[], kind = "creature") =>
    gameOf({ style: { camera }, board: [thing("Wolf", kind, { image: cutPicture("now"), animations })] });
  // Frames with the base "now" match the wolf's picture; a base of "old" makes them outdated.
  const film = (fields: object = {}) => frames("s", "now", { video: true, ...fields });

  expect(
    price(wolf("side", moves("jump", "fall", "land")), allOf(wolf("side", moves("jump", "fall", "land")))),
  ).toEqual([1, 9, "1 video clip"]);
  const fall = { id: "a_fall", name: "fall" };
  const land = { id: "a_land", name: "land" };
  const jump = { id: "a_jump", name: "jump" };
  const above = wolf("top-down", [{ ...jump, sheet: film(), side: film({ base: "old" }), up: film() }, fall, land]);
  const job = { kind: "frames", id: "n_wolf", animations: ["a_fall", "a_land"] } as const;
  expect(price(above, job)).toEqual([1, 9, "1 video clip"]); // the side's jump shows an earlier wolf
  // This wolf has no "land", so that id is passed over, and the fall comes free out of the jump's
  // finished film.
  expect(price(wolf("side", [{ ...jump, sheet: film() }, fall]), job)).toEqual([0, 0, ""]);
  expect(price(wolf("side", [fall, land], "prop"), job)).toEqual([2, 18, "2 video clips"]); // only bodies jump

  const half = wolf("top-down", [{ id: "a_walk", name: "walk", sheet: film(), side: film() }]);
  // Seen from above, a move needs three directions. Two are filmed, so the missing one costs 9,
  // and redoing all of them 27.
  expect(price(half, allOf(half, true))).toEqual([1, 9, "1 video clip"]);
  expect(price(half, allOf(half))).toEqual([3, 27, "3 video clips"]);

  const hero = wolf("top-down", moves("idle", "Idle again", "twirl"), "character");
  // Three clips at 9 cents make 27, which leaves 5 for the guided one.
  expect(price(hero, allOf(hero))).toEqual([4, 32, "1 move in 1 guided clip, 3 video clips"]);
});

test("drawn frames cost by the strip, or each by itself", async () => {
  const { ANIMATION_METHODS } = await import("../brief/animation-methods.ts");
  const methods = ANIMATION_METHODS as string[];
  // This is the module's own list, not a copy, so the `finally` below takes the method off again
  // even when an expectation fails; the hook after each test resets only price settings.
  methods.push("frames");
  try {
    const animations = [{ id: "a_1", name: "spin", frames: 12 }];
    const fields = { animateBy: "frames", animations };
    const above = gameOf({ style: { camera: "top-down" }, board: [thing("Fox", "creature", fields)] });
    // Two strips for each of three directions, at the 1 cent of a quick picture when no model is
    // given.
    expect(price(above, allOf(above))).toEqual([6, 6, "6 strips"]);
    setArtLab({ animation: "frames" });
    const side = board(thing("Fox", "creature", { ...fields, animations: [{ id: "a_1", name: "spin", frames: 4 }] }));
    // Four frames at 4.2 and a quick guide at 1.5 make 18.3, hence five pictures for four frames.
    expect(price(side, allOf(side), QUORVEL_MEDIUM)).toEqual([5, 18.3, "4 frames one by one, after a quick guide"]);
    expect(object(side, "Fox").animateBy).toBe("frames");
  } finally {
    methods.pop();
  }
});
