/*
 * Shows who is signed in, with the buttons to sign in or out, and what is left to pay for art.
 * `useAccount` gives the status and whether a sign-in is under way; the window's settings fill in
 * until a status has come. Usage appears once a signed-in status tells something of staff, plan or
 * credits, and `Usage` then chooses the view that fits. Moments such as a period's end or a
 * limit's reset are in Unix seconds.
 */
import { useState } from "react";
import {
  type AccountPlan,
  type AccountStatus,
  type FreeAllowance,
  isUnpaid,
  type UsageWindow,
} from "../../shared/account.ts";
import { Button } from "../kit/buttons.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { openPlans } from "../window/dialogs.ts";
import { useSettings } from "../window/settings.ts";
import { counted, figures } from "../window/words.ts";
import styles from "./account.module.css";
import { Initial, SigningIn } from "./account-parts.tsx";
import { account, useAccount } from "./account-state.ts";
import { Block } from "./dialog.tsx";

const SIGN_IN =
  "Pictures, sprites and animations are paid with a plan or credits from your Plumora account. Signing in opens your browser, where you can also make an account.";

/** Who is signed in, and what their account has left. */
export function AccountSections() {
  const { status, signingIn } = useAccount();
  const known = useSettings().account;
  // Before the first status, an account in the settings counts as signed in, so a returning user
  // isn't offered "Sign in" meanwhile. It has to be `??`: a status that says false must win over
  // the remembered account.
  const signedIn = status?.signedIn ?? known !== null;
  return (
    <>
      <Block title="Account" hint={signedIn ? undefined : SIGN_IN}>
        <div className={styles.row}>
          {signingIn ? (
            <SigningIn autoFocus />
          ) : signedIn ? (
            <SignedIn email={status?.email || known?.email || ""} />
          ) : (
            <Button variant="primary" onClick={account.signIn}>
              Sign in
            </Button>
          )}
        </div>
        {status?.error && !signingIn && (
          <p role="alert" className={styles.warning}>
            {status.error}
          </p>
        )}
      </Block>
      {status?.signedIn && !isUnknown(status) && (
        <Block title="Usage">
          <Usage status={status} />
        </Block>
      )}
    </>
  );
}

/** The server hasn't said anything of what the account holds. */
function isUnknown({ staff, plan, credits }: AccountStatus): boolean {
  // A plan of null is an answer, "none", and credits of 0 are one too; only undefined means not
  // told.
  return !staff && plan === undefined && credits === undefined;
}

function SignedIn({ email }: { email: string }) {
  const [leaving, setLeaving] = useState(false);
  return (
    <>
      <Initial email={email} />
      <span className={styles.email}>{email}</span>
      <Button
        size="sm"
        busy={leaving}
        disabled={leaving}
        onClick={async () => {
          // A refused sign-out doesn't reject: the account's store puts the reason into the
          // status, where the section above shows it. So the last step is reached then, too, and
          // the button can be pressed again.
          setLeaving(true);
          await account.signOut();
          setLeaving(false);
        }}
      >
        Sign out
      </Button>
    </>
  );
}

function Usage({ status }: { status: AccountStatus }) {
  const { staff, plan, free, credits, overflow = false } = status;
  // The first match wins: staff hides a plan, and a plan hides the free allowance. Credits are
  // shown beside any of them, 0 included.
  return (
    <div className={styles.usage}>
      {staff ? (
        <p className={styles.good}>Staff account: your art is free.</p>
      ) : plan ? (
        <PlanUsage plan={plan} overflow={overflow} />
      ) : free ? (
        <FreeUsage free={free} />
      ) : (
        // Undefined is no "none": the server hasn't said.
        plan === null && (
          <div className={styles.line}>
            <span>No plan: art is paid with credits as you go. A plan makes it every day for less.</span>
            <Button size="sm" onClick={() => openPlans()}>
              See plans
            </Button>
          </div>
        )
      )}
      {credits !== undefined && (
        <div className={styles.credits} data-ruled={!staff}>
          Credits
          <b>{figures(credits)}</b>
          left
        </div>
      )}
    </div>
  );
}

/**
 * Gives "Mar 5", in English whatever the system's language, but by the computer's own time zone.
 */
const day = new Intl.DateTimeFormat("en-US", { month: "short", day: "numeric" });

function PlanUsage({ plan, overflow }: { plan: AccountPlan; overflow: boolean }) {
  // `periodEnd` is in seconds and `Date` takes milliseconds, hence the factor of 1000.
  // `monthWorth` is in credits, 100 to the dollar: 1250 is shown as $12.50.
  const { name, live, periodEnd, ending, monthWorth } = plan;
  return (
    <>
      <div className={styles.line}>
        <span>
          {name} plan
          {periodEnd !== undefined && (
            <span className={styles.faint}>
              {ending ? "Ends" : "Renews"} {day.format(new Date(periodEnd * 1000))}
            </span>
          )}
        </span>
        <Button size="sm" onClick={() => openPlans()}>
          Change plan
        </Button>
      </div>
      {!live && (
        <p role="alert" className={styles.warning}>
          {isUnpaid(plan)
            ? "The last payment didn't go through, so the plan's art is paused. Fix it in Plans and credits."
            : "The plan starts as soon as its payment goes through."}
        </p>
      )}
      {plan.day && <UsageRow label="Today" use={plan.day} />}
      {plan.week && <UsageRow label="This week" use={plan.week} />}
      {monthWorth !== undefined && (
        <p className={styles.faint}>
          This month: {figures(monthWorth)} credits' worth of art (${(monthWorth / 100).toFixed(2)} at pay-as-you-go
          prices).
        </p>
      )}
      <Checkbox
        label="Keep going on credits when a limit is reached"
        title="Past a limit, art is paid with your credits until the limit starts over"
        checked={overflow}
        onChange={account.setOverflow}
      />
    </>
  );
}

function FreeUsage({ free }: { free: FreeAllowance }) {
  // `free` serves twice: its credits are counted here, and the whole object is handed to
  // `UsageRow` as the month's limit. With 50 credits and 20 used, 30 are left.
  const { credits, used } = free;
  return (
    <>
      <div className={styles.line}>
        <span>
          Free plan
          <span className={styles.faint}>{figures(credits)} credits every month</span>
        </span>
        <Button size="sm" onClick={() => openPlans()}>
          See plans
        </Button>
      </div>
      <UsageRow label="This month" use={free} />
      <p className={styles.faint}>
        {figures(credits - used)} of this month's {figures(credits)} free credits left. Past them, your own credits pay.
      </p>
    </>
  );
}

/** How much of a limit is used, and when it starts over. */
function UsageRow({ label, use: { percent, resetsAt } }: { label: string; use: UsageWindow }) {
  // The percentage may go past 100. Only the bar's filling is capped: 130 fills it wholly and
  // marks it as full, while the text still says "130% used".
  return (
    <div className={styles.limit}>
      <span>
        {label}
        <span className={styles.faint}>Starts over in {untilText(resetsAt)}</span>
      </span>
      <meter
        aria-label={label}
        min={0}
        max={100}
        value={percent}
        data-full={percent >= 100}
        style={{ "--filled": `${Math.min(100, percent)}%` } as React.CSSProperties}
      />
      <span className={styles.percent}>{percent}% used</span>
    </div>
  );
}

/** The time that is left until a moment, both in Unix seconds: "5 min", "2 h 1 min", "1 day 1 h". */
export function untilText(to: number, now = Date.now() / 1000): string {
  // Rounded up, and at least 1: 61 seconds give "2 min", and a moment that has passed gives "1
  // min", never zero or less. Rounding comes before the units are chosen, so 3599 seconds are 60
  // minutes and read "1 h", not "60 min".
  const minutes = Math.max(1, Math.ceil((to - now) / 60));
  if (minutes < 60) return `${minutes} min`;
  const hours = Math.floor(minutes / 60);
  // 7260 seconds are 121 minutes: 2 hours and a remainder of 1, "2 h 1 min". A remainder of 0 is
  // left out, so 120 minutes read "2 h".
  if (hours < 24) return `${hours} h${minutes % 60 ? ` ${minutes % 60} min` : ""}`;
  // From a day on, minutes are no longer told: 1500 and 1530 minutes are both 25 whole hours, so
  // both read "1 day 1 h".
  const days = Math.floor(hours / 24);
  return `${counted(days, "day")}${hours % 24 ? ` ${hours % 24} h` : ""}`;
}
