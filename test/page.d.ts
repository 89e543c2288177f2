import type { Bridge } from "../src/shared/bridge.ts";

declare global {
  /** What a script that runs in the studio's page finds there. */
  var plumora: Bridge;
}
