/*
 * Draws a form of fields on an otherwise empty page and puts `stage`, through which a test steers
 * and reads it, on the window. The record lives in `stage.game`, outside React: a field's save
 * goes to `apply`, which waits its turn, replaces the record after a delay and calls
 * `stage.redraw`, whereupon the form reads the new one. `show` has to come first, since rendering
 * the form is what sets a working `redraw`.
 */
import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../base.css";
import { saveAll } from "../../window/saving.ts";
import { PaidButton } from "../buttons.tsx";
import { Checkbox } from "../fields/choices.tsx";
import { ListField } from "../fields/list-field.tsx";
import { MarkdownField } from "../fields/markdown-field.tsx";
import { NumberField } from "../fields/number-field.tsx";
import { AddByName, TextInput } from "../fields/text-fields.tsx";
import { WindowOverlays } from "../overlays/telling.tsx";
import { Section } from "../page.tsx";

type Ability = { key: string; value: number; air: boolean };
type Game = { story: string; height: number | undefined; abilities: Ability[] };

const root = createRoot(document.body);

/** A page with several fields over one record, whose changes are answered one after the other, each a moment later. */
const stage = {
  game: { story: "", height: undefined, abilities: [] } as Game,
  /** The reason with which changes are refused. */
  problem: undefined as string | undefined,
  paid: [] as Game[],
  /** Why nothing more can be paid for. */
  busy: undefined as string | undefined,
  broken: false,
  answerMs: 30,
  saveAll,
  redraw(): void {},
  show(game: Game): void {
    Object.assign(stage, { game, problem: undefined, paid: [], busy: undefined, broken: false, answerMs: 30 });
    // The random key makes React mount a new form, so no state of the one before lives on.
    flushSync(() => root.render(<Form key={Math.random()} />));
  },
};
Object.assign(window, { stage });

let last: Promise<unknown> = Promise.resolve();

/**
 * `change` is called only once the earlier changes are answered, so it builds on their outcome:
 * abilities a and b added within 30 ms end as [a, b], where working both out at once would leave
 * just [b]. A refusal resolves to its reason and leaves the record as it was.
 */
function apply(change: (game: Game) => Partial<Game>): Promise<string | undefined> {
  const result = last.then(async () => {
    const next = { ...stage.game, ...change(stage.game) };
    await new Promise((resolve) => setTimeout(resolve, stage.answerMs));
    if (stage.problem !== undefined) return stage.problem;
    stage.game = JSON.parse(JSON.stringify(next)); // as it comes back from another process: equal, but not the same
    stage.redraw();
    return undefined;
  });
  last = result;
  return result;
}

function Form(): ReactNode {
  const [, redraw] = useState(0);
  // The count is there to force a render, as React can't see `stage.game` change. `flushSync` has
  // the new value drawn before `apply` resolves.
  stage.redraw = () => flushSync(() => redraw((n) => n + 1));
  const { story, height, abilities } = stage.game;
  return (
    <>
      <MarkdownField value={story} onSave={(story) => apply(() => ({ story }))} />
      <PaidButton
        label="Draw"
        price={story.includes("gold") ? "~$1.20" : "~4¢"}
        disabled={stage.busy}
        onPay={() => void stage.paid.push(stage.game)}
      />
      <NumberField
        aria-label="Height"
        value={height}
        onSave={(height) => apply(() => ({ height }))}
        min={0.25}
        max={24}
        step={0.25}
        unit="cells"
        placeholder="3 (default)"
      />
      <ListField
        label="Abilities"
        items={abilities}
        nameOf={({ key }) => key}
        create={() => ({ key: "", value: 1, air: true })}
        isComplete={({ key }) => key !== ""}
        onChange={(change) => apply(({ abilities }) => ({ abilities: change(abilities) }))}
      >
        {({ key, value, air }, set) => (
          <>
            <TextInput aria-label="Key" value={key} required onSave={(key) => set({ key })} />
            <NumberField aria-label="Value" value={value} required onSave={(value = 0) => set({ value })} />
            <Checkbox label="In air" aria-label="In air" checked={air} onChange={(air) => set({ air })} />
          </>
        )}
      </ListField>
      <AddByName
        label="Add by name"
        placeholder="wall_jump"
        onAdd={(key) => apply(({ abilities }) => ({ abilities: [...abilities, { key, value: 1, air: true }] }))}
      />
      <Section title="Fragile">{stage.broken ? <Broken /> : "whole"}</Section>
      <WindowOverlays />
    </>
  );
}

/**
 * Throws while React renders it. Setting `stage.broken` draws nothing by itself: it takes a
 * `redraw` to get here.
 */
function Broken(): never {
  throw new Error("no such picture");
}
