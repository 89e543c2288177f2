/*
 * Pins down how vendors' model ids turn into the studio's keys and names, and how running text is
 * rewritten with them. The first tests look up single models; the later ones pass whole sentences
 * through plumoraProse and then plumoraNames, which replaces ids only.
 */
import { expect, test } from "vitest";
import { artModelId, artModelKey, artModelName, modelBlurb } from "../../shared/paid-models.ts";
import { plumoraNames, plumoraProse } from "./names.ts";

// Key and name are looked up apart: viggle/animate shares its key with the constructor row but has
// another name. The constructor row checks that a property inherited by plain objects isn't taken
// for a model.
test.each([
  ["openai/gpt-image-2.5-flare@high", "quorvel-2.0-high", "Quorvel 2.0 High"],
  ["drivane-3.6", "drivane-3.6", "Drivane 3.6"],
  ["google/gemini-3-pro-image", "quorvel-1.0-max", "Quorvel 1.0 Max"],
  ["viggle/animate", "quorvel-2.0", "Drivane 4.0"],
  ["kwaivgi/kling-v2", "drivane-2.0", "Drivane 2.0"],
  ["constructor", "quorvel-2.0", "Quorvel 2.0"],
])("%s has the key %s and is called %s", (model, key, name) => {
  expect([artModelKey(model), artModelName(model)]).toEqual([key, name]);
});

test("models are found by their keys, and blurbs leave out the price", () => {
  expect([artModelId("drivane-3.6"), artModelId("mine")]).toEqual(["x-ai/grok-imagine-video-1.5-lite", "mine"]);
  expect(["The finest detail: about 7¢ an image", "About 9¢ a clip"].map(modelBlurb)).toEqual([
    "The finest detail",
    "",
  ]);
});

test.each([
  ["Drawn by openai/gpt-image-2.5-flare@high.", "Drawn by Quorvel 2.0 High."],
  ["openai/gpt-image-9, suno/v5 and elevenlabs/voice", "Quorvel 2.0, Murl 1.0 and Zint 1.0"],
  ["bytedance/seedance-1-lite", "Drivane 2.0"],
  ["OpenAI's GPT Image 1 Mini, then Kling 2.1 Pro.", "Plumora's Quorvel 2.0, then Drivane 2.0."],
  ["Veo 3.1 Fast with Lyria 2, FLUX and Wan 2.2 Animate", "Drivane 2.0 with Murl 1.0, Quorvel 2.0 and Drivane 3.0"],
  // What a game may call its own.
  ["Lyria needs a bow; Googled her in the Flux of Veo, by the river Kling.", null],
])("%s", (text, shown) => {
  // A null row stands for text that must come back unchanged.
  expect(plumoraProse(text, "")).toBe(shown ?? text);
});

test("tool results keep vendors' names in prose", () => {
  // The slash in "and/or" makes no id, because PROVIDER_ID wants a listed vendor before it.
  expect(plumoraNames("Google: google/veo-3 and/or Veo 3")).toBe("Google: Drivane 2.0 and/or Veo 3");
});
