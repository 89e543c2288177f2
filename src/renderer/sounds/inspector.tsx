/*
 * Edits one sound of the design and lets the user hear it, have it made from its description or
 * upload a file for it. SoundInspector calls useSoundWork once and shares the result with Making
 * and OwnFile, so a single busy flag locks making, uploading and removing against each other, and
 * a single problem line serves playing, making and uploading. Field changes go through
 * changeSound, which merges them into the sound as it is when the edit is applied. For the same
 * reason playing, making and removing look the sound up anew by its id and don't rely on the one
 * that was drawn.
 */
import { Play, Sparkles, Square, Trash2, Upload } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { soundAudio, soundMaker } from "../../shared/brief/sounds.ts";
import { byId } from "../../shared/design/lookup.ts";
import { FileKey } from "../../shared/design/records/primitives.ts";
import { Sound } from "../../shared/design/records/sound.ts";
import { madeSeconds, soundLoops } from "../../shared/design/sound-facts.ts";
import { round1 } from "../../shared/numbers.ts";
import { MAX_SOUND_PROMPT } from "../../shared/paid-models.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import { formatCents, soundCents } from "../../shared/planning/prices.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { Checkbox, Select } from "../kit/fields/choices.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { Slider } from "../kit/fields/slider.tsx";
import { Field, TextBox, TextInput } from "../kit/fields/text-fields.tsx";
import { PanelHeader } from "../kit/labels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { draftKey } from "../window/stored.ts";
import { figures, plainError } from "../window/words.ts";
import { changeSound, isStandard, removeSoundLines, sourceText } from "./game-sounds.ts";
import styles from "./inspector.module.css";
import { isPlaying, playSound, stopSound, usePlaying } from "./player.ts";

/**
 * The values have to be kinds that the Sound schema knows: the picked one is parsed with it, and
 * parse throws on anything else.
 */
const KINDS = [
  { value: "sfx", label: "Sound effect" },
  { value: "music", label: "Music (loops)" },
  { value: "ambience", label: "Ambience (loops)" },
];

const DESCRIBE = {
  sfx: "a heavy wooden door creaks open slowly, then thuds shut",
  music: "calm lo-fi piano and soft drums, 80 BPM, a cozy village at dusk",
  ambience: "gentle rain on leaves, distant thunder, a forest at night",
} as const;

/**
 * In characters. Music has this limit of its own, and the other kinds share MAX_SOUND_PROMPT.
 */
const MAX_MUSIC_PROMPT = 1000;

/**
 * Shown beside the checkbox only while the sound has no loop value of its own; once the user ticks
 * or clears it, the value is stored and the note goes.
 */
const DEFAULT_LOOP = {
  sfx: "(the default for effects)",
  music: "(the default for music)",
  ambience: "(the default for ambience)",
} as const;

/** Has the user choose one file that a game can play. */
function pickSoundFile(): Promise<File | undefined> {
  // Lists endings and media types, as a file chooser may go by either. It narrows what is offered
  // but doesn't check the file, so the upload can still be refused.
  const accept = ".wav,.ogg,.mp3,audio/wav,audio/ogg,audio/mpeg";
  const chooser = Object.assign(document.createElement("input"), { type: "file", accept });
  return new Promise((resolve) => {
    chooser.onchange = () => resolve(chooser.files?.[0]);
    // Without this, closing the chooser would leave the promise open and upload waiting on it.
    chooser.oncancel = () => resolve(undefined);
    chooser.click();
  });
}

type InspectorProps = {
  /**
   * As it was drawn last. What acts on the sound finds the newest one by id.
   */
  sound: Sound;
  /** It was added just now, and wants a description. */
  fresh: boolean;
  /** It has been removed. */
  onClose(): void;
};

/** Everything about one sound: hearing it, making it, tuning it. */
export function SoundInspector({ sound, fresh, onClose }: InspectorProps) {
  const { apply, applyPlan, save } = useBlueprint();
  const readOnly = useReadOnly();
  // The id stays the same when the user renames the key, so edits find the sound by id, while the
  // player and the file path go by key.
  const { id, key, name, kind, volume, pitch_var: pitchVar, loop } = sound;
  const work = useSoundWork(sound);
  const playing = usePlaying() === key;
  // Without audio the play button is disabled. The path shown takes its ending from here only for
  // an uploaded file: an uploaded Ogg shows its own kind, a made sound shows "wav".
  const audio = soundAudio(sound);
  // Returns what save gives, so a field's onSave can pass it on. The key field answers with a
  // message instead when the text isn't a valid key, such as "Sword Swing".
  const set = (changes: Partial<Sound>) => save(changeSound(id, changes));

  async function remove(): Promise<void> {
    // Planned from the newest design, so the question names the sound as it is now and the edit
    // carries its current key, even if it was renamed since the last drawing.
    const result = await applyPlan(({ sounds }) => {
      const newest = byId(sounds).get(id);
      if (!newest) return { error: "It was removed already" };
      return {
        edits: [{ type: "sound.remove", key: newest.key }],
        ask: {
          title: `Remove the sound ${newest.name}?`,
          lines: removeSoundLines(newest),
          confirm: "Remove",
          danger: true,
        },
      };
    });
    // Anything but a success leaves the inspector open and the sound playing.
    if (!result?.ok) return;
    stopSound();
    onClose();
  }

  return (
    <section aria-label="Sound" className={styles.inspector}>
      <PanelHeader title="Sound">
        <code className={styles.path}>
          res://assets/sounds/{key}.{(sound.source === "uploaded" && audio?.kind) || "wav"}
        </code>
      </PanelHeader>
      <div className={styles.fields}>
        <div className={styles.line}>
          <Button
            variant="primary"
            icon={playing ? Square : Play}
            disabled={!audio}
            title={audio ? undefined : "It has no audio yet"}
            onClick={playing ? stopSound : work.play}
          >
            {playing ? "Stop" : "Play"}
          </Button>
          {/* In the source's place: a line of its own would move every field while the user types. */}
          {work.problem !== undefined ? (
            <p role="alert" className={styles.problem}>
              {work.problem}
            </p>
          ) : (
            <span role="status" className={styles.source} data-warn={(!audio && work.busy !== "make") || undefined}>
              {work.busy === "make" ? "being made…" : sourceText(sound)}
            </span>
          )}
        </div>
        <Field label="Name">
          <TextInput required maxLength={60} value={name} onSave={(text) => set({ name: text })} />
        </Field>
        <Field label="Key: what the game plays it by (renaming updates every reference)">
          <TextInput
            required
            savesWhole
            spellCheck={false}
            maxLength={80}
            value={key}
            onSave={(text) =>
              FileKey.safeParse(text).success
                ? set({ key: text })
                : "A key is lowercase letters, digits and underscores, e.g. sword_swing."
            }
          />
        </Field>
        <Field label="Kind">
          <Select
            value={kind}
            options={KINDS}
            onChange={(picked) => void apply(changeSound(id, { kind: Sound.shape.kind.parse(picked) }))}
          />
        </Field>
        <Making sound={sound} fresh={fresh} work={work} />
        <OwnFile sound={sound} work={work} />
        <Slider
          label="Volume"
          min={-40}
          max={12}
          step={0.5}
          value={volume}
          format={(decibels) => `${decibels > 0 ? "+" : ""}${decibels} dB`}
          onSave={(next) => set({ volume: next })}
        />
        {kind === "sfx" && (
          <Slider
            label="Pitch variation each play"
            min={0}
            max={0.5}
            step={0.01}
            value={pitchVar}
            format={(share) => `±${Math.round(share * 100)}%`}
            onSave={(next) => set({ pitch_var: next })}
          />
        )}
        <Checkbox
          label="Loops"
          note={loop === undefined ? DEFAULT_LOOP[kind] : undefined}
          checked={soundLoops(sound)}
          onChange={(loops) => void apply(changeSound(id, { loop: loops }))}
        />
        {!readOnly && (
          <footer className={styles.line}>
            <Button size="sm" variant="danger" icon={Trash2} disabled={work.busy !== undefined} onClick={remove}>
              Remove sound
            </Button>
            {isStandard(key) && <span className={styles.hint}>the game plays {key} silently then</span>}
          </footer>
        )}
      </div>
    </section>
  );
}

/**
 * Taken from the hook itself, so the props of Making and OwnFile follow whatever it returns.
 */
type Work = ReturnType<typeof useSoundWork>;

/** Hearing, making and uploading a sound, and what went wrong with that. */
function useSoundWork({ id }: Sound) {
  const { id: gameId, latest } = useBlueprint();
  // Covers jobs that this inspector didn't start. Its own busy state comes first, so a running
  // upload still reads as an upload.
  const isMade = useBlueprintState(({ project }) => project.generating.includes(jobKey.sound(id)));
  const [busy, setBusy] = useState<"make" | "upload">();
  const [problem, setProblem] = useState<string>();
  // A ref and not state: make reads it after a long wait, when a value caught in its closure would
  // be out of date.
  const isShown = useRef(true);
  useEffect(() => {
    // Set again and not just at the start, because React's strict mode runs the cleanup and the
    // effect once more on mounting in development, which would leave it false.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  // Undefined once the sound has been removed, so callers have to check.
  const newest = () => byId(latest().sounds).get(id);

  // Only effects vary in pitch, and only if asked to. An effect with pitch_var 0.1 plays with 0.1
  // from the button and with 0 right after it was made, so a new take is heard as it is; music
  // gets 0 both times. The result of playSound becomes the problem line, so undefined clears an
  // earlier message.
  async function play(varies = true): Promise<void> {
    const sound = newest();
    if (!sound) return;
    const pitchVar = varies && sound.kind === "sfx" ? sound.pitch_var : 0;
    setProblem(await playSound(gameId, sound.key, { volumeDb: sound.volume, pitchVar }));
  }

  return {
    /** A sound can also be made for somebody else: all at once, or for the AI partner. */
    busy: busy ?? (isMade ? "make" : undefined),
    problem,
    // Wrapped so that the click event doesn't end up as varies.
    play: () => play(),

    async make(): Promise<void> {
      const sound = newest(); // with what was typed just before
      // A description of blanks counts as none. This comes before the busy flag is set, so
      // returning here leaves nothing to undo.
      if (!sound?.prompt?.trim()) return setProblem("Describe it first");
      setBusy("make");
      setProblem(undefined);
      // The call takes a list of keys and answers with a list of outcomes; one key goes in, and
      // the first outcome is read. A rejection is given the same shape, so the check below covers
      // both, and a missing outcome as well.
      const [outcome] = await plumora.audio
        .make(gameId, [sound.key])
        .catch((error) => [{ ok: false, error: plainError(error) }]);
      // Cleared before the outcome is looked at, so that the failure path also frees the buttons.
      setBusy(undefined);
      if (!outcome?.ok) return setProblem(outcome?.error || "couldn't make it");
      // Music takes a minute: by now the user may be elsewhere, or hear something else.
      if (isShown.current && !isPlaying()) await play(false);
    },

    async upload(): Promise<void> {
      // The open chooser doesn't count as busy yet, and cancelling it leaves an earlier problem on
      // the screen.
      const file = await pickSoundFile();
      if (!file) return;
      setBusy("upload");
      try {
        const bytes = new Uint8Array(await file.arrayBuffer());
        // Uploads go by the sound's id, unlike making, which goes by its key.
        const answer = await plumora.audio.upload(gameId, id, bytes, file.name);
        setProblem(answer.ok ? undefined : answer.error || "couldn't upload it");
      } catch (error) {
        // The fixed text stands in if plainError gives an empty one, which would show as a blank
        // alert.
        setProblem(plainError(error) || "couldn't upload it");
      }
      // Runs after success and failure alike, since the catch doesn't throw again.
      setBusy(undefined);
    },
  };
}

/** The description, and the sound that is made from it. */
function Making({ sound, fresh, work }: { sound: Sound; fresh: boolean; work: Work }) {
  const { id: gameId, save } = useBlueprint();
  // A sound without a description counts as an empty one here, so its length can be measured.
  // Saving goes the other way: text that is blank after trimming is stored as undefined.
  const { id, kind, prompt = "", source, file } = sound;
  const maker = soundMaker(sound);
  // Needs both: a sound whose source is "none" may still have a file, and then counts as not made.
  // The button then reads "Make it", and OwnFile offers the old file.
  const wasMade = source === "generated" && file !== undefined;
  const isMusic = kind === "music";
  // Saving refuses trimmed text longer than this. A description that is already longer stays and
  // gets a warning: music with 1040 characters is told that the last 40 wouldn't be heard.
  const most = isMusic ? MAX_MUSIC_PROMPT : MAX_SOUND_PROMPT;
  return (
    <div className={styles.box}>
      <Field
        label={
          isMusic
            ? "Describe the music: genre, instruments, mood, tempo (BPM), where it plays"
            : "Describe the sound: what makes it, its material and size, the action, the space"
        }
      >
        <TextBox
          rows={3}
          keepAs={draftKey(gameId, id, "prompt")}
          placeholder={DESCRIBE[kind]}
          startsSelected={fresh}
          most={most}
          value={prompt}
          onSave={(text, joined) =>
            text.trim().length > most
              ? `at most ${figures(most)} characters fit`
              : save(changeSound(id, ({ prompt = "" }) => ({ prompt: joined(prompt).trim() || undefined })))
          }
        />
      </Field>
      {prompt.length > most && (
        <p className={styles.hint} data-warn>
          {maker} takes {most} characters: it wouldn't hear the last {prompt.length - most} of these.
        </p>
      )}
      <div className={styles.line}>
        <PaidButton
          icon={Sparkles}
          variant={wasMade ? "secondary" : "primary"}
          label={work.busy === "make" ? "Making…" : wasMade ? "Make another take" : "Make it"}
          price={formatCents(soundCents(sound))}
          busy={work.busy === "make"}
          disabled={work.busy !== undefined}
          title={
            prompt.trim() ? `${maker} makes it from the description; each take replaces the last` : "Describe it first"
          }
          onPay={work.make}
        />
        {!isMusic && (
          <span
            className={styles.seconds}
            title={`How long ${maker} makes it; an effect is trimmed to the sound afterwards`}
          >
            <NumberField
              required
              min={0.5}
              max={30}
              step={0.5}
              unit="s"
              aria-label="Length in seconds"
              value={madeSeconds(sound)}
              onSave={(seconds = 0.5) => save(changeSound(id, { seconds: round1(seconds) }))}
            />
          </span>
        )}
        <span className={styles.maker}>{wasMade ? `made by ${maker} 1.0` : maker}</span>
      </div>
      {isMusic && <p className={styles.hint}>About a minute to make. It loops on the beat; the intro plays once.</p>}
    </div>
  );
}

function OwnFile({ sound, work }: { sound: Sound; work: Work }) {
  const { apply } = useBlueprint();
  const readOnly = useReadOnly();
  const { id, source, file } = sound;
  // Set only while an uploaded file is the source in use; it decides between "Replace the file"
  // and "Upload a file".
  const used = source === "uploaded" ? soundAudio(sound) : null;
  // With the source at "none", only the file's name still tells where it came from. One like
  // "door-made-2.wav" is put back as "generated" and "door.wav" as "uploaded"; just the source
  // changes, and the file stays as it is.
  const isTake = file?.includes("-made-");
  // Comes after the hooks, because React needs them called in the same order at each drawing, also
  // when readOnly changes.
  if (readOnly) return null;
  return (
    <Field label="Or your own file">
      <span className={styles.line}>
        <Button
          size="sm"
          icon={Upload}
          busy={work.busy === "upload"}
          disabled={work.busy !== undefined}
          onClick={work.upload}
        >
          {used ? "Replace the file" : "Upload a file"}
        </Button>
        <span className={styles.hint}>WAV, Ogg or MP3{used && ` · using the ${used.kind} file`}</span>
      </span>
      {source === "none" && file !== undefined && (
        <button
          type="button"
          className={styles.again}
          onClick={() => apply(changeSound(id, { source: isTake ? "generated" : "uploaded" }))}
        >
          {isTake ? `Use the sound ${soundMaker(sound)} made again` : "Use the uploaded file again"}
        </button>
      )}
    </Field>
  );
}
