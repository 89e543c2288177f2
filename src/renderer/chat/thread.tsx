import { ArrowDown, CornerUpLeft, KeyRound, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { useStore } from "zustand";
import type { ChatMessage, ThreadMeta } from "../../shared/chats.ts";
import { ENGINES } from "../../shared/engines.ts";
import type { WorkspaceTab } from "../../shared/entities/collections.ts";
import { Button } from "../kit/buttons.tsx";
import { takeOver } from "../kit/items.ts";
import { directionOf } from "../kit/labels.tsx";
import { useFileDrop } from "../kit/pictures/picture-files.ts";
import { checkSetup } from "../settings/setup-state.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { openSettings } from "../window/dialogs.ts";
import { useSettings } from "../window/settings.ts";
import { say } from "../window/telling.ts";
import { counted, plainError } from "../window/words.ts";
import { type AgentInfo, agentInfo, onAskAssistant } from "./agents.ts";
import { ArtApprovals, useArtApprovals } from "./approvals.tsx";
import type { Chat, Said } from "./chat.ts";
import { Composer } from "./composer.tsx";
import { useAgentContext, useChips } from "./context.tsx";
import { lastWords, useFirstShown, useFollowEnd } from "./follow-end.ts";
import messageStyles from "./message.module.css";
import { Message } from "./message.tsx";
import { blocksOf } from "./reply-parts.ts";
import { Thinking } from "./steps.tsx";
import styles from "./thread.module.css";

/** What a problem says that is mended there. */
const IN_SETTINGS = /\bin Settings\b/;

type AgentChatProps = {
  chat: Chat;
  thread: ThreadMeta;
  tab: WorkspaceTab;
  /** Whether AI agents reach the studio's tools; undefined until that is known. */
  connected: boolean | undefined;
};

/** One conversation: what was said, what waits for the user, and where they write. */
export function AgentChat({ chat, thread, tab, connected }: AgentChatProps) {
  const agent = agentInfo(thread.agent);
  const hearsPages = thread.agent === "partner";
  const { id } = useBlueprint();
  const { context, chips, remove } = useChips(useAgentContext(tab, agent.id));
  const { pending, answer } = useArtApprovals(id, chat.threadId);
  const canChat = useSettings().ai.installed && connected !== false;
  const { isOver, drop } = useFileDrop((files) => void chat.attach(files), { disabled: !canChat, onlyPictures: true });

  useEffect(() => chat.lookAt(context), [chat, context]);
  useEffect(() => {
    void chat.load();
    chat.watch(true);
    return () => chat.watch(false);
  }, [chat]);
  useEffect(
    () =>
      onAskAssistant((text) => {
        if (!hearsPages || !canChat || chat.getState().reply) return false;
        chat.say(text);
        return true;
      }),
    [chat, hearsPages, canChat],
  );

  return (
    <section aria-label={agent.label} data-dropping={isOver || undefined} className={styles.thread} {...drop}>
      <Conversation chat={chat} waiting={pending.length > 0}>
        {canChat ? <Beginning chat={chat} agent={agent} /> : <SetUp connected={connected} />}
      </Conversation>
      <ArtApprovals pending={pending} onAnswer={answer} />
      <Composer
        chat={chat}
        agent={agent}
        hearsPages={hearsPages}
        waiting={pending.length > 0}
        disabled={!canChat}
        chips={chips}
        onRemoveChip={remove}
      />
    </section>
  );
}

function SetUp({ connected }: Pick<AgentChatProps, "connected">) {
  const { engine, installed } = useSettings().ai;
  const { name, plan, app } = ENGINES[engine];
  const card = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const thread = card.current?.closest("section");
    return () => takeOver(thread?.querySelector("textarea")); // by then one can write there
  }, []);
  return (
    <div ref={card} className={styles.setUp}>
      <KeyRound />
      <h2>Set up {name} to start</h2>
      <p>
        {installed
          ? `The chat runs on ${name}, on ${plan}, through the app's connection for AIs. Turn it on in Settings.`
          : `The chat runs on ${name}, on ${plan}, through ${app}, which isn't installed yet. Settings shows how to set it up, or you can pick another AI there.`}{" "}
        Pictures and animations are made by Quorvel and Drivane.
      </p>
      <div className={styles.ways}>
        {installed && connected === false && (
          <Button
            variant="primary"
            onClick={() =>
              plumora.mcp
                .setEnabled(true)
                .then(() => checkSetup()) // its notice counts this
                .catch((error) => say(plainError(error), "warn"))
            }
          >
            Turn it on
          </Button>
        )}
        <Button onClick={openSettings}>Open settings</Button>
      </div>
    </div>
  );
}

function Beginning({ chat, agent }: { chat: Chat; agent: AgentInfo }) {
  const isEmpty = useStore(chat, ({ messages, reply }) => messages?.length === 0 && !reply);
  if (!isEmpty) return null;
  const { title, body } = agent.empty;
  return (
    <div className={styles.beginning}>
      <h2>{title}</h2>
      {body.split("\n\n").map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
    </div>
  );
}

/** What was said, with the reply that grows at its end. */
function Conversation({ chat, waiting, children }: { chat: Chat; waiting: boolean; children: ReactNode }) {
  const messages = useStore(chat, (state) => state.messages);
  const reply = useStore(chat, (state) => state.reply);
  const later = useStore(chat, (state) => state.later);
  const problem = useStore(chat, ({ messages, problem, unreadable }) => (messages ? problem : unreadable));
  const list = useRef<HTMLDivElement>(null);
  const { isBehind, toEnd } = useFollowEnd(
    list,
    useStore(chat, (state) => state.spoken),
  );
  const all = messages && reply ? [...messages, reply] : (messages ?? []);
  const ends = endsOf(all);
  const first = useFirstShown(list, ends.at(-1) ?? 0, isBehind);
  return (
    <div className={styles.conversation}>
      <div ref={list} role="log" aria-label="Conversation" className={styles.list}>
        <div className={styles.content}>
          {all.map((message, index) => {
            const isLast = index === all.length - 1;
            if ((ends[index] as number) <= first && !isLast) return null;
            return (
              <Message
                key={message.id ?? index}
                message={message}
                from={Math.max(0, first - (ends[index - 1] ?? 0))}
                live={message === reply}
                waiting={isLast && waiting}
                chat={isLast && message.role === "assistant" ? chat : undefined}
              />
            );
          })}
          {children}
          {reply && !waiting && isThinking(reply) && <Thinking />}
          {later.map((waits, index) => {
            const before = later.slice(0, index).filter(({ text }) => text === waits.text).length; // "go on", "go on"
            return !waits.isOut && <Later key={`${before} ${waits.text}`} chat={chat} said={waits} />;
          })}
          {problem !== null && (
            <div role="alert" {...lastWords("said")} className={styles.problem}>
              <TriangleAlert />
              <p>{problem}</p>
              {!messages && (
                <Button size="sm" onClick={() => void chat.load()}>
                  Try again
                </Button>
              )}
              {IN_SETTINGS.test(problem) && (
                <Button size="sm" onClick={openSettings}>
                  Open settings
                </Button>
              )}
            </div>
          )}
        </div>
      </div>
      {isBehind && (
        <Button size="sm" icon={ArrowDown} className={styles.toEnd} onClick={toEnd}>
          Latest
        </Button>
      )}
    </div>
  );
}

/** Where each message ends when all that they consist of is counted through. */
function endsOf(messages: readonly ChatMessage[]): number[] {
  let end = 0;
  return messages.map(({ role, parts }) => (end += role === "user" ? 1 : blocksOf(parts).length));
}

/** The partner is at work, and nothing of what it does is to be seen just now. What the user says meanwhile changes nothing. */
function isThinking({ parts }: ChatMessage): boolean {
  const last = parts.findLast(({ type }) => type !== "data-steer");
  if (last?.type === "text") return last.state !== "streaming";
  return !last?.type.startsWith("tool-") || !["input-streaming", "input-available"].includes(String(last.state));
}

/** Sent during a reply that can't take it in. Until that is over, the user can have it back. */
function Later({ chat, said }: { chat: Chat; said: Said }) {
  const { text, pictures } = said;
  return (
    <div data-item {...lastWords("said")} className={messageStyles.user}>
      <p dir={directionOf(text)} className={styles.later}>
        {text || counted(pictures.length, "picture")}
      </p>
      <span className={styles.waits}>
        Sent after this reply{text && pictures.length > 0 && ` · ${counted(pictures.length, "picture")}`}
        <Button size="xs" variant="ghost" icon={CornerUpLeft} onClick={() => chat.takeBack(said)}>
          Take back
        </Button>
      </span>
    </div>
  );
}
