/*
 * Gathers the edit handlers of five modules into one table by edit type, in which a batch gets
 * only a refusal.
 */
import { animationHandlers } from "./animations.ts";
import { fail, type HandlerTable } from "./edit.ts";
import { mechanicHandlers } from "./mechanics.ts";
import { nodeHandlers } from "./nodes.ts";
import { sectionHandlers } from "./sections.ts";
import { styleHandlers } from "./style.ts";

export const coreHandlers: HandlerTable = {
  ...sectionHandlers,
  ...styleHandlers,
  ...nodeHandlers,
  ...animationHandlers,
  ...mechanicHandlers,
  batch: () => fail("a batch is applied by applyEdit"),
};
