/*
 * Pins down nameFromKey on a key with doubled and trailing underscores.
 */
import { expect, test } from "vitest";
import { nameFromKey } from "./sound.ts";

test("a new sound is named after its key", () => {
  expect(nameFromKey("ui__click_")).toBe("Ui click");
});
