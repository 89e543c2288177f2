import type { EditOrigin } from "../../../shared/history.ts";
import { isRecord } from "../../../shared/record.ts";
import { specByName, type ToolInput } from "../../../shared/tools/catalog.ts";
import { type Effect, effectOn, type ToolOutput, type ToolSpec, toolError } from "../../../shared/tools/tool.ts";
import { listed } from "../../../shared/words.ts";
import type { Deps } from "../../app/deps.ts";
import { isChat } from "../../chats/agent-runs.ts";
import { inPlainWords } from "../../games/files.ts";
import { withHints } from "../../partner/wiki-hints.ts";
import { withCharges } from "../../session/charges.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import type { McpCaller, ToolContext } from "../handler.ts";
import { handlerOf } from "../table.ts";
import { problemsTouching } from "./problems.ts";
import { storyEcho, storyHold } from "./story-first.ts";
import { gameOf, NO_GAME } from "./which-game.ts";

const WRITES: ReadonlySet<Effect> = new Set<Effect>(["write", "destructive", "costs"]);

/** Runs a tool for an AI agent. It never fails: whatever goes wrong is an answer that the AI can act on. */
export async function callTool(
  deps: Deps,
  name: string,
  args: unknown,
  caller: McpCaller,
  signal: AbortSignal,
): Promise<ToolOutput> {
  const spec = specByName(name);
  const handler = spec && handlerOf(spec.name);
  if (!handler) return toolError(`${name} isn't available in this version of Plumora Engine.`);
  const read = spec.input.safeParse(args ?? {});
  if (!read.success) {
    const issues = read.error.issues.map(({ path, message }) => `${path.join(".") || "(input)"}: ${message}`);
    return toolError(`Invalid input for ${name}: ${issues.join("; ")}`);
  }
  const input = read.data;
  const found = await gameOf(deps, caller).then(
    (game) => ({ game, error: NO_GAME }),
    (error) => ({ game: null, error: inPlainWords(error) }),
  );
  const { game } = found;
  const added = spec.name === "add_objects" ? (input as ToolInput<"add_objects">).objects : undefined;
  // A run of the studio's own keeps to its task: it would invent a world that nobody asked for.
  const mayBeHeld = game !== null && (!caller.run || isChat(caller.run));
  const held = mayBeHeld ? storyHold(spec.name, game.design, game.build.hasCode, added) : null;
  if (held) return toolError(held);

  const reply = caller.run && deps.replies.of(caller.run);
  const call: ToolContext = {
    deps,
    caller,
    signal: reply ? AbortSignal.any([signal, reply.rests]) : signal,
    openGame: game,
    get game() {
      if (!game) throw new Error(found.error);
      return game;
    },
  };
  const run = () =>
    withCharges({ usd: 0, models: deps.settings.models }, () => answered(() => handler(input as never, call)));
  let output = game ? await game.runAs(originOf(deps, caller), () => withProblems(spec, game, run)) : await run();
  if (game && added && output.ok) output = { ...output, text: (output.text ?? "") + storyEcho(game.design, added) };
  output = withUnknown(output, spec.name, unknownFields(args, input));
  if (!reply?.goal) return output;
  reply.goal.note({ name: spec.name, effect: effectOn(spec, "mcp"), output });
  return withHints(deps.wiki, reply.goal, { tool: spec.name, input, output, design: game?.design });
}

/** The fields of what an AI sent that the tool's input lacks, each by its path. They are dropped before the tool sees them. */
function unknownFields(sent: unknown, taken: unknown, path = ""): string[] {
  if (Array.isArray(sent) && Array.isArray(taken)) {
    return [...new Set(sent.flatMap((item, index) => unknownFields(item, taken[index], path)))];
  }
  if (!isRecord(sent) || !isRecord(taken)) return [];
  return Object.entries(sent).flatMap(([name, value]) => {
    const at = path ? `${path}.${name}` : name;
    return Object.hasOwn(taken, name) ? unknownFields(value, taken[name], at) : [at];
  });
}

function withUnknown(output: ToolOutput, tool: string, fields: readonly string[]): ToolOutput {
  if (fields.length === 0) return output;
  const warning = `Dropped, since ${tool} has no such field: ${listed(fields, 8)}.`;
  if (!output.ok) return { ...output, error: `${output.error}\n${warning}` };
  return { ...output, warnings: [...(output.warnings ?? []), warning] };
}

async function answered(work: () => ToolOutput | Promise<ToolOutput>): Promise<ToolOutput> {
  try {
    return await work();
  } catch (error) {
    return toolError(inPlainWords(error));
  }
}

/** Tells a tool that works on the design what is now wrong with what it wrote, in place of the tool's own findings. */
async function withProblems(spec: ToolSpec, game: ProjectSession, run: () => Promise<ToolOutput>): Promise<ToolOutput> {
  const before = game.design;
  const output = await run();
  if (spec.impl !== "agent" || !WRITES.has(effectOn(spec, "mcp"))) return output;
  const problems = problemsTouching(before, game.design, output);
  return problems.length > 0 ? { ...output, problems } : output;
}

/** A chat's agent makes its edits as part of the reply that it is giving, all others under the name of their program. */
export function originOf({ replies }: Deps, { name, run }: McpCaller): EditOrigin {
  return (run && replies.of(run)?.goal?.origin) ?? { author: { kind: "mcp", client: name } };
}
