/*
 * Draws the button with the user's badge and the menu that opens from it. Two sources are
 * combined: the email in the window's settings decides whether anyone is signed in, and the
 * account's status adds staff, plan and credits. While a sign-in is under way, its waiting view
 * takes the place of both "Sign in" and "Sign out".
 */
import { ChevronsUpDown, CreditCard, ListChecks, LogIn, LogOut, Settings } from "lucide-react";
import { MenuDivider, MenuItem } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { openPlans, openSettings, openSetup } from "../window/dialogs.ts";
import { mod } from "../window/platform.ts";
import { useSettings } from "../window/settings.ts";
import { figures } from "../window/words.ts";
import styles from "./account-menu.module.css";
import { Initial, SigningIn } from "./account-parts.tsx";
import { account, useAccount } from "./account-state.ts";

/** Who is signed in, and the way to everything that isn't about one game. `compact`: only the round badge. */
export function AccountMenu({ compact }: { compact?: boolean }) {
  const { status, signingIn } = useAccount();
  const email = useSettings().account?.email;
  const isIn = email !== undefined;
  // Without an email the status is ignored, even if one is still held; without a status all three
  // are undefined.
  const { staff, plan, credits } = (isIn && status) || {};
  // Staff goes before the plan's name, and that before credits. Credits of 0 are still named;
  // unknown ones give "", which leaves the text out.
  const has = staff ? "Staff" : (plan?.name ?? (credits === undefined ? "" : `${figures(credits)} credits`));
  // Unlike `has`, this names credits and plan together, and is missing as long as the credits are
  // unknown.
  const left = credits === undefined ? undefined : `${figures(credits)} credits left${plan ? ` · ${plan.name}` : ""}`;
  // The filter drops an empty `has`, so that the email isn't followed by a lone separator.
  const about = isIn
    ? [email, has].filter(Boolean).join(" · ")
    : "Not signed in: art is paid with a Plumora account's credits";

  return (
    <Popover
      width={260}
      trigger={(props) => (
        <button
          {...props}
          type="button"
          title={about}
          aria-label={compact ? "Your account" : undefined}
          data-compact={compact}
          className={styles.trigger}
        >
          <Initial email={email ?? ""} />
          {!compact && (
            <>
              <span className={styles.name}>
                {email?.split("@")[0] ?? "Not signed in"}
                {has && <span> · {has}</span>}
              </span>
              <ChevronsUpDown />
            </>
          )}
        </button>
      )}
    >
      {(close) => {
        // Closes the menu first, so it is already told to go when a dialog is opened. What `act`
        // returns is dropped: an action passed here has to handle its own failures.
        const choose = (act: () => unknown) => () => {
          close();
          act();
        };
        return (
          <>
            <p className={styles.who}>{email ?? "Not signed in"}</p>
            <MenuItem
              icon={Settings}
              label="Settings"
              right={<span className={styles.key}>{mod(",")}</span>}
              onClick={choose(openSettings)}
            />
            {isIn && (
              <MenuItem
                icon={CreditCard}
                label="Plans and credits"
                hint={staff ? "Staff: your art is free" : left}
                onClick={choose(() => openPlans())}
              />
            )}
            <MenuItem icon={ListChecks} label="Check setup" onClick={choose(openSetup)} />
            <MenuDivider />
            {signingIn ? (
              <div className={styles.waiting}>
                <SigningIn onCancel={close} />
              </div>
            ) : isIn ? (
              <MenuItem icon={LogOut} label="Sign out" onClick={choose(account.signOut)} />
            ) : (
              <MenuItem
                icon={LogIn}
                label="Sign in"
                hint="Art is paid with your Plumora account's credits"
                onClick={choose(account.signIn)}
              />
            )}
          </>
        );
      }}
    </Popover>
  );
}
