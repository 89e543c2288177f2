import type { Design } from "../../../shared/design/design.ts";
import { type LintIssue, lintDesign } from "../../../shared/design/lint.ts";
import { frozenHash } from "../../../shared/entities/canonical.ts";
import { isRecord, recordOf } from "../../../shared/record.ts";
import type { ToolOutput } from "../../../shared/tools/tool.ts";
import { diffEntities, type EntityDiff } from "../../history/diff.ts";

const MAX_PROBLEMS = 10;

/** What is wrong with the things that a call wrote, and not with all the others in the design. */
export function problemsTouching(before: Design, after: Design, output: ToolOutput): LintIssue[] {
  if (before === after) return [];
  const problems = lintDesign(after);
  if (problems.length === 0) return [];
  const written = diffEntities(before, after).filter(hasNewContent);
  const ids = reportedIds(output);
  const reported = written.filter(({ ref }) => ids.has(ref.id));
  const names = new Set((reported.length > 0 ? reported : written).flatMap(namesOf));
  return problems
    .filter(({ where: { kind, id, key } }) => names.has(`${kind}:${id}`) || names.has(`${kind}:${key}`))
    .slice(0, MAX_PROBLEMS);
}

function hasNewContent({ before, after }: EntityDiff): boolean {
  return before === undefined || after === undefined || frozenHash(before) !== frozenHash(after);
}

/** The ids that an answer names as what it made or changed. */
function reportedIds(output: ToolOutput): Set<string> {
  const { id, ids, added } = recordOf(output.ok && output.data);
  const named = [id, ...listOf(ids), ...listOf(added)].map((value) => (isRecord(value) ? value.id : value));
  return new Set(named.filter((value): value is string => typeof value === "string" && value !== ""));
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** What problems may call an entity: its id, and the key that it has or had. */
function namesOf({ ref: { kind, id }, before, after }: EntityDiff): string[] {
  const keys = [before, after].flatMap((value) => recordOf(value).key ?? []);
  return [id, ...keys].map((name) => `${kind}:${name}`);
}
