import { Type } from "lucide-react";
import { useEffect } from "react";
import { Button, IconButton, Segmented } from "../kit/buttons.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import {
  DOC_FONTS,
  DOC_PAGES,
  DOC_SPACING,
  DOC_WIDTHS,
  isDefaultLook,
  loadUiFonts,
  SIZE_MAX,
  SIZE_MIN,
  setDocLook,
  useDocLook,
} from "./look.ts";
import styles from "./look-panel.module.css";

export function LookButton() {
  return (
    <Popover
      align="end"
      width={340}
      trigger={(props, open) => (
        <IconButton
          icon={Type}
          label="Document look"
          title="How the document looks: font, size, spacing, width and page"
          active={open}
          {...props}
        />
      )}
    >
      <LookPanel />
    </Popover>
  );
}

function LookPanel() {
  const look = useDocLook();
  useEffect(() => void loadUiFonts(), []);
  const choices = <Id extends string>(list: readonly { id: Id; label: string }[]) =>
    list.map(({ id, label }) => ({ value: id, label }));
  return (
    <div className={styles.panel}>
      <header className={styles.head}>
        <h2>Document look</h2>
        <span>just for you</span>
        <Button size="xs" variant="ghost" disabled={isDefaultLook(look)} onClick={() => setDocLook()}>
          Reset
        </Button>
      </header>
      <fieldset aria-label="Font" className={styles.fonts}>
        {DOC_FONTS.map(({ id, label, family }) => (
          <button
            key={id}
            type="button"
            title={label}
            aria-pressed={id === look.font}
            onClick={() => setDocLook({ font: id })}
          >
            <span style={{ fontFamily: family }}>Aa</span>
            <small>{label}</small>
          </button>
        ))}
      </fieldset>
      <div className={styles.row}>
        Size
        <input
          type="range"
          aria-label="Text size"
          min={SIZE_MIN}
          max={SIZE_MAX}
          value={look.size}
          onChange={({ target }) => setDocLook({ size: Number(target.value) })}
        />
        <output>{look.size}px</output>
      </div>
      <div className={styles.row}>
        Spacing
        <Segmented
          size="sm"
          name="Spacing"
          value={look.spacing}
          options={choices(DOC_SPACING)}
          onChange={(spacing) => setDocLook({ spacing })}
        />
      </div>
      <div className={styles.row}>
        Width
        <Segmented
          size="sm"
          name="Width"
          value={look.width}
          options={choices(DOC_WIDTHS)}
          onChange={(width) => setDocLook({ width })}
        />
      </div>
      <div className={styles.row}>
        Page
        <fieldset aria-label="Page" className={styles.pages}>
          {DOC_PAGES.map(({ id, label, swatch }) => (
            <button key={id} type="button" aria-pressed={id === look.page} onClick={() => setDocLook({ page: id })}>
              <span style={{ background: swatch }} />
              {label}
            </button>
          ))}
        </fieldset>
      </div>
      <Checkbox
        label="Show the contents beside the document"
        title="They show when the page has room for them beside the document"
        disabled={false}
        checked={look.contents}
        onChange={(contents) => setDocLook({ contents })}
      />
    </div>
  );
}
