/*
 * Shows the plans and the credits of one catalog, which useCatalog fetches when the dialog opens.
 * The dialog waits, offers another try or shows the chosen tab, depending on whether the catalog
 * is undefined, null or there. PlanCards sets the account's status against each offer to choose
 * its badge, label and button, and both it and FreeCard draw through Card. Buying and changing a
 * plan are handed to openAccountPage; the free card signs in instead.
 */
import { Check, CreditCard } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import {
  type AccountStatus,
  isUnpaid,
  type MonthlyArt,
  type PlanCatalog,
  type PlanOffer,
} from "../../shared/account.ts";
import { round1 } from "../../shared/numbers.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { Badge, Spinner } from "../kit/labels.tsx";
import { openPlans, type PlansTab } from "../window/dialogs.ts";
import { figures } from "../window/words.ts";
import { SigningIn } from "./account-parts.tsx";
import { account, openAccountPage, useAccount } from "./account-state.ts";
import { BuyCredits } from "./buy-credits.tsx";
import { Dialog } from "./dialog.tsx";
import styles from "./plans-dialog.module.css";

/**
 * The values are those of PlansTab, because a press goes straight to openPlans, which then gives
 * the dialog its new `tab`.
 */
const TABS = [
  { value: "plans", label: "Plans" },
  { value: "credits", label: "Credits" },
] as const;

/** What the account's server sells. It takes no money: every purchase opens the account's own pages. */
export function PlansDialog({ tab, onClose }: { tab: PlansTab; onClose(): void }) {
  const { status } = useAccount();
  const { catalog, load } = useCatalog();
  // Both are undefined until there is a catalog. That is why the line about payments asks for
  // exactly false: otherwise it would show during loading too.
  const { free, payments } = catalog ?? {};
  return (
    <Dialog title="Plans and credits" width={free ? 920 : 720} onClose={onClose}>
      <div className={styles.head}>
        <h3>Art that keeps up with your game</h3>
        <p>
          {free && `Start free with ${free.credits} credits every month. `}A plan draws and animates every day, for less
          than the same art in credits. Credits pay as you go.
        </p>
        <Segmented value={tab} options={TABS} onChange={openPlans} />
        {status?.staff && <p className={styles.staff}>Staff account: your art is free.</p>}
      </div>
      {catalog === undefined && <Spinner className={styles.loading} />}
      {catalog === null && (
        <div role="alert" className={styles.failed}>
          <p>Couldn't reach your account just now.</p>
          <Button onClick={load}>Try again</Button>
        </div>
      )}
      {catalog && (
        <div className={styles.tab}>
          {tab === "plans" ? (
            <PlanCards catalog={catalog} status={status} />
          ) : (
            <BuyCredits catalog={catalog} status={status} />
          )}
        </div>
      )}
      {payments === false && <p className={styles.unpaid}>Payments aren't set up on the account server yet.</p>}
    </Dialog>
  );
}

/** Undefined while it is on its way, null when it couldn't be had. */
function useCatalog() {
  // Starts out undefined, so the spinner is there from the first render.
  const [catalog, setCatalog] = useState<PlanCatalog | null>();
  const asked = useRef(0);
  // Going back to undefined swaps the failure for the spinner on another try. The number keeps a
  // slow earlier answer from replacing a later one.
  function load(): void {
    const number = ++asked.current;
    setCatalog(undefined);
    plumora.account
      .catalog()
      .catch(() => null)
      .then((answer) => {
        if (number === asked.current) setCatalog(answer);
      });
  }
  // `load` returns nothing, so React takes it as an effect without cleanup. It runs when the
  // dialog opens; after that only Try again calls it.
  useEffect(load, []);
  return { catalog, load };
}

/**
 * By the plan's id in the catalog. A plan that isn't listed here still gets its card, with that
 * line left empty.
 */
const PLAN_LINES: Readonly<Record<string, string>> = {
  pro: "For a game on the side",
  max: "For making a game every day",
  promax: "For big games and small teams",
};

type CardsProps = { catalog: PlanCatalog; status: AccountStatus | null };

/**
 * The place in `plans` matters: it sets the cells (1, 3, then 7 for the third and any later one)
 * and which plan planFeatures compares with. The catalog's order is kept as it comes.
 */
function PlanCards({ catalog, status }: CardsProps) {
  const { free, plans, payments } = catalog;
  const own = status?.plan;
  return (
    <>
      <div className={styles.cards} data-count={plans.length + (free ? 1 : 0)}>
        {free && <FreeCard free={free} status={status} />}
        {plans.map((plan, index) => {
          const { id, name, usd, month } = plan;
          const isMine = own?.id === id;
          // The one case in which the button on the user's own plan can be pressed: it leads to
          // the portal to fix the payment. Otherwise that button is off and only tells whether the
          // plan is live or still starting.
          const isUnpaidMine = isMine && isUnpaid(own);
          // Only for someone without a plan; otherwise two cards could be lit at once.
          const isPopular = !own && id === "max";
          const { lead, items } = planFeatures(plans, index);
          return (
            <Card
              key={id}
              cells={[1, 3, 7][Math.min(index, 2)] ?? 7}
              badge={isMine ? "Your plan" : isPopular ? "Popular" : undefined}
              isMine={isMine}
              isLit={isMine || isPopular}
              name={name}
              about={PLAN_LINES[id]}
              price={`$${usd}`}
              terms="billed monthly"
              art={month && <ArtLine month={month} upTo />}
              button={
                <Button
                  variant={isPopular || isUnpaidMine ? "primary" : "secondary"}
                  disabled={!payments || (isMine && !isUnpaidMine)}
                  onClick={() => openAccountPage(isMine ? "portal" : `plan:${id}`)}
                >
                  {isUnpaidMine
                    ? "Fix the payment"
                    : isMine
                      ? own.live
                        ? "Your plan"
                        : "Starting…"
                      : `${own?.live ? "Switch to" : "Get"} ${name}`}
                </Button>
              }
              small="Cancel anytime"
              lead={lead}
              items={items}
            />
          );
        })}
      </div>
      {own && (
        <Button icon={CreditCard} className={styles.portal} onClick={() => openAccountPage("portal")}>
          Change or cancel your plan, your card and invoices
        </Button>
      )}
    </>
  );
}

/** What a plan brings beyond the one before it. */
export function planFeatures(plans: readonly PlanOffer[], index: number): { lead: string; items: string[] } {
  // For the first plan, plans[-1] is undefined, so it gets the general list. So does an index past
  // the end.
  const [first, previous, plan] = [plans[0], plans[index - 1], plans[index]];
  if (!first || !previous || !plan) {
    return {
      lead: "What you get:",
      items: [
        "Pictures, sprites and animations every day",
        "Limits that start over each day and week",
        "More art for the money than credits",
        "Keep going on credits past a limit, if you like",
      ],
    };
  }
  // With times of 1, 4 and 10, the third plan says "10×" the first one's art and, as 10 / 4 is
  // 2.5, "2.5×" the second one's. For the second plan the previous times is 1, so that other line
  // would only say the same again and is left out.
  const ratio = plan.times / previous.times;
  const more = ratio === 2 ? "Twice" : `${round1(ratio)}×`;
  return {
    lead: `Everything in ${previous.name}, plus:`,
    items: [
      `${plan.times}× ${first.name}'s art, each day and week`,
      ...(previous.times > 1 ? [`${more} ${previous.name}'s art`] : []),
    ],
  };
}

/**
 * Plans say "Up to about" and the free card plain "About".
 */
function ArtLine({ month, upTo }: { month: MonthlyArt; upTo?: boolean }) {
  return (
    <>
      {upTo ? "Up to about" : "About"} <b>{figures(month.pictures)}</b> pictures or <b>{figures(month.animations)}</b>{" "}
      animations a month
    </>
  );
}

/** The free allowance. Signing in is how one gets it: the browser's page makes accounts, too. */
function FreeCard({ free, status }: { free: NonNullable<PlanCatalog["free"]>; status: AccountStatus | null }) {
  const signingIn = useStore(account, (state) => state.signingIn);
  // A status that is still null counts as not signed in.
  const { signedIn = false, error } = status ?? {};
  const isMine = Boolean(status?.free);
  // The order decides: the free allowance first, then a live plan, then not being signed in, and
  // only then an unconfirmed email. The button is off for anyone signed in, so for them the label
  // just informs. `verified` must be exactly false; if it is missing, the last text shows.
  const label = isMine
    ? "Your plan"
    : status?.plan?.live
      ? "Yours without a plan"
      : !signedIn
        ? "Sign up free"
        : status?.verified === false
          ? "Confirm your email to start"
          : "Not on this account";
  const credits = figures(free.credits);
  return (
    <Card
      cells={0}
      badge={isMine ? "Your plan" : undefined}
      isMine={isMine}
      isLit={isMine}
      name="Free"
      about="For trying it out"
      price="$0"
      terms="no card needed"
      art={free.month && <ArtLine month={free.month} />}
      button={
        signingIn ? (
          <SigningIn autoFocus />
        ) : (
          <Button disabled={signedIn} onClick={account.signIn}>
            {label}
          </Button>
        )
      }
      small={!signedIn && error ? <span role="alert">{error}</span> : "One free account per person"}
      lead="What you get:"
      items={[
        `${credits} credits every month`,
        "Every art model, Quorvel and Drivane",
        `A fresh ${credits} each month: they don't pile up`,
        "Buy more credits whenever you like",
      ]}
    />
  );
}

type CardProps = {
  /**
   * 0 draws one dashed cell, 1 or 2 a single whole one, 3 to 6 three, and 7 or more seven.
   */
  cells: number;
  badge: string | undefined;
  /**
   * Only colours the badge here; whether the card stands out is up to isLit.
   */
  isMine: boolean;
  /** It stands out from the others. */
  isLit: boolean;
  name: string;
  about: string | undefined;
  price: string;
  terms: string;
  art: ReactNode;
  button: ReactNode;
  small: ReactNode;
  lead: string;
  /**
   * Each text is its own React key, so no two in a card may be the same.
   */
  items: string[];
};

function Card({ cells, badge, isMine, isLit, name, about, price, terms, art, button, small, lead, items }: CardProps) {
  return (
    <section aria-label={name} className={styles.card} data-lit={isLit}>
      <div className={styles.top}>
        <Cells count={cells} />
        {badge && <Badge tone={isMine ? "accent" : "default"}>{badge}</Badge>}
      </div>
      <h4>{name}</h4>
      <p className={styles.about}>{about}</p>
      <p className={styles.price}>
        <b>{price}</b>
        <span>
          USD / month
          <br />
          {terms}
        </span>
      </p>
      <p className={styles.art}>{art}</p>
      <div className={styles.buy}>{button}</div>
      <small>{small}</small>
      <p className={styles.lead}>{lead}</p>
      <ul>
        {items.map((item) => (
          <li key={item}>
            <Check />
            {item}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * From a cell's centre to its corners, in the units of the viewBox. It spaces the cells; they are
 * drawn a little smaller.
 */
const RADIUS = 6.5;

/** A plan's size as cells of a honeycomb; a dashed one for none. */
function Cells({ count }: { count: number }) {
  // The steps between the centres of upright hexagons: about 11.26 across and 9.75 down. A
  // neighbour in the next row is half a step across and one down, which is again about 11.26 away.
  const [w, h] = [Math.sqrt(3) * RADIUS, 1.5 * RADIUS];
  // One in the middle and its six neighbours. The outermost corners reach about 16.4 across and
  // 15.7 down, so a larger RADIUS soon needs a larger viewBox than 18 each way.
  const seven = [
    [0, 0],
    [w, 0],
    [-w, 0],
    [w / 2, h],
    [w / 2, -h],
    [-w / 2, h],
    [-w / 2, -h],
  ] as const;
  // Two above and one below, moved so that their middle is at 0,0: the heights are -3.25, -3.25
  // and 6.5, which add up to nothing.
  const three = [
    [-w / 2, -h / 3],
    [w / 2, -h / 3],
    [0, (2 * h) / 3],
  ] as const;
  const places = count >= 7 ? seven : count >= 3 ? three : ([[0, 0]] as const);
  return (
    <svg viewBox="-18 -18 36 36" aria-hidden className={styles.cells}>
      {places.map(([x, y]) => (
        <polygon key={`${x} ${y}`} points={hexagon(x, y)} strokeDasharray={count === 0 ? "2.6 2.2" : undefined} />
      ))}
    </svg>
  );
}

/**
 * The corners as the points of an SVG polygon. The 0.6 taken off the radius leaves a gap of about
 * 1 between neighbours, so that their outlines don't run into each other.
 */
function hexagon(x: number, y: number): string {
  const corners = Array.from({ length: 6 }, (_, k) => {
    // Starts at -90 degrees, which is straight up because y grows downwards in SVG, and goes on by
    // 60. Around 0,0 the first corner is at about 0,-5.9, so the cells stand on a point, as the
    // spacing in Cells needs.
    const angle = ((60 * k - 90) * Math.PI) / 180;
    return `${x + (RADIUS - 0.6) * Math.cos(angle)},${y + (RADIUS - 0.6) * Math.sin(angle)}`;
  });
  return corners.join(" ");
}
