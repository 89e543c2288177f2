/** Reading the open game's design. */
import { BRIEF_SECTIONS, designBrief, renderSection } from "../../../shared/brief/brief.ts";
import { cut, cutText } from "../../../shared/cut-text.ts";
import type { Design } from "../../../shared/design/design.ts";
import { keptUnder } from "../../../shared/design/lookup.ts";
import { sheetFor } from "../../../shared/design/node-facts.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { FACINGS } from "../../../shared/design/records/primitives.ts";
import { artModelName } from "../../../shared/paid-models.ts";
import { generatingName } from "../../../shared/planning/generating.ts";
import { toolError, toolOk } from "../../../shared/tools/tool.ts";
import { noteDesign, noteTexts } from "../call/texts-read.ts";
import type { ToolHandlers } from "../handler.ts";
import { blueprintReport } from "./blueprint.ts";

/** The longest text that one thing is told in. */
const CAP = 20_000;
const MATCHES_SHOWN = 20;

/** One thing of a design, as AIs name and search it. */
type Entity = { kind: string; id: string; key?: string; name: string; text: string; value: { id: string } };

const LISTS = [
  ["object", "board"],
  ["mechanic", "mechanics"],
  ["section", "concept"],
  ["character", "characters"],
  ["lore", "lore"],
  ["sound", "sounds"],
] as const;

const KIND_ALIASES = new Map([
  ["node", "object"],
  ["piece", "object"],
  ["concept", "section"],
]);

export const READ_HANDLERS: Pick<ToolHandlers, "get_design" | "get_entity" | "find"> = {
  async get_design({ sections = [], detail = "full" }, { game, caller }) {
    const { design } = game;
    await noteDesign(game, caller, { sections, detail });
    const known = BRIEF_SECTIONS.map(({ id }) => id);
    if (sections.length > 0) {
      const asked = sections.filter((id) => known.includes(id)).map((id) => renderSection(design, id, detail));
      const unknown = sections.filter((id) => !known.includes(id));
      const output = toolOk(asked.filter(Boolean).join("\n\n") || "Those sections are empty.");
      if (unknown.length === 0) return output;
      return { ...output, warnings: [`No sections named ${unknown.join(", ")}. Sections: ${known.join(", ")}.`] };
    }
    const whole = detail === "full" ? [designBrief(design)] : known.map((id) => renderSection(design, id, detail));
    const making = [...new Set([...game.generating].map((key) => generatingName(design, key)))];
    if (making.length > 0) whole.push(`Art being made right now: ${making.join(", ")}.`);
    return toolOk(whole.filter(Boolean).join("\n\n"));
  },

  async get_entity({ ref, include = [] }, { game, deps, caller }) {
    const { design } = game;
    const wanted = ref.trim();
    const entities = designEntities(design);
    const named = entities.filter(({ key, id }) => key === wanted || id === wanted);
    const called = entities.filter((entity) => !named.includes(entity) && sameText(entity.name, wanted));
    const [entity, ...others] = [...named, ...called];
    if (!entity) return toolError(`Nothing called "${ref}" in the design. find searches by part of a name.`);
    const { kind, id, key, name, value } = entity;
    const object = kind === "object" ? (value as BoardNode) : undefined;
    const told = [
      `${kind} "${name}"${key ? ` (key ${key})` : ""}, id ${id}:`,
      ...(object
        ? [blueprintReport(design, object, { busy: game.generating, model: deps.settings.models.image })]
        : []),
      jsonOf(object && !include.includes("art") ? nodeView(object) : value),
    ].join("\n\n");
    const text = told.length <= CAP ? told : `${cutText(told, CAP)}\n… (cut at ${CAP} characters)`;
    await noteTexts(game, caller, [value], text);
    if (others.length === 0) return toolOk(text);
    const also = others.map((other) => `${other.kind} "${other.name}" (id ${other.id})`).join(", ");
    return { ...toolOk(text), warnings: [`Also called that: ${also}. Use an id to pick one.`] };
  },

  find({ query, kinds }, { game }) {
    const searched = kinds?.length ? new Set(kinds.map(kindOf)) : null;
    const hits = designEntities(game.design)
      .filter(({ kind }) => searched?.has(kind) ?? true)
      .map((entity) => ({ entity, score: scoreOf(entity, query.trim().toLowerCase()) }))
      .filter(({ score }) => score < NO_MATCH)
      .toSorted((a, b) => a.score - b.score)
      .map(({ entity }) => entity);
    if (hits.length === 0) return toolOk(`Nothing matches "${query}".`, { matches: [] });
    const shown = hits.slice(0, MATCHES_SHOWN);
    const lines = shown.map(({ kind, id, key, name, text }) => {
      return `${key || id} · ${kind} "${name}" · ${oneLine(text) || "no description"}`;
    });
    if (hits.length > shown.length) lines.push(`(${hits.length - shown.length} more; narrow the search)`);
    const matches = shown.map(({ kind, id, key, name }) => ({ kind, id, key, name }));
    return toolOk(lines.join("\n"), { matches });
  },
};

const designEntities = keptUnder((design: Design): readonly Entity[] =>
  LISTS.flatMap(([kind, field]) => design[field].map((value) => entityOf(kind, value))),
);

function entityOf(kind: string, value: { id: string }): Entity {
  const fields = value as { [field: string]: unknown };
  const text = (name: string) => (typeof fields[name] === "string" ? fields[name] : "");
  const key = text("key");
  return {
    kind,
    id: value.id,
    ...(key && { key }),
    name: text("name") || text("title") || key || value.id,
    text: ["description", "body", "imagePrompt", "text"].map(text).filter(Boolean).join("\n"),
    value,
  };
}

const NO_MATCH = 3;

function scoreOf({ id, key = "", name, text }: Entity, query: string): number {
  const called = name.toLowerCase();
  if (called === query || key === query || id === query) return 0;
  if (called.includes(query) || key.includes(query)) return 1;
  return text.toLowerCase().includes(query) ? 2 : NO_MATCH;
}

function sameText(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.toLowerCase();
}

/** "Objects", "pieces" and "nodes" are all the kind "object". */
function kindOf(word: string): string {
  const said = word.trim().toLowerCase();
  const single = said.replace(/ies$/, "y").replace(/s$/, "");
  const known = [said, single].map((one) => KIND_ALIASES.get(one) ?? one);
  return known.find((kind) => LISTS.some(([name]) => name === kind)) ?? single;
}

function oneLine(text: string): string {
  const [line = ""] = text.split("\n").flatMap((one) => one.trim() || []);
  return cut(line, 100);
}

/** An object with its pictures named, and not described. */
function nodeView(object: BoardNode): object {
  const { image, versions, animations } = object;
  return {
    ...object,
    ...(image && { image: { id: image.id, source: image.source } }),
    versions: versions.map(({ id, source, createdAt }) => ({ id, source, createdAt })),
    animations: animations.map((animation) => {
      const { sheet, side, up, versions: earlier, ...rest } = animation;
      const made = FACINGS.filter((facing) => sheetFor(animation, facing));
      return { ...rest, made, earlierVersions: earlier.length };
    }),
  };
}

/** For the AI, which knows the models of the studio's pictures by the studio's names. */
export function jsonOf(value: unknown): string {
  return JSON.stringify(
    value,
    (name, field) => (name === "model" && typeof field === "string" ? artModelName(field) : field),
    2,
  );
}
