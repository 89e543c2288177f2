import { expect, test, vi } from "vitest";
import { keepUnsaved } from "../window/saving.ts";
import { beforeClose } from "./closing.ts";

test("an edit that a hanging disk never answers doesn't keep the question away", async () => {
  vi.stubGlobal("document", { activeElement: null });
  const lost = { id: "fox", title: "Fox", reason: "The disk doesn't answer." };
  vi.stubGlobal("plumora", { projects: { unsaved: async () => [lost] } });
  keepUnsaved(() => new Promise(() => {}));
  expect(await beforeClose()).toEqual(["Fox: The disk doesn't answer."]);
});
