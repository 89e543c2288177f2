import { LoaderCircle } from "lucide-react";
import { classes } from "./classes.ts";
import styles from "./spinner.module.css";

/** A small spinning loader in the accent colour. */
export function Spinner({ className }: { className?: string }) {
  return <LoaderCircle className={classes(styles.spinner, className)} />;
}
