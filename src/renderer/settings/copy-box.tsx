/*
 * Shows a text with its tokens masked until the user asks to see them. The copy button writes
 * `text` itself, whether or not it is masked on screen.
 */
import { Check, Copy, Eye, EyeOff } from "lucide-react";
import { useEffect, useState } from "react";
import { Button, IconButton } from "../kit/buttons.tsx";
import { sayWhy } from "../window/telling.ts";
import styles from "./copy-box.module.css";

/**
 * Keeps the word Bearer and the space after it as $1, and takes the token up to a quote, a space
 * or "<", so the rest of a config line stays readable.
 */
const TOKEN = /(Bearer\s+)[^"\s<]+/g;
const COPIED_MS = 1500;

/** A text to copy, whole. A token in it can't be read over the user's shoulder. */
export function CopyBox({ text }: { text: string }) {
  const [shown, setShown] = useState(false);
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    // Puts the icon back after the wait; the cleanup stops the timer if the box goes away first.
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  // If nothing was replaced, the two texts are equal and there is no eye button.
  const masked = text.replace(TOKEN, "$1••••••••••••");
  return (
    <div className={styles.box}>
      <code>{shown ? text : masked}</code>
      {masked !== text && (
        <IconButton
          icon={shown ? EyeOff : Eye}
          label={shown ? "Hide the token" : "Show the token"}
          onClick={() => setShown(!shown)}
        />
      )}
      <Button
        size="sm"
        icon={copied ? Check : Copy}
        onClick={() =>
          navigator.clipboard.writeText(text).then(
            () => setCopied(true),
            (error) => sayWhy("Couldn't copy it", error),
          )
        }
      >
        Copy
      </Button>
    </div>
  );
}
