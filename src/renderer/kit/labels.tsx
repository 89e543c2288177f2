import { LoaderCircle } from "lucide-react";
import type { ComponentProps, ComponentType, ReactNode } from "react";
import { classes } from "./classes.ts";
import styles from "./labels.module.css";
import logo from "./logo.svg";

/** An icon as `lucide-react` makes them. Whoever shows it gives it its size. */
export type Icon = ComponentType<{ className?: string }>;

export type BadgeTone = "default" | "accent" | "good" | "bad" | "warn";

const FROM_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/**
 * What a user or their AI partner wrote: a title, a name, a pitch. It runs in its own direction, whatever the window's
 * language is, and so do its full stop and its "…", but it stands on the same side as what is around it. Where it is cut,
 * the class that cuts belongs on this.
 */
export function Words({ children, className, ...span }: ComponentProps<"span"> & { children: string }) {
  const dir = FROM_RIGHT.test(children) ? "auto" : undefined; // lists have thousands, and the browser reads each for it
  return (
    <span dir={dir} {...span} className={classes(styles.words, className)}>
      {children}
    </span>
  );
}

/** The direction in which a text runs, for a box that is to stand on the same side with everything it holds. */
export function directionOf(text: string): "ltr" | "rtl" {
  return FROM_RIGHT.test(/\p{L}/u.exec(text)?.[0] ?? "") ? "rtl" : "ltr";
}

/** A small inline label. */
export function Badge({
  tone = "default",
  title,
  children,
}: {
  tone?: BadgeTone;
  title?: string;
  children: ReactNode;
}) {
  return (
    <span className={styles.badge} data-tone={tone} title={title}>
      {children}
    </span>
  );
}

/** A small heading in capitals, in faint text. */
export function SectionLabel({ children }: { children: ReactNode }) {
  return <div className={styles.section}>{children}</div>;
}

/** A key cap: "Ctrl+K". */
export function Kbd({ children }: { children: ReactNode }) {
  return <kbd className={styles.key}>{children}</kbd>;
}

/** A small spinning loader in the accent colour. */
export function Spinner({ className }: { className?: string }) {
  return <LoaderCircle className={classes(styles.spinner, className)} />;
}

/** The studio's logo. Whoever shows it gives it its size. */
export function Logo({ className }: { className?: string }) {
  return <img src={logo} alt="" draggable={false} className={className} />;
}

/** A slim bar over a panel: its icon and title, and actions (the children) at the right end. */
export function PanelHeader({
  title,
  icon: TitleIcon,
  children,
}: {
  title: string;
  icon?: Icon;
  children?: ReactNode;
}) {
  return (
    <header className={styles.panelHeader}>
      {TitleIcon && <TitleIcon />}
      <h2 dir="auto">{title}</h2>
      {children}
    </header>
  );
}

/** What a page shows when it holds nothing yet: an icon, a title, and what to do about it. */
export function Empty({ icon: EmptyIcon, title, children }: { icon: Icon; title: string; children?: ReactNode }) {
  return (
    <div className={styles.empty}>
      <span className={styles.tile}>
        <EmptyIcon />
      </span>
      <h2>{title}</h2>
      <div className={styles.emptyText}>{children}</div>
    </div>
  );
}

/** A bar across the page that says what holds for all of it, for as long as it does. Its children are actions. */
export function Strip({
  tone = "warn",
  icon: StripIcon,
  text,
  children,
}: {
  tone?: "warn" | "bad";
  icon: Icon;
  text: string;
  children?: ReactNode;
}) {
  return (
    <div role="status" className={styles.strip} data-tone={tone}>
      <StripIcon />
      <span>{text}</span>
      {children}
    </div>
  );
}
