import { z } from "zod";

/** How much of a limit is used: whole per cent, which may pass 100, and in Unix seconds when it starts over. */
const UsageWindow = z.looseObject({ percent: z.number(), resetsAt: z.number() });
export type UsageWindow = z.infer<typeof UsageWindow>;

const AccountPlan = z.looseObject({
  id: z.string(),
  name: z.string(),
  /** It is paid up and active. */
  live: z.boolean(),
  /** Where the payment stands; "past_due" and "unpaid" mean that it failed. */
  status: z.string(),
  periodEnd: z.number().optional(),
  /** It ends with its period, in place of being renewed. */
  ending: z.boolean().optional(),
  day: UsageWindow.optional(),
  week: UsageWindow.optional(),
  /** The art made this month, in credits. */
  monthWorth: z.number().optional(),
});
export type AccountPlan = z.infer<typeof AccountPlan>;

const FreeAllowance = UsageWindow.extend({ credits: z.number(), used: z.number() });
export type FreeAllowance = z.infer<typeof FreeAllowance>;

/** Null when the server has none for the account, and undefined when what it has can't be understood: that isn't "none". */
function told<Schema extends z.ZodType>(schema: Schema) {
  const orNone: z.ZodType<z.infer<Schema> | null | undefined> = schema.nullable().default(null as never);
  return orNone.catch(undefined);
}

/** The account as its server tells it. */
export const AccountAnswer = z.object({
  email: z.string().optional().catch(undefined),
  credits: z.number().optional().catch(undefined),
  verified: z.boolean().optional().catch(undefined),
  plan: told(AccountPlan),
  free: told(FreeAllowance),
  overflow: z.boolean().catch(false),
  staff: z.literal(true).optional().catch(undefined),
});

/** What the window knows of the user's account. Of one whose server didn't answer, that is little. */
export type AccountStatus = Partial<z.infer<typeof AccountAnswer>> & {
  signedIn: boolean;
  server: string;
  /** A sentence for the user. */
  error?: string;
};

/** Whether the last payment for the plan failed. */
export function isUnpaid({ status }: AccountPlan): boolean {
  return status === "past_due" || status === "unpaid";
}

/** About how much art something makes in a month. */
const MonthlyArt = z.looseObject({ pictures: z.number(), animations: z.number() });
export type MonthlyArt = z.infer<typeof MonthlyArt>;

/** What the account server sells. */
export const PlanCatalog = z.looseObject({
  free: z.looseObject({ credits: z.number(), month: MonthlyArt.optional() }).nullish(),
  /** The cheapest first. `times` is how many times the first plan's art each one allows. */
  plans: z.array(
    z.looseObject({
      id: z.string(),
      name: z.string(),
      usd: z.number(),
      times: z.number(),
      month: MonthlyArt.optional(),
    }),
  ),
  /** The smallest and the largest purchase in whole dollars, and what a dollar, a picture and an animation are in credits. */
  credits: z.looseObject({
    minUsd: z.number(),
    maxUsd: z.number(),
    perUsd: z.number(),
    picture: z.number().optional(),
    animation: z.number().optional(),
  }),
  /** Whether the server can take payments at all. */
  payments: z.boolean().catch(false),
});
export type PlanCatalog = z.infer<typeof PlanCatalog>;
export type PlanOffer = PlanCatalog["plans"][number];

/** A game as the account keeps it; `here` is the game of this computer that is kept in step with it. */
export type AccountGame = { id: string; name: string; updatedAt: string; here: string | null };
export type AccountGames = { signedIn: boolean; games: AccountGame[]; error?: string };

/**
 * How a game that the account keeps stands with it. `at` is the time of the last exchange that worked; `notes` say what it
 * has changed here that the user may not expect.
 */
export type AccountSync =
  | { state: "syncing"; at?: string }
  | { state: "synced"; at?: string; notes?: string[] }
  | { state: "signed_out" | "error" | "offline"; error: string; at?: string };
