import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { type Tip, watchTitles } from "./titles.ts";
import styles from "./tooltips.module.css";

const GAP = 6;
const MARGIN = 8;

/** Shows every `title` of the window in the studio's own look. Mounted once, at the root. */
export function Tooltips() {
  const [tip, setTip] = useState<Tip>();
  const box = useRef<HTMLDivElement>(null);

  useEffect(() => watchTitles(setTip), []);

  useLayoutEffect(() => {
    if (!tip || !box.current) return;
    const { offsetWidth: width, offsetHeight: height } = box.current;
    const middle = tip.at.left + tip.at.width / 2 - width / 2;
    const left = Math.max(MARGIN, Math.min(middle, innerWidth - width - MARGIN));
    const below = tip.at.bottom + GAP;
    const top = below + height + MARGIN <= innerHeight ? below : tip.at.top - GAP - height;
    box.current.style.translate = `${Math.round(left)}px ${Math.round(top)}px`;
  }, [tip]);

  if (!tip) return null;
  return createPortal(
    <div ref={box} role="tooltip" className={styles.tooltip}>
      {tip.text}
    </div>,
    document.body,
  );
}
