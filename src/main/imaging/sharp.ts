import { createRequire } from "node:module";
import type loadSharp from "sharp";
import type { Sharp } from "sharp";

type Library = typeof loadSharp;

let library: Library | undefined;

/** The picture library. The first picture loads it: that takes a twentieth of a second, which start-up can use better. */
export function sharp(...picture: Parameters<Library>): Sharp {
  library ??= createRequire(import.meta.url)("sharp") as Library;
  return library(...picture);
}
