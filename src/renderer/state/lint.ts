import type { Design } from "../../shared/design/design.ts";
import { type LintIssue, lintDesign } from "../../shared/design/lint.ts";

const found = new WeakMap<Design, LintIssue[]>();

/** The design's problems. Every view that asks about the same design gets the same list. */
export function lintOf(design: Design): LintIssue[] {
  const known = found.get(design) ?? lintDesign(design);
  found.set(design, known);
  return known;
}
