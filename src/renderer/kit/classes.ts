/** Joins class names, leaving out what isn't there: `classes(styles.row, active && styles.active, className)`. */
export function classes(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(" ");
}
