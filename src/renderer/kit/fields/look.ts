import { classes } from "../classes.ts";
import styles from "./look.module.css";

/** The look that one-line fields, drop-downs and what stands in for them share. */
export const fieldLook = classes(styles.look, styles.line);
/** `fieldLook` at full width. */
export const fieldCls = classes(fieldLook, styles.wide);
/** The same look for areas of several lines. */
export const areaCls = classes(styles.look, styles.area, styles.wide);
