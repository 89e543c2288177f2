/*
 * Turns a picked or typed number of dollars into credits and opens the account's page to buy them.
 * Both ways of choosing go through dollarsIn and then the catalog's limits, and that one checked
 * amount feeds the button, its label and the estimate below it. roughly rounds the estimate so
 * that it reads as one.
 */
import { useState } from "react";
import type { AccountStatus, PlanCatalog } from "../../shared/account.ts";
import { QUORVEL_HIGH, QUORVEL_MEDIUM } from "../../shared/paid-models.ts";
import { aboutPrice, DEFAULT_IMAGE_CENTS, IMAGE_CENTS, videoCents } from "../../shared/planning/prices.ts";
import { Button, Segmented } from "../kit/buttons.tsx";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { SectionLabel } from "../kit/labels.tsx";
import { useSettings } from "../window/settings.ts";
import { figures } from "../window/words.ts";
import { openAccountPage } from "./account-state.ts";
import styles from "./buy-credits.module.css";

/**
 * Texts, so that a preset is read by the same dollarsIn as what the user types. "other" is no
 * amount: it brings up the field.
 */
const AMOUNTS = ["10", "25", "50", "100", "other"] as const;

/** Credits for any whole number of dollars. */
export function BuyCredits({ catalog, status }: { catalog: PlanCatalog; status: AccountStatus | null }) {
  // perUsd is credits for a dollar; picture and animation are credits for one of each, and the
  // estimate divides by them. It is left out if either is missing or zero.
  const { minUsd, maxUsd, perUsd, picture, animation } = catalog.credits;
  const [picked, setPicked] = useState<(typeof AMOUNTS)[number]>("25");
  // Kept here and not in the field, so it is still there when the user goes to a preset and back
  // to Other.
  const [typed, setTyped] = useState("");
  useSettings(); // prices are in credits for whoever has an account

  const amount = dollarsIn(picked === "other" ? typed : picked);
  // Both limits count as valid. An empty or unreadable field gives undefined, which keeps the
  // button off and makes it name the range instead.
  const isValid = amount !== undefined && amount >= minUsd && amount <= maxUsd;
  const range = `$${minUsd} to $${maxUsd}`;
  // A model without a price of its own in the table is shown at the default one.
  const priceOf = (model: string) => aboutPrice((IMAGE_CENTS[model] ?? DEFAULT_IMAGE_CENTS).key);
  return (
    <div className={styles.form}>
      <p className={styles.left}>
        <b>{status?.credits === undefined ? "…" : figures(status.credits)}</b> credits left
        <span>Pay as you go</span>
      </p>
      <p>
        A picture is {priceOf(QUORVEL_MEDIUM)} with Quorvel 2.0 Medium or {priceOf(QUORVEL_HIGH)} with High, and a video
        animation {aboutPrice(videoCents())} a clip. A job that fails costs nothing.
      </p>
      <SectionLabel>Add credits</SectionLabel>
      <div className={styles.amounts}>
        <Segmented
          value={picked}
          options={AMOUNTS.map((value) => ({ value, label: value === "other" ? "Other" : `$${value}` }))}
          onChange={setPicked}
        />
        {picked === "other" && (
          <input
            // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here
            autoFocus
            inputMode="numeric"
            aria-label="Dollars of credits"
            placeholder={range}
            className={fieldCls}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
        )}
      </div>
      <Button
        size="lg"
        variant="primary"
        disabled={!isValid || !catalog.payments}
        onClick={() => openAccountPage(`credits:${amount}`)}
      >
        {isValid ? `Buy ${figures(amount * perUsd)} credits for $${amount}` : `Pick ${range}`}
      </Button>
      {isValid && picture && animation && (
        <p>
          About {figures(roughly((amount * perUsd) / picture))} pictures or{" "}
          {figures(roughly((amount * perUsd) / animation))} animations
        </p>
      )}
      <p className={styles.faint}>{perUsd} credits a dollar, paid with Stripe in the app's own window.</p>
      {status?.plan?.live && (
        <p className={styles.faint}>
          {status.overflow
            ? "Your plan's art uses credits only past its limits."
            : "Your plan's art doesn't use credits. To keep going on them past a limit, switch that on in Settings, under Usage."}
        </p>
      )}
    </div>
  );
}

/** A whole number of dollars as people type it, "$50" or "50"; nothing for anything else. */
export function dollarsIn(text: string): number | undefined {
  // One to four digits that don't start with 0, so 1 to 9999; the catalog's limits are checked by
  // the caller. " $50 " gives 50, while "0", "050", "12.5" and "1,000" give undefined.
  const digits = /^\$?([1-9]\d{0,3})$/.exec(text.trim())?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/** A count that doesn't claim to be exact. */
export function roughly(n: number): number {
  // Small counts are rounded down, so 19.9 is 19 and never a picture more than the credits pay
  // for.
  if (n < 20) return Math.floor(n);
  // The step grows with the count: 87 goes by 5 to 85, 456 by 10 to 460, and 1234 by 100 to 1200.
  // From 20 on it rounds to the nearest step, so the result can lie a little above the count.
  const step = n < 100 ? 5 : n < 1000 ? 10 : 100;
  return Math.round(n / step) * step;
}
