import type { z } from "zod";
import { recordOf } from "../record.ts";
import { linkConcepts } from "./concept-links.ts";
import { Design, SCHEMA_REV } from "./design.ts";
import { settleDesign } from "./frozen.ts";
import { migrateDesignInput } from "./migrate.ts";

/** Where in the design, as field names and list positions joined by "."; empty when it is about the whole file. */
export type LoadIssue = { path: string; message: string };

export type LoadedDesign = {
  design: Design;
  /** A newer studio made it: saving it here would lose what that studio added. */
  readOnly: boolean;
};

export class DesignLoadError extends Error {
  override readonly name = "DesignLoadError";
  readonly path: string;
  readonly issues: readonly LoadIssue[];

  constructor(path: string, issues: readonly LoadIssue[]) {
    const list = issues.map((issue) => (issue.path ? `${issue.path}: ${issue.message}` : issue.message));
    super(`${path} can't be read: ${list.join("; ")}`);
    this.path = path;
    this.issues = issues;
  }
}

/** The design of a new game. */
export function emptyDesign(): Design {
  return settleDesign(Design.parse({ version: 3 }));
}

/** The design in a design file's text; `path` is the file's, for messages. Throws a DesignLoadError. */
export function loadDesignText(text: string, options: { path: string }): LoadedDesign {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw new DesignLoadError(options.path, [{ path: "", message: `not valid JSON (${(error as Error).message})` }]);
  }
  return loadDesignValue(value, options);
}

/** As loadDesignText, for a value already parsed. */
export function loadDesignValue(value: unknown, { path }: { path: string }): LoadedDesign {
  const version = numberIn(value, "version");
  if (version > 3) {
    const message = `version ${version} was made by a newer Plumora Engine`;
    throw new DesignLoadError(path, [{ path: "version", message }]);
  }
  if (version < 3) {
    const message = `made by an earlier version of Plumora Engine (version ${version}), which this one doesn't open`;
    throw new DesignLoadError(path, [{ path: "version", message }]);
  }

  const revision = numberIn(value, "schemaRev");
  const readOnly = revision > SCHEMA_REV;
  const result = Design.safeParse(migrateDesignInput(value));
  if (!result.success) {
    const issues = result.error.issues.map(loadIssue);
    const message = `made by a newer Plumora Engine (schemaRev ${revision}); update the app`;
    throw new DesignLoadError(path, readOnly ? [{ path: "schemaRev", message }, ...issues] : issues);
  }
  if (!readOnly) linkConcepts(result.data);
  return { design: settleDesign(result.data), readOnly };
}

/** A number counts at its value, anything else as 0. */
function numberIn(value: unknown, field: "version" | "schemaRev"): number {
  const found = recordOf(value)[field];
  return typeof found === "number" ? found : 0;
}

function loadIssue({ path, message }: z.core.$ZodIssue): LoadIssue {
  return { path: path.join("."), message };
}
