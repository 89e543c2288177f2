import { Check } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { Button } from "../kit/buttons.tsx";
import { classes } from "../kit/classes.ts";
import { fieldCls } from "../kit/fields/text-fields.tsx";
import { directionOf, SectionLabel } from "../kit/labels.tsx";
import type { Chat, Choices } from "./chat.ts";
import { lastWords } from "./follow-end.ts";
import styles from "./question-card.module.css";
import { answerText, pickedIn, type Question } from "./reply-parts.ts";

type QuestionCardProps = {
  questions: readonly Question[];
  /** The call that asks them. */
  call: string;
  /** What the user has answered. */
  answer?: string;
  /** Who hears the answer, while the card can be answered. */
  chat?: Chat;
};

/** The partner's questions, with options to pick and room for the user's own words. It is answered once. */
export function QuestionCard({ questions, call, answer, chat }: QuestionCardProps) {
  const [choices, setChoices] = useState(() => {
    const kept = chat?.getState().choices;
    return kept?.of === call ? kept : { of: call, picked: pickedIn(answer ?? "", questions), own: [] };
  });
  const [sent, setSent] = useState<string>();
  const { picked, own } = choices;
  const closed = !chat || sent !== undefined;
  const text = answerText(questions, picked, own);
  const shown = answer ?? (chat && sent); // an answer that became a message stands there

  function send(): void {
    if (closed || !text) return;
    setSent(text);
    void chat.answer(text);
  }

  function change(changed: Partial<Choices>): void {
    const now = { ...choices, ...changed };
    setChoices(now);
    chat?.choose(now);
  }

  function pick(index: number, label: string): void {
    const before = picked[index] ?? [];
    const others = questions[index]?.multiSelect ? before : [];
    const now = before.includes(label) ? before.filter((each) => each !== label) : [...others, label];
    change({ picked: questions.map((_, at) => (at === index ? now : (picked[at] ?? []))) });
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return; // then the key belongs to the input method
    event.preventDefault();
    if (!event.repeat) send();
  }

  return (
    <section
      aria-label="Questions"
      data-closed={closed || undefined}
      {...(!closed && lastWords("asked"))}
      className={styles.card}
    >
      {questions.map(({ question, header, options, multiSelect }, index) => (
        <fieldset key={question} dir={directionOf(question)} className={styles.question}>
          {header && <SectionLabel>{header}</SectionLabel>}
          <legend className={styles.words}>{question}</legend>
          {options.map(({ label, description }) => {
            const isPicked = picked[index]?.includes(label) ?? false;
            return (
              <button
                key={label}
                type="button"
                aria-pressed={isPicked}
                disabled={closed}
                className={styles.option}
                onClick={() => pick(index, label)}
              >
                <span data-several={multiSelect} className={styles.box}>
                  {isPicked && <Check />}
                </span>
                <span>
                  {label}
                  {description && <span className={styles.description}>{description}</span>}
                </span>
              </button>
            );
          })}
          {!closed && (
            <input
              type="text"
              dir="auto"
              aria-label={`Your own words: ${question}`}
              placeholder={multiSelect ? "Add more in your own words…" : "Or say it in your own words…"}
              className={classes(fieldCls, styles.own)}
              value={own[index] ?? ""}
              onChange={({ target }) =>
                change({ own: questions.map((_, at) => (at === index ? target.value : (own[at] ?? ""))) })
              }
              onKeyDown={onKeyDown}
            />
          )}
        </fieldset>
      ))}
      {shown && (
        <p dir={directionOf(shown)} className={styles.answer}>
          {shown}
        </p>
      )}
      {!closed && (
        <Button variant="primary" disabled={!text} className={styles.send} onClick={send}>
          Send answers
        </Button>
      )}
    </section>
  );
}
