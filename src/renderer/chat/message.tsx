import { memo, type ReactNode } from "react";
import { type ChatMessage, type ChatPart, pictureIn, textsIn, withoutPictureMarks } from "../../shared/chats.ts";
import { ChatContext } from "../../shared/entities/chat-context.ts";
import { gameFile } from "../../shared/games.ts";
import { recordOf } from "../../shared/record.ts";
import { answeredIn } from "../../shared/reply.ts";
import { ChangeCard } from "../changes/change-card.tsx";
import { directionOf } from "../kit/labels.tsx";
import { Markdown } from "../kit/markdown.tsx";
import { Boundary } from "../kit/page.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { viewImages } from "../kit/pictures/viewer.tsx";
import { useBlueprint } from "../state/blueprint.ts";
import type { Chat } from "./chat.ts";
import { chipsOf } from "./context.tsx";
import { lastWords } from "./follow-end.ts";
import styles from "./message.module.css";
import { QuestionCard } from "./question-card.tsx";
import { blocksOf, isShown, type MessageBlock, openQuestion, questionsOf } from "./reply-parts.ts";
import { ToolSteps } from "./steps.tsx";

type MessageProps = {
  message: ChatMessage;
  /** How much of its beginning is left out. */
  from: number;
  /** It is the reply that is being given. */
  live: boolean;
  /** Art waits for the user's yes or no. */
  waiting: boolean;
  /** Only of the last message, whose question can still be answered. */
  chat?: Chat;
};

/** Drawn again only when it has changed: a thread has hundreds of them, and a running reply grows with every word. */
export const Message = memo(function Message({ message, ...reply }: MessageProps) {
  return (
    <Boundary what="section">
      {message.role === "user" ? <UserMessage message={message} /> : <Reply message={message} {...reply} />}
    </Boundary>
  );
});

function UserMessage({ message }: { message: ChatMessage }) {
  const { id } = useBlueprint();
  const text = withoutPictureMarks(textsIn(message.parts).join("")).trim();
  const pictures = message.parts.flatMap((part) => pictureIn(part) ?? []);
  const context = ChatContext.safeParse(recordOf(message.metadata).context);
  const about = chipsOf(context.data).map(({ label }) => label);
  return (
    <div {...lastWords("said")} className={styles.user}>
      <Pictures game={id} ids={pictures} title="Picture you sent" />
      {text && (
        <p dir={directionOf(text)} title={about.join(" · ") || undefined} className={styles.bubble}>
          {text}
        </p>
      )}
    </div>
  );
}

type PicturesProps = {
  game: string;
  ids: readonly string[];
  /** What each is called when it is looked at closely. */
  title: string;
  size?: "small";
  /** What stands in a picture's corner. */
  corner?(id: string): ReactNode;
};

/** Small pictures that open in the viewer. */
export function Pictures({ game, ids, title, size, corner }: PicturesProps) {
  if (ids.length === 0) return null;
  const whole = ids.map((id) => ({ src: gameFile(game, `images/${id}.png`), title }));
  return (
    <div className={styles.pictures} data-size={size}>
      {ids.map((id, index) => (
        <span key={id} data-item className={styles.picture}>
          <button type="button" title="Look at it closely" onClick={() => viewImages(whole, index)}>
            <Picture src={gameFile(game, `images/${id}.thumb.png`)} alt={title} />
          </button>
          {corner?.(id)}
        </span>
      ))}
    </div>
  );
}

function Reply({ message, from, chat, ...step }: MessageProps) {
  const { changesetIds, changesetId } = recordOf(message.metadata);
  const changes = Array.isArray(changesetIds) ? changesetIds : changesetId === undefined ? [] : [changesetId];
  const open = chat && openQuestion(message.parts);
  return (
    <div className={styles.reply}>
      {blocksOf(message.parts)
        .slice(from)
        .map((block, index) => (
          <Block
            // biome-ignore lint/suspicious/noArrayIndexKey: a reply only grows at its end
            key={from + index}
            block={block}
            chat={block.kind === "ask" && block.part === open ? chat : undefined}
            isLeftOver={chat !== undefined && !step.live && block.kind === "note" && block.unread}
            {...step}
          />
        ))}
      {changes.length > 0 && <ChangeCard changesetIds={changes.map(String)} />}
    </div>
  );
}

type BlockProps = Omit<MessageProps, "message" | "from"> & {
  block: MessageBlock;
  /** The partner was stopped before it could read it. */
  isLeftOver: boolean;
};

const Block = memo(
  function Block({ block, live, waiting, chat, isLeftOver }: BlockProps) {
    switch (block.kind) {
      case "text":
        return String(block.part.text).trim() ? (
          <div {...lastWords(block.part.state === "streaming" ? "growing" : "said")}>
            <Markdown text={String(block.part.text)} />
          </div>
        ) : null;
      case "note":
        return (
          <div {...lastWords("said")} className={styles.user}>
            <p dir={directionOf(block.text)} className={styles.bubble}>
              {block.text}
            </p>
            <span className={styles.caption}>
              {isLeftOver ? "Not read yet: goes along with your next message" : "Sent while it worked"}
            </span>
          </div>
        );
      case "continue":
        return <p className={styles.continue}>{block.stuck ? block.text : "Continuing"}</p>;
      case "ask":
        return <Asked part={block.part} chat={chat} />;
      case "tools":
        return <ToolSteps parts={block.parts} live={live} waiting={waiting} />;
    }
  },
  (before, now) =>
    before.live === now.live &&
    before.waiting === now.waiting &&
    before.chat === now.chat &&
    before.isLeftOver === now.isLeftOver &&
    sameBlock(before.block, now.block),
);

function sameBlock(a: MessageBlock, b: MessageBlock): boolean {
  if (a.kind === "tools" && b.kind === "tools") {
    return a.parts.length === b.parts.length && a.parts.every((part, index) => part === b.parts[index]);
  }
  if ("part" in a && "part" in b) return a.part === b.part;
  return "text" in a && "text" in b && a.kind === b.kind && a.text === b.text;
}

function Asked({ part, chat }: { part: ChatPart; chat?: Chat }) {
  if (!isShown(part)) return null;
  return (
    <QuestionCard
      questions={questionsOf(part.input)}
      call={String(part.toolCallId)}
      answer={answeredIn(part.output)}
      chat={chat}
    />
  );
}
