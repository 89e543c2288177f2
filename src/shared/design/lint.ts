import type { Design } from "./design.ts";
import { snakeCase, tuningKey } from "./keys.ts";
import { byId, byKey, grouped } from "./lookup.ts";

/** A problem that a valid design can still have. It never blocks anything. */
export type LintIssue = {
  severity: "error" | "warning";
  /** Characters and world entries are named by key, mechanics by id. Empty for a rule that failed. */
  where: { kind?: "character" | "lore" | "mechanic"; key?: string; id?: string; field?: string };
  /** One sentence for the user and the AI. */
  message: string;
  rule: "ref" | "duplicate" | "internal";
};

type Rule = (design: Design) => LintIssue[];

const RULES: readonly Rule[] = [characterObjects, parents, duplicates];

export function lintDesign(design: Design): LintIssue[] {
  return RULES.flatMap((rule) => {
    try {
      return rule(design);
    } catch (error) {
      // What reads the list (the AI's brief, the to-do list) must go on without this rule.
      const reason = error instanceof Error ? error.message : String(error);
      return [{ severity: "warning", where: {}, message: `a lint rule failed: ${reason}`, rule: "internal" }];
    }
  });
}

function characterObjects(design: Design): LintIssue[] {
  return design.characters
    .filter(({ object }) => object && !byId(design.board).has(object))
    .map(({ key, name }) => {
      const message = `${name} is played by an object that isn't in the Library any more.`;
      return dangling({ kind: "character", key, field: "object" }, message);
    });
}

function parents(design: Design): LintIssue[] {
  const isLost = ({ parent }: { parent?: string }) => parent !== undefined && !byKey(design.lore).has(parent);
  return [
    ...design.characters.filter(isLost).map(({ key, name, parent }) => {
      const message = `${name} belongs to "${parent}", which isn't in the Story.`;
      return dangling({ kind: "character", key, field: "parent" }, message);
    }),
    ...design.lore.filter(isLost).map(({ key, name, parent }) => {
      const message = `${name} is part of "${parent}", which isn't in the Story.`;
      return dangling({ kind: "lore", key, field: "parent" }, message);
    }),
  ];
}

function dangling(where: LintIssue["where"], message: string): LintIssue {
  return { severity: "warning", where, message, rule: "ref" };
}

function duplicates(design: Design): LintIssue[] {
  return [...repeatedNumbers(design), ...sharedTuningKeys(design)];
}

function repeatedNumbers(design: Design): LintIssue[] {
  const found: LintIssue[] = [];
  for (const { id, name, numbers } of design.mechanics) {
    const seen = new Set<string>();
    for (const { key } of numbers) {
      if (seen.has(key)) {
        found.push({
          severity: "error",
          where: { kind: "mechanic", id, field: `numbers.${key}` },
          message: `the mechanic "${name}" has two numbers called "${key}"`,
          rule: "duplicate",
        });
      }
      seen.add(key);
    }
  }
  return found;
}

function sharedTuningKeys(design: Design): LintIssue[] {
  // A name in another script gives no key: each such mechanic keeps one of its own.
  const named = design.mechanics.filter(({ name }) => snakeCase(name) !== "");
  return [...grouped(named.map((mechanic) => [tuningKey(mechanic.name), mechanic]))].flatMap(([key, group]) => {
    const second = group[1];
    if (!second) return [];
    const names = group.map((mechanic) => `"${mechanic.name}"`).join(" and ");
    return {
      severity: "warning",
      where: { kind: "mechanic", id: second.id },
      message: `mechanics ${names} share the tuning key "${key}"; rename one`,
      rule: "duplicate",
    };
  });
}
