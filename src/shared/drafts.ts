import { current, isDraft } from "immer";

/**
 * A value as it is now, for reading. Reading through an edit's draft makes a draft of every entity passed, which on a
 * large game costs more than the edit.
 */
export function withoutDrafts<T>(value: T): T {
  return isDraft(value) ? (current(value as object) as T) : value;
}
