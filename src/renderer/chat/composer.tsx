/*
 * Draws the box in which the user writes to one chat, with its pictures, context chips, Stop and
 * Send, and below it the choices of model, effort and art. The draft lives in the chat's store and
 * not in the component: typing, pasting and texts from other pages go through methods of the chat,
 * and the store's new state renders the box again. Enter and the Send button pass the same check,
 * while a text from another page that is to be sent at once has a check of its own. The choices go
 * a separate way: they are read from the settings and stored there, for whichever chat is on
 * screen.
 */
import { ArrowUp, ChevronDown, ImagePlus, Square, X } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef } from "react";
import { useStore } from "zustand";
import { CHAT_EFFORTS, CHAT_MODELS, ENGINES } from "../../shared/engines.ts";
import { ART_MODES, type ChatChoices } from "../../shared/window-settings.ts";
import { IconButton } from "../kit/buttons.tsx";
import { MenuItem, MenuLabel } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { pickImages } from "../kit/pictures/picture-files.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";
import { sayWhy } from "../window/telling.ts";
import { type AgentInfo, onDraftAssistant } from "./agents.ts";
import type { Chat } from "./chat.ts";
import styles from "./composer.module.css";
import { type ContextChip, ContextChips } from "./context.tsx";
import { Pictures } from "./message.tsx";

type ComposerProps = {
  chat: Chat;
  agent: AgentInfo;
  /** Other pages can put a text here. */
  hearsPages: boolean;
  /** Art above it waits for the user's OK. */
  waiting: boolean;
  /** The AI can't be reached. */
  disabled: boolean;
  chips: readonly ContextChip[];
  onRemoveChip(key: string): void;
};

/** Where the user writes to the partner, also while it works. */
export function Composer({ chat, agent, hearsPages, waiting, disabled, chips, onRemoveChip }: ComposerProps) {
  const { id } = useBlueprint();
  const text = useStore(chat, (state) => state.text);
  const pictures = useStore(chat, (state) => state.pictures);
  const uploading = useStore(chat, (state) => state.uploading);
  // The selector boils the reply down to a boolean, so this subscription asks for a new render
  // when a reply begins or ends, not with each word of it.
  const busy = useStore(chat, ({ reply }) => reply !== null);
  const stopping = useStore(chat, (state) => state.stopping);
  const { engine } = useSettings().ai;
  const { name, hearsAtOnce } = ENGINES[engine];
  const field = useRef<HTMLTextAreaElement>(null);
  const spoken = useStore(chat, (state) => state.spoken);
  // What the focus effect below saw on its last run. It is a ref, since writing it must not cause
  // another render.
  const seen = useRef({ spoken, waiting });
  // Pictures alone make a message only while no reply is running. With two pictures and no text
  // this is false at rest and true while busy; text of nothing but spaces counts as none.
  const isEmpty = text.trim() === "" && (busy || pictures.length === 0);
  const cantSend = disabled || isEmpty || uploading > 0; // a message goes with all its pictures

  // The check is needed here as well as on the button, because Enter calls this without the button
  // and its disabled state.
  function send(): void {
    if (!cantSend) chat.send();
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Shift+Enter is left to the browser, which breaks the line. While an input method is
    // composing, Enter confirms the characters and must not send half a word.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // A held Enter fires again and again. The repeats have their default prevented too, so they
    // neither send a second message nor leave empty lines in the field.
    if (!event.repeat) send();
  }

  function onPaste(event: ClipboardEvent): void {
    // Without an image among the files the handler returns before preventDefault, and the browser
    // pastes the text as usual. With one, only the images are taken, and text on the same
    // clipboard isn't inserted.
    const images = [...event.clipboardData.files].filter(({ type }) => type.startsWith("image/"));
    if (images.length === 0) return;
    event.preventDefault();
    void chat.attach(images);
  }

  // The listener closes over chat, hearsPages and disabled, so it is registered anew when one of
  // them changes; with an old closure a text could land in the wrong chat. Its result tells the
  // asker whether the text was taken.
  useEffect(
    () =>
      onDraftAssistant((draft) => {
        if (!hearsPages) return false;
        field.current?.focus();
        // Sending at once needs an enabled box and a text that isn't blank. A blank one marked to
        // be sent falls through to the next branch and only replaces what is in the field.
        if (draft.send && !disabled && draft.text.trim()) {
          chat.say(draft.text);
        } else if (!disabled && field.current) {
          // As if it were typed: what stood there comes back with Ctrl+Z.
          field.current.select();
          // The command edits the field itself, and the input event it fires reaches onChange,
          // which writes the text to the chat. An empty text has nothing to insert, so the
          // selected old text is deleted instead.
          document.execCommand(draft.text ? "insertText" : "delete", false, draft.text);
        } else chat.write(draft.text);
        return true;
      }),
    [chat, hearsPages, disabled],
  );

  // A card that asks something closes once it is answered. Whoever types on does so here, instead of into nothing.
  useEffect(() => {
    // Either sign is enough: spoken has changed, or waiting has gone from true to false. When
    // waiting begins, nothing is answered yet. On the first run the ref holds the same values, so
    // mounting moves no focus.
    const isAnswered = spoken !== seen.current.spoken || (seen.current.waiting && !waiting);
    // The browser falls back to the body when the focused element disappears. Focus that sits
    // anywhere else belongs to the user and is left there.
    if (isAnswered && document.activeElement === document.body) field.current?.focus();
    seen.current = { spoken, waiting };
  }, [spoken, waiting]);

  return (
    <div className={styles.composer}>
      {/* Always there: whatever is selected, the conversation above stands still. */}
      <div className={styles.context}>
        <ContextChips
          chips={chips}
          onRemove={(key) => {
            onRemoveChip(key);
            // This chips list is still the one from before the removal, so a length of 1 means
            // that the last chip has just gone, and the button that had the focus with it.
            if (chips.length === 1) field.current?.focus();
          }}
        />
      </div>
      <div className={styles.box} data-disabled={disabled || undefined}>
        {(pictures.length > 0 || uploading > 0) && (
          <div className={styles.pictures}>
            <Pictures
              game={id}
              ids={pictures}
              title="Picture to send"
              size="small"
              corner={(picture) => (
                <IconButton
                  size="xs"
                  icon={X}
                  label="Remove image"
                  className={styles.remove}
                  onClick={() => chat.detach(picture)}
                />
              )}
            />
            {uploading > 0 && <span role="status" aria-label="Adding pictures" className={styles.coming} />}
          </div>
        )}
        <div className={styles.input}>
          <IconButton
            size="md"
            icon={ImagePlus}
            label="Attach images"
            disabled={disabled}
            className={styles.attach}
            onClick={async () => void chat.attach(await pickImages(true))}
          />
          <textarea
            ref={field}
            data-start
            rows={1}
            dir="auto"
            aria-label={`Message to the ${agent.label}`}
            placeholder={disabled ? `Set up ${name} to chat (Settings)` : agent.empty.placeholder}
            disabled={disabled}
            className={styles.text}
            value={text}
            onChange={({ target }) => chat.write(target.value)}
            onKeyDown={onKeyDown}
            onPaste={onPaste}
          />
          <div className={styles.actions}>
            {busy && (
              <IconButton
                size="md"
                icon={Square}
                label="Stop"
                title={stopping ? "Stopping…" : "Stop"}
                disabled={stopping}
                className={styles.stop}
                onClick={chat.stop}
              />
            )}
            {/* Its place stays free without it: whoever reaches for Stop must not send. */}
            <IconButton
              size="md"
              icon={ArrowUp}
              label="Send"
              title={
                !busy
                  ? "Send (Enter)"
                  : hearsAtOnce
                    ? `Send now: ${name} reads it while it works (Enter)`
                    : `Send: ${name} reads it once this reply is done (Enter)`
              }
              disabled={cantSend}
              data-away={(busy && !text.trim()) || undefined}
              className={styles.send}
              onClick={send}
            />
          </div>
        </div>
      </div>
      <Choices disabled={disabled} />
    </div>
  );
}

/** Who answers, how hard it thinks, and how art is made: for every chat of the studio. */
function Choices({ disabled }: { disabled: boolean }) {
  const { ai, chat } = useSettings();
  // An engine without models shows its name and plan in place of the model and effort menus. The
  // art choice is offered either way.
  const { name, plan, hasModels } = ENGINES[ai.engine];
  // What is chosen shows once it is stored, since that is what counts.
  const change = (changed: Partial<ChatChoices>) => {
    // Only the changed field is passed on. If storing fails the user is told, and the menus need
    // no reset because nothing was changed locally.
    plumora.settings.setChat(changed).catch((error) => sayWhy("That wasn't changed", error));
  };
  return (
    <div className={styles.choices}>
      {hasModels ? (
        <>
          <ChatChoice
            label={`${name} model`}
            value={chat.model}
            options={CHAT_MODELS}
            onChange={(model) => change({ model })}
            disabled={disabled}
          />
          <ChatChoice
            label={`How hard ${name} thinks`}
            value={chat.effort}
            options={CHAT_EFFORTS}
            onChange={(effort) => change({ effort })}
            disabled={disabled}
          />
        </>
      ) : (
        <span title={`The chat runs on ${name}, on ${plan}. Change it in Settings (AI).`} className={styles.engine}>
          {name}
        </span>
      )}
      <ChatChoice
        label="Art"
        value={chat.art}
        options={ART_MODES}
        onChange={(art) => change({ art })}
        disabled={disabled}
      />
    </div>
  );
}

/**
 * Id ties the props together: the value, the ids of the options and what onChange receives are of
 * one type, so each menu hands back an id that its own setting accepts.
 */
type ChatChoiceProps<Id extends string> = {
  label: string;
  value: Id;
  options: readonly { id: Id; label: string; note: string }[];
  onChange(id: Id): void;
  disabled: boolean;
};

/** Only picking a row counts: on the way to it no other choice is made, which could cost money. */
function ChatChoice<Id extends string>({ label, value, options, onChange, disabled }: ChatChoiceProps<Id>) {
  // Undefined when the stored value is not among the options. The button then shows the raw value
  // without a note, and no row is marked as active.
  const picked = options.find(({ id }) => id === value);
  const note = picked?.note ? `. ${picked.note}` : "";
  return (
    <Popover
      width={300}
      trigger={(props) => (
        <button
          {...props}
          type="button"
          disabled={disabled}
          aria-label={`${label}: ${picked?.label ?? value}`}
          title={`${label}: ${picked?.label ?? value}${note}`}
          className={styles.choice}
        >
          <span>{picked?.label ?? value}</span>
          <ChevronDown />
        </button>
      )}
    >
      {(close) => (
        <>
          <MenuLabel>{label}</MenuLabel>
          {options.map((option) => (
            <MenuItem
              key={option.id}
              label={option.label}
              hint={option.note || undefined}
              active={option.id === value}
              onClick={() => {
                close();
                // Picking the row that is already active just closes the menu and stores nothing.
                if (option.id !== value) onChange(option.id);
              }}
            />
          ))}
        </>
      )}
    </Popover>
  );
}
