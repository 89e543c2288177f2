/*
 * Shows the sounds of the open game as cards in groups, and beside them the picked one to edit.
 * The pick is kept as an id and looked up in the design at each drawing, so the pane follows
 * edits. Adding goes through `apply`, whose result gives the id to pick next. Playing goes through
 * the window's one player, which knows a sound by its key alone: cards compare their key with it,
 * and the page stops it when that key or the page itself goes.
 */
import { AudioLines, CloudRain, Music, Play, Plus, Sparkles, Square, Volume2 } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { toMake } from "../../shared/brief/sounds.ts";
import { byId, byKey } from "../../shared/design/lookup.ts";
import { type Sound, STANDARD_SOUND_PROMPTS, type StandardSoundKey } from "../../shared/design/records/sound.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import { formatCents, soundCents } from "../../shared/planning/prices.ts";
import { usePendingHover } from "../changes/pending-card.tsx";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { focusItem, itemAt, takeOver } from "../kit/items.ts";
import { Empty, SectionLabel, Spinner, Words } from "../kit/labels.tsx";
import { Page } from "../kit/page.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState, useSentTo } from "../state/blueprint.ts";
import { say } from "../window/telling.ts";
import { counted } from "../window/words.ts";
import { newSoundEdit, soundGroups, sourceText, standardSoundEdits } from "./game-sounds.ts";
import { SoundInspector } from "./inspector.tsx";
import { playSound, stopSound, usePlaying } from "./player.ts";
import styles from "./sounds-page.module.css";

/** For a button that goes once its work is done: by keyboard one goes on at this sound's card, or else at `start`. */
function goOnAt(id = "", start?: HTMLElement | null): void {
  // Looked up inside the frame callback, not at the call: a sound that was just added has no card
  // until React has drawn it.
  const card = () => document.querySelector<HTMLElement>(`[data-pick="${CSS.escape(id)}"]`);
  requestAnimationFrame(() => takeOver(card() ?? start));
}

/** The game's own sounds: what it plays, by which key, and where each one's audio comes from. */
export function SoundsPage({ id }: { id?: string }) {
  const { apply, latest, select } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const intro = useRef<HTMLParagraphElement>(null);
  const { sounds } = design;
  // Taken from the list at the first drawing only. It may later name a sound that is gone; `sound`
  // is then undefined and the pane shows its empty state.
  const [picked, setPicked] = useState(sounds[0]?.id);
  /** The one that was added last, and wants a description. */
  const [added, setAdded] = useState<string>();
  const sound = byId(sounds).get(picked);
  const { effects, music, standard } = soundGroups(design);

  // Checks the latest design, not the drawn one. An id that no sound has leaves the pick as it
  // was.
  useSentTo(id, (asked) => {
    if (byId(latest().sounds).has(asked)) setPicked(asked);
  });
  // Without a dependency list this runs after every drawing. That ends in no loop because `select`
  // compares what it gets with what it holds, and sets nothing when they are equal.
  useEffect(() => select(sound ? [{ kind: "sound", id: sound.id, label: sound.name }] : []));
  // Hands `stopSound` over as the cleanup, so leaving the page ends the sound, and also a play
  // whose audio is still on its way.
  useEffect(() => stopSound, []);
  const playing = usePlaying();
  // The player keeps the key it was started with. If "bell" plays and is renamed to "gong", no
  // sound has the key "bell" any more and this turns true.
  const isLost = playing !== undefined && !byKey(sounds).has(playing);
  useEffect(() => {
    if (isLost) stopSound(); // it was renamed or removed, and no button could end it
  }, [isLost]);

  // The edit is made from the newest design, so its key is chosen among the sounds that exist
  // then. The same id goes into both states: that is what makes the inspector `fresh`.
  async function add(kind: Sound["kind"]): Promise<void> {
    const { ok, id: made } = await apply((newest) => newSoundEdit(newest, kind));
    if (!ok || made === undefined) return;
    setPicked(made);
    setAdded(made);
  }
  // A single added sound is picked; after "Add all" the pick stays. The card to go on at is sought
  // in `latest()`, since `sounds` here still dates from before the edit.
  async function addStandard(keys: readonly StandardSoundKey[]): Promise<void> {
    const { ok, id: made } = await apply((newest) => standardSoundEdits(newest, keys));
    if (ok && keys.length === 1 && made !== undefined) setPicked(made);
    goOnAt(byKey(latest().sounds).get(keys[0])?.id);
  }
  // Goes on at the next card in the order of the page, or else at the one before. With the last of
  // three picked, `at` is 2, `listed[3]` is undefined and `listed[1]` is taken. With no card left,
  // the intro takes the focus.
  function close(): void {
    const listed = [...effects, ...music];
    const at = listed.findIndex((each) => each.id === picked);
    setPicked(undefined);
    goOnAt((listed[at + 1] ?? listed[at - 1])?.id, intro.current);
  }

  const cards = (list: readonly Sound[]) =>
    list.map((each) => (
      <SoundCard key={each.id} sound={each} active={each.id === picked} onPick={() => setPicked(each.id)} />
    ));
  // The inspector has the sound's id as its key: picking another sound mounts a new one, so no
  // state passes from one sound to the next. Read-only hides the ways to add and make, while the
  // cards still play and can be picked.
  return (
    <Page className={styles.page}>
      <div className={styles.list}>
        <p ref={intro} tabIndex={-1} className={styles.intro}>
          The game plays each sound by its key. Describe a sound and Zint (effects, ambience) or Murl (music) makes it
          with your credits, or upload a file.
        </p>
        {!readOnly && (
          <div className={styles.toolbar}>
            <MakeAll sounds={sounds} />
            <Button
              size="sm"
              icon={Plus}
              title="A sound effect to describe, for Zint to make"
              onClick={() => add("sfx")}
            >
              Effect
            </Button>
            <Button size="sm" icon={Music} onClick={() => add("music")}>
              Music
            </Button>
            <Button size="sm" icon={CloudRain} onClick={() => add("ambience")}>
              Ambience
            </Button>
          </div>
        )}
        <Group title="Effects" count={effects.length}>
          {effects.length > 0 ? cards(effects) : "No effects yet: add one to describe, or add the standard ones below."}
        </Group>
        <Group title="Music and ambience" count={music.length}>
          {music.length > 0
            ? cards(music)
            : "No music yet: add a track with + Music, describe it and make it, or upload a file."}
        </Group>
        {standard.length > 0 && !readOnly && (
          <Group
            wide
            title="Standard sounds"
            count={standard.length}
            hint="The game plays these by itself (jumps, landings, menus): silent until it has them. Each starts from a description you can make fit the game."
            right={
              <Button size="xs" onClick={() => addStandard(standard)}>
                Add all {standard.length}
              </Button>
            }
          >
            {standard.map((key) => (
              <div key={key} data-item className={styles.standard}>
                <span className={styles.words}>
                  <code>{key}</code>
                  <small title={STANDARD_SOUND_PROMPTS[key]}>{STANDARD_SOUND_PROMPTS[key]}</small>
                </span>
                <Button
                  size="xs"
                  aria-label={`Add ${key}`}
                  title="Add it with this description, to make it fit the game and make it"
                  onClick={() => addStandard([key])}
                >
                  Add
                </Button>
              </div>
            ))}
          </Group>
        )}
      </div>
      <div className={styles.pane}>
        {sound ? (
          <SoundInspector key={sound.id} sound={sound} fresh={sound.id === added} onClose={close} />
        ) : sounds.length > 0 ? (
          <Empty icon={Volume2} title="Pick a sound">
            Its description or file, volume, pitch and loop show here, with a Play button.
          </Empty>
        ) : (
          <Empty icon={AudioLines} title="No sounds of the game's own yet">
            Add an effect, music or ambience to describe, or the standard sounds: its settings show here.
          </Empty>
        )}
      </div>
    </Page>
  );
}

/** Makes every sound that is described and silent. */
function MakeAll({ sounds }: { sounds: readonly Sound[] }) {
  const { id: gameId, latest } = useBlueprint();
  // This is the project's list, so sounds whose making was started elsewhere drop out of `waiting`
  // too.
  const generating = useBlueprintState(({ project }) => project.generating);
  /** What is being made costs so much; those sounds wait no longer. */
  const [making, setMaking] = useState<string>();
  // Outlives the button: when nothing waits, this is what the status tells. At 0, as when the page
  // opens, it tells nothing.
  const [made, setMade] = useState(0);
  /** The first of those that were made last. */
  const first = useRef<string>(undefined);
  const waiting = sounds.filter((sound) => toMake(sound) && !generating.includes(jobKey.sound(sound.id)));
  const price = formatCents(waiting.reduce((sum, sound) => sum + soundCents(sound), 0));
  // Both parts are needed: while sounds are being made they count as generating and `waiting` can
  // be empty, yet the button has to stay until the outcomes are in.
  const isOver = waiting.length === 0 && !making;
  // Runs once the button has gone. Sounds that failed and still lack audio keep `waiting` filled,
  // so then the button stays and the focus isn't moved.
  useEffect(() => {
    if (isOver) goOnAt(first.current);
  }, [isOver]);

  async function make(): Promise<void> {
    // What the price was for, as far as it is still to be made.
    const keys = waiting.flatMap(({ id }) => {
      // Sought by id, as the key may have changed since the drawing. If "bell" and "step" were
      // waiting and "bell" got a file meanwhile, only "step" is made.
      const newest = byId(latest().sounds).get(id);
      return newest && toMake(newest) ? [newest.key] : [];
    });
    if (keys.length === 0) return;
    // Noted before the making starts, because `waiting` no longer has these sounds when the effect
    // above needs the first one.
    first.current = waiting[0]?.id;
    // Holds the price that was agreed to; `price` itself falls as the sounds leave `waiting`.
    setMaking(price);
    try {
      const outcomes = await plumora.audio.make(gameId, keys);
      const errors = outcomes.flatMap((outcome) => (outcome.ok ? [] : [outcome.error]));
      // Some may fail while others succeed: of 3 keys with 1 error, 2 count as made and the notice
      // says "1 of 3". Only the first error is quoted.
      setMade(keys.length - errors.length);
      if (errors.length > 0) {
        say(`${errors.length} of ${keys.length} couldn't be made: ${errors[0] || "failed"}`, "warn");
      }
    } finally {
      // Also after a rejected call, which goes on to the caller: otherwise the button would stay
      // busy and disabled.
      setMaking(undefined);
    }
  }
  return (
    // A screen reader tells what changes in it: that they are being made, and that it is done.
    <span role="status" className={styles.making}>
      {isOver ? (
        made > 0 && `${counted(made, "sound")} made`
      ) : (
        <PaidButton
          variant="primary"
          icon={Sparkles}
          label={making ? "Making…" : `Make ${waiting.length}`}
          price={making ?? price}
          busy={making !== undefined}
          disabled={making !== undefined}
          title={`Zint and Murl make ${waiting.map(({ key }) => key).join(", ")} from their descriptions`}
          onPay={make}
        />
      )}
    </span>
  );
}

/**
 * A plain string as `children` stands for an empty group: it is shown as a paragraph, without the
 * arrow keys.
 */
type GroupProps = {
  title: string;
  count: number;
  hint?: string;
  wide?: boolean;
  right?: ReactNode;
  children: ReactNode;
};

/** A heading and its cards; the arrows lead from one card to the next. */
function Group({ title, count, hint, wide, right, children }: GroupProps) {
  // Keys that lead to no item keep their usual effect; for the others the default is prevented, so
  // that an arrow doesn't scroll the page as well.
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const next = itemAt(event.key, event.currentTarget);
    if (!next) return;
    event.preventDefault();
    // In a sound's card the Play button comes first and the one that picks it second, hence 1. A
    // standard sound's row has just its Add button, hence 0.
    focusItem(next, next.querySelector("[data-pick]") ? 1 : 0);
  }
  return (
    <section aria-label={title} className={styles.group}>
      <header>
        <SectionLabel>
          {title} · {count}
        </SectionLabel>
        {hint && <span>{hint}</span>}
        {right}
      </header>
      {typeof children === "string" ? (
        <p>{children}</p>
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the buttons in it
        <div className={styles.cards} data-wide={wide || undefined} onKeyDown={onKeyDown}>
          {children}
        </div>
      )}
    </section>
  );
}

function SoundCard({ sound, active, onPick }: { sound: Sound; active: boolean; onPick(): void }) {
  const { id: gameId } = useBlueprint();
  const { id, key, name, volume, pitch_var: pitchVar, kind } = sound;
  const playing = usePlaying() === key;
  // Picks a boolean rather than the list, so a card isn't drawn again when another sound's job
  // starts or ends.
  const busy = useBlueprintState(({ project }) => project.generating.includes(jobKey.sound(id)));
  const { badge, bind, card } = usePendingHover(`sound:${id}`);
  const source = busy ? "being made…" : sourceText(sound);
  // Rests on the wording of `sourceText`: "no audio: make it" is silent, "made by Murl" isn't.
  // "being made…" doesn't start that way either, so a busy sound's Play button isn't disabled.
  const silent = source.startsWith("no audio");

  async function play(): Promise<void> {
    // Only effects vary in pitch: a `pitch_var` of 0.1 gives a rate between 0.9 and 1.1 at each
    // play. Music and ambience pass 0 and keep a rate of 1.
    const problem = await playSound(gameId, key, { volumeDb: volume, pitchVar: kind === "sfx" ? pitchVar : 0 });
    // Undefined stands both for a sound that started and for one that another play or a stop
    // overtook, so neither brings up a warning.
    if (problem !== undefined) say(problem, "warn");
  }
  return (
    <div data-item data-active={active || undefined} className={styles.card} {...bind}>
      <PlayButton name={name} playing={playing} busy={busy} disabled={silent} onPlay={playing ? stopSound : play} />
      <button type="button" data-pick={id} aria-pressed={active} onClick={onPick}>
        <span>
          <Words>{name}</Words>
          {badge}
        </span>
        <span className={styles.source}>
          {key} · <span data-warn={silent || undefined}>{source}</span>
        </span>
      </button>
      {card}
    </div>
  );
}

/**
 * `onPlay` is whatever a click should do now: the card passes the stop while its sound plays.
 */
type PlayButtonProps = { name: string; playing: boolean; busy: boolean; disabled: boolean; onPlay(): void };

/**
 * The spinner goes before the other icons, but `busy` alone doesn't disable the button.
 */
function PlayButton({ name, playing, busy, disabled, onPlay }: PlayButtonProps) {
  return (
    <button
      type="button"
      aria-label={`${playing ? "Stop" : "Play"} ${name}`}
      title={disabled ? "It has no audio yet" : playing ? "Stop" : "Play"}
      disabled={disabled}
      className={styles.play}
      onClick={onPlay}
    >
      {busy ? <Spinner /> : playing ? <Square /> : <Play />}
    </button>
  );
}
