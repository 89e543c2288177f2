/** Work that spends the user's credits: nothing of it begins before they have agreed, and none of its results is lost. */
import type { Outcome } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { fail } from "../../../shared/edits/edit.ts";
import { type EstimateJob, estimate } from "../../../shared/planning/estimate.ts";
import { madeMeanwhile } from "../../../shared/planning/made-meanwhile.ts";
import { aboutPrice, formatCents, formatUsed } from "../../../shared/planning/prices.ts";
import { type ToolOutput, toolError, toolOk } from "../../../shared/tools/tool.ts";
import type { Deps } from "../../app/deps.ts";
import { agentKey, isChat } from "../../chats/agent-runs.ts";
import type { ApprovalAsk } from "../../chats/approvals.ts";
import { inPlainWords } from "../../games/files.ts";
import { plumoraNames } from "../../models/names.ts";
import { currentCharges, modelsFor } from "../../session/charges.ts";
import type { ToolContext } from "../handler.ts";

/** Some AI apps give up on a tool after a minute. */
const ANSWER_MS = 50_000;

const NO_ACCOUNT =
  "Making images needs the user's Plumora account: they can sign in, and buy credits, in Plumora Engine's Settings under Account. Everything else works without it.";

const NOT_APPROVED = {
  off: "Not made: the user has art off (Design only, under the chat), so none is made or spent. Carry on with the design, and tell them what art you'd make when they turn it on.",
  declined:
    "Not approved: the user said not now, so nothing was made or spent. Carry on without it, and don't ask for it again unless they do.",
  stopped: "Not made: the user stopped the reply before approving it.",
  timeout:
    "Not made: the user didn't answer in time. Tell them what you wanted to make; they can ask for it when they're back.",
};

export type ArtJob<Result> = {
  /** What the user is asked. */
  ask: Omit<ApprovalAsk, "cents">;
  /**
   * Cents, for what is to be made by now. It is asked again once the user has agreed, since a game can change while they think:
   * they never pay more than they were told.
   */
  price(): number;
  /** Begins the work. It is called once the user has agreed, so whatever costs something belongs in here. */
  start(): Promise<Result>;
  /** The tool's answer. It may come long after the call, so it looks at the game anew. */
  answer(result: Result): ToolOutput | Promise<ToolOutput>;
};

/** Answers with the result, or, when that takes long, that `wait_for_art` will have it. */
export async function artJob<Result>(call: ToolContext, asked: ArtJob<Result>): Promise<ToolOutput> {
  const ask = { ...asked.ask, cents: asked.price() };
  const work = followed(call, asked, ask);
  const refusal = (await needKey(call)) ?? (await approval(call, ask, asked.price));
  if (refusal) return refusal;
  const done = finished(work);
  const output = await soon(done, call.signal);
  if (output) return output;
  void done.then((late) => reportsFor(call).push(reportOf(late)));
  return toolOk("Still being made (a sheet takes up to a minute). Call wait_for_art to wait for it.");
}

/** What the user was asked for: things of the design as it was then. */
export type AskedFor = {
  design: Design;
  ids: readonly string[];
  /** Names the job of an id. */
  jobOf(id: string): EstimateJob;
};

/** Those that nobody has made since. */
export function stillToMake({ game }: ToolContext, { design, ids, jobOf }: AskedFor): string[] {
  return ids.filter((id) => !madeMeanwhile(jobOf(id), design, game.design));
}

/** Makes what the user has agreed to pay for, except for what somebody has made since they were asked. */
export async function makeAgreed<Made extends Outcome>(
  call: ToolContext,
  asked: AskedFor,
  make: (ids: readonly string[]) => Promise<readonly Made[]>,
): Promise<(Made | Outcome)[]> {
  const others = stillToMake(call, asked);
  const made = asked.ids.filter((id) => !others.includes(id));
  const outcomes = others.length > 0 ? await make(others) : [];
  return [...outcomes, ...made.map((id) => ({ id, ...fail("it was made meanwhile") }))];
}

/** Has the caller's reply know of what the user pays for. */
function followed<Result>(
  { deps, caller: { run } }: ToolContext,
  work: ArtJob<Result>,
  { cents, makes }: ApprovalAsk,
): ArtJob<Result> {
  const reply = run && deps.replies.of(run);
  if (!reply || cents <= 0) return work;
  return { ...work, start: () => reply.follow(() => work.start(), makes) };
}

/** The work's answer with what it was charged. It never fails: nobody may be waiting for it any more. */
async function finished<Result>({ start, answer }: ArtJob<Result>): Promise<ToolOutput> {
  const charges = currentCharges();
  const charged = () => (charges && charges.usd > 0 ? `Charged ${formatUsed(charges.usd)}.` : "");
  try {
    const output = await answer(await start());
    if (!charged()) return output;
    if (!output.ok) return { ...output, error: `${output.error} ${charged()}` };
    return { ...output, text: `${output.text ?? "Done."}\n${charged()}` };
  } catch (error) {
    return toolError([plumoraNames(inPlainWords(error)), charged()].filter(Boolean).join(" "));
  }
}

/** What the work gives while its caller still waits for it. */
function soon(done: Promise<ToolOutput>, signal: AbortSignal): Promise<ToolOutput | null> {
  return new Promise((resolve) => {
    const leave = () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", leave);
      resolve(null);
    };
    const timer = setTimeout(leave, signal.aborted ? 0 : ANSWER_MS);
    signal.addEventListener("abort", leave);
    void done.then((output) => {
      resolve(output);
      leave();
    });
  });
}

function reportOf(late: ToolOutput): string {
  if (!late.ok) return `Failed: ${late.error}`;
  return [late.text ?? "Done.", ...(late.data === undefined ? [] : [JSON.stringify(late.data)])].join("\n");
}

/** By studio and caller. */
const reports = new WeakMap<Deps, Map<string, string[]>>();

/** A line for each piece of art that was finished after its caller had been answered. Whoever reads them takes them out. */
export function reportsFor({ deps, caller }: Pick<ToolContext, "deps" | "caller">): string[] {
  const all = reports.get(deps) ?? new Map<string, string[]>();
  reports.set(deps, all);
  const key = agentKey(caller);
  const lines = all.get(key) ?? [];
  all.set(key, lines);
  return lines;
}

/** What to answer when nobody is signed in who could pay. Asked before anything else, it spares the AI other corrections. */
export async function needKey({ deps }: ToolContext): Promise<ToolOutput | null> {
  return (await deps.settings.account()) ? null : toolError(NO_ACCOUNT);
}

/** Cents, with the models that the user has chosen. */
export function priceOf({ deps: { settings } }: ToolContext, design: Design, job: EstimateJob): number {
  const { image, video } = modelsFor(settings);
  return estimate(design, job, image, video).cents;
}

/**
 * Null when the work may begin. Other AI apps ask their users themselves: their chats aren't ours. A run that is no chat
 * has nobody to ask.
 */
async function approval(
  { deps, caller: { run }, signal }: ToolContext,
  ask: ApprovalAsk,
  price: () => number,
): Promise<ToolOutput | null> {
  if (signal.aborted) return toolError(NOT_APPROVED.stopped);
  if (!run || ask.cents <= 0) return null;
  if (!isChat(run)) return toolError("Art is made from the chat, once the user approves it: it can't be made here.");
  const { artMode } = deps.settings;
  if (artMode === "off") return toolError(NOT_APPROVED.off);
  if (artMode === "yolo") return null;
  const outcome = await deps.approvals.ask(run, ask, signal);
  if (outcome !== "approved") return toolError(NOT_APPROVED[outcome]);
  const cents = price();
  if (cents <= ask.cents || formatCents(cents) === formatCents(ask.cents)) return null;
  return toolError(
    `Not made, and nothing was spent: the game has changed since the user agreed to ${aboutPrice(ask.cents)}, and it would cost ${aboutPrice(cents)} now. Call this again to ask them anew.`,
  );
}
