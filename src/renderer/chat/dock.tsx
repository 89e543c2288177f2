/*
 * Shows the assistant's column: it lists the threads of the open game, decides which one is on
 * screen, and keeps those already visited mounted but hidden. The choice runs from the pinned
 * thread to the one last picked for the tab's agent and then to the first in the list. Chats come
 * from the shared registry by game and thread id, so effects and rendering get the same object.
 * What threads are doing comes from the news and approvals stores, which feed the badges, the dot,
 * and the reloading of the list whenever the number of busy chats changes. Leaving the game closes
 * the chats at rest and lets the others finish.
 */
import { ChevronDown, PanelLeftClose, PanelLeftOpen, Pin, Plus } from "lucide-react";
import { Activity, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useStore } from "zustand";
import type { ThreadMeta } from "../../shared/chats.ts";
import type { WorkspaceTab } from "../../shared/entities/collections.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { Badge, Spinner, Words } from "../kit/labels.tsx";
import { useKeys } from "../kit/layers.tsx";
import { MenuDivider, MenuItem, MenuLabel } from "../kit/overlays/menu.tsx";
import { Popover } from "../kit/overlays/panels.tsx";
import { Boundary } from "../kit/page.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { mod } from "../window/platform.ts";
import { sayWhy } from "../window/telling.ts";
import { ago, counted, figures } from "../window/words.ts";
import {
  AGENTS,
  type AgentInfo,
  agentForTab,
  agentInfo,
  askAssistant,
  onAskAssistant,
  SHOWN_AGENTS,
} from "./agents.ts";
import { leaveChats, openChat } from "./chats.ts";
import styles from "./dock.module.css";
import { approvals, chatNews, followApprovals } from "./news.ts";
import { AgentChat } from "./thread.tsx";

/** What a thread is doing: the user is told also while they look elsewhere. */
type ThreadState = { busy: boolean; waits: boolean; unseen: boolean };

/**
 * Joins two sources: a thread waits for the user if its chat has an open question or if an
 * approval request names it. A thread without any news counts as idle and seen.
 */
function useThreadStates(projectId: string): (threadId: string) => ThreadState {
  const news = useStore(chatNews);
  const requests = useStore(approvals);
  return (threadId) => {
    const isIts = (each: { projectId: string; threadId: string }) =>
      each.projectId === projectId && each.threadId === threadId;
    const { busy = false, asks = false, unseen = false } = news.find(isIts) ?? {};
    return { busy, waits: asks || requests.some(isIts), unseen };
  };
}

/** Whether AI agents reach the studio's tools. */
function useConnection(): boolean | undefined {
  const [running, setRunning] = useState<boolean>();
  useEffect(() => {
    // Subscribes before asking for the present status, so that a change in between isn't missed.
    // Until either has answered the result stays undefined, which is not the same as false.
    const stop = plumora.onMcpStatus((status) => setRunning(status.running));
    plumora.mcp.info().then(
      (info) => setRunning(info.running),
      () => {}, // its next news comes by itself
    );
    return stop;
  }, []);
  return running;
}

/** The threads of the game, and which of them is on screen. */
function useThreads(tab: WorkspaceTab) {
  const { id } = useBlueprint();
  const [threads, setThreads] = useState<ThreadMeta[]>();
  // One remembered thread for each agent, so that switching tabs back and forth returns to the
  // thread last picked there.
  const [chosen, setChosen] = useState({ partner: AGENTS.partner.thread, level: AGENTS.level.thread });
  const [pinned, setPinned] = useState<string>();
  const agent = agentForTab(tab);
  const listed = (threadId: string | undefined) => threads?.find((thread) => thread.id === threadId);

  // Here, not in `load`: whoever has left the game before the list came has no chats open.
  useEffect(() => {
    // openChat hands back the chat it already has for a thread and marks it as open, so running
    // this again after each reload of the list makes no second one.
    for (const thread of threads ?? []) openChat(id, thread.id).resume();
  }, [id, threads]);

  async function load(): Promise<void> {
    try {
      // If reading fails, the list from before stays on screen.
      setThreads(await plumora.threads.list(id));
    } catch (error) {
      sayWhy("The chats can't be read", error);
    }
  }

  function pick(thread: ThreadMeta): void {
    const its = agentInfo(thread.agent).id;
    setChosen({ ...chosen, [its]: thread.id });
    // A pin that is already set moves to the picked thread. Without one, a thread of another agent
    // has to be pinned to show at all: if the tab's agent is the partner and a level thread is
    // picked, the tab would otherwise go on showing the partner's thread.
    if (pinned !== undefined || its !== agent) setPinned(thread.id);
  }

  return {
    threads,
    current: listed(pinned) ?? listed(chosen[agent]) ?? threads?.[0],
    isPinned: pinned !== undefined,
    load,
    pick,
    // With a pin set this takes it off, whatever thread is passed; the id matters only when
    // nothing is pinned.
    pin: (threadId: string) => setPinned(pinned === undefined ? threadId : undefined),
    /** Shows a new chat: the one that nobody has used yet, if there is one. */
    async begin(agent: AgentInfo["id"]): Promise<void> {
      // The message count is as old as the last load of the list, so the chat itself is asked too
      // whether it is still blank.
      const isUnused = (thread: ThreadMeta) =>
        thread.id.startsWith("t_") &&
        agentInfo(thread.agent).id === agent &&
        thread.messageCount === 0 &&
        openChat(id, thread.id).isBlank();
      try {
        const unused = threads?.find(isUnused);
        const thread = unused ?? (await plumora.threads.create(id, { agent }));
        // A thread just created has to be in the list before it is picked, since the current
        // thread is looked up there and an unknown id would fall through to another one.
        if (!unused) await load();
        // Rendered at once, so that the new thread's text field is on screen when beginChat looks
        // for it right afterwards.
        flushSync(() => pick(thread));
      } catch (error) {
        sayWhy("The new chat couldn't be made", error);
      }
    },
  };
}

/** The column in which the user talks with the AI partner, beside whatever the studio shows. */
export function AssistantDock() {
  const { id } = useBlueprint();
  const tab = useBlueprintState(({ playing }) => (playing ? "game" : "blueprints"));
  const connected = useConnection();
  const stateOf = useThreadStates(id);
  const { threads, current, isPinned, load, pick, pin, begin } = useThreads(tab);
  const [collapsed, setCollapsed] = useState(false);
  const dock = useRef<HTMLElement>(null);
  /** Every thread that was on screen stays as the user left it. */
  const [mounted, setMounted] = useState<readonly string[]>([]);
  // Adds a thread the first time it is current, during rendering, so that it shows without an
  // effect in between. The includes check stops this from repeating. Threads never looked at are
  // not rendered at all.
  if (current && !mounted.includes(current.id)) setMounted([...mounted, current.id]);
  // Kept as a number because the effect that loads the list depends on it: going from 1 to 2 and
  // back to 1 reads the list twice, while words arriving in a reply leave it alone.
  const busy = useStore(chatNews, (all) => all.filter((news) => news.projectId === id && news.busy).length);

  useEffect(followApprovals, []);
  // The cleanup keeps the id it was made with, so on a change of game it is the old one whose
  // chats are left. It also runs when the dock goes away.
  useEffect(() => () => leaveChats(id), [id]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: at first, and as often as a reply begins or ends
  useEffect(() => void load(), [id, busy]);
  useEffect(
    () =>
      onAskAssistant((text) => {
        if (!collapsed) return false; // the chat itself takes it, when it can
        // The dock has to be open in the page before the text is asked again, or the chat that
        // should take it would still be hidden.
        flushSync(() => setCollapsed(false));
        return askAssistant(text);
      }),
    [collapsed],
  );
  useKeys((event) => {
    const isMod = (event.ctrlKey || event.metaKey) && !event.altKey; // with Alt it is how some keyboards write a "\\"
    // Checks the physical key and the character it writes, since keyboard layouts put the
    // backslash in different places.
    if (!isMod || (event.code !== "Backslash" && event.key !== "\\")) return;
    event.preventDefault();
    // Holding the keys down toggles once; the repeats are swallowed without flipping the dock back
    // and forth.
    if (!event.repeat) toggle();
  });

  /** Whoever opens the dock is about to write, and whoever closes it finds the way back under their hands. */
  function toggle(): void {
    flushSync(() => setCollapsed(!collapsed));
    // Here collapsed is still the value from before the toggle, so true means that the dock has
    // just been opened. A disabled text field doesn't take the focus, which leaves it to the check
    // below.
    if (collapsed) focus("textarea");
    const { activeElement, body } = document;
    // The browser leaves what is hidden only a frame later. Until the AI is set up, nobody can write.
    if (activeElement === body || !activeElement?.checkVisibility()) focus("button");
  }

  function focus(what: "textarea" | "button"): void {
    // Hidden threads keep their text fields in the page, so the first match may be one that nobody
    // sees. With three threads mounted there can be three fields, and the visible one is taken; if
    // none is, the focus stays where it was.
    const controls = [...(dock.current?.querySelectorAll(what) ?? [])];
    controls.find((each) => each.checkVisibility())?.focus();
  }

  // begin handles its own errors, so the focus goes to the text field even when no new chat could
  // be made, and the user can write on in the one on screen.
  async function beginChat(agent: AgentInfo["id"]): Promise<void> {
    await begin(agent);
    focus("textarea");
  }

  // While collapsed the current thread counts too, as its conversation can't be seen. Comparing by
  // identity works because current is taken from this same list.
  const elsewhere = threads?.filter((thread) => collapsed || thread !== current).map(({ id }) => stateOf(id)) ?? [];
  // Waiting outranks an unseen answer: with one thread that asks something and two with new
  // replies, the message is that the partner waits.
  const news = elsewhere.some(({ waits }) => waits)
    ? "Your AI partner waits for you"
    : elsewhere.some(({ unseen }) => unseen)
      ? "Your AI partner has answered"
      : undefined;

  return (
    <aside ref={dock} aria-label="Assistant" data-collapsed={collapsed || undefined} className={styles.dock}>
      {collapsed ? (
        <CollapsedDock thread={current} news={news} onOpen={toggle} />
      ) : (
        <header className={styles.header}>
          {threads && current ? (
            <>
              <ThreadSwitcher
                threads={threads}
                current={current}
                stateOf={stateOf}
                news={news}
                onPick={pick}
                onNew={beginChat}
              />
              <IconButton
                icon={Pin}
                active={isPinned}
                aria-pressed={isPinned}
                label={isPinned ? "Follow the tab" : "Keep this thread open"}
                title={isPinned ? "Unpin: the dock follows the tab" : "Pin: keep this thread open on every tab"}
                onClick={() => pin(current.id)}
              />
            </>
          ) : (
            <h2 className={styles.title}>Assistant</h2>
          )}
          <IconButton icon={PanelLeftClose} label={`Hide the assistant (${mod("\\")})`} onClick={toggle} />
        </header>
      )}
      {threads?.map(
        (thread) =>
          mounted.includes(thread.id) && (
            <Activity key={thread.id} mode={thread === current && !collapsed ? "visible" : "hidden"}>
              <Boundary what="section">
                <AgentChat chat={openChat(id, thread.id)} thread={thread} tab={tab} connected={connected} />
              </Boundary>
            </Activity>
          ),
      )}
    </aside>
  );
}

/**
 * Until the list has been read there is no thread, and only the button that opens the dock is
 * drawn.
 */
function CollapsedDock({ thread, news, onOpen }: { thread?: ThreadMeta; news?: string; onOpen(): void }) {
  const { icon: AgentIcon } = agentInfo(thread?.agent ?? "partner");
  return (
    <>
      <IconButton size="md" icon={PanelLeftOpen} label={`Show the assistant (${mod("\\")})`} onClick={onOpen} />
      {thread && (
        <span className={styles.agent}>
          <IconButton
            size="md"
            icon={AgentIcon}
            label={news ? `${thread.title}: ${news}` : thread.title}
            onClick={onOpen}
          />
          {news && <span className={styles.dot} />}
        </span>
      )}
    </>
  );
}

type ThreadSwitcherProps = {
  threads: readonly ThreadMeta[];
  current: ThreadMeta;
  stateOf(threadId: string): ThreadState;
  /** Something has happened in another thread. */
  news?: string;
  onPick(thread: ThreadMeta): void;
  onNew(agent: AgentInfo["id"]): void;
};

/**
 * Groups the threads under the shown agents, each with its own way to begin a chat. A thread
 * belongs to a group if agentInfo returns that very agent object, so copies of those objects would
 * leave the groups empty.
 */
function ThreadSwitcher({ threads, current, stateOf, news, onPick, onNew }: ThreadSwitcherProps) {
  const { icon: AgentIcon, label, blurb } = agentInfo(current.agent);
  return (
    <Popover
      width={300}
      trigger={(props) => (
        <Button
          {...props}
          variant="ghost"
          icon={AgentIcon}
          title={news ?? `${label}: ${blurb}`}
          className={styles.switcher}
        >
          <Words className={styles.name}>{current.title}</Words>
          {news && <span role="img" aria-label={news} className={styles.dot} />}
          <ChevronDown className={styles.chevron} />
        </Button>
      )}
    >
      {(close) =>
        SHOWN_AGENTS.map((agent) => (
          <div key={agent.id}>
            <MenuLabel>{agent.label}</MenuLabel>
            {threads
              .filter((thread) => agentInfo(thread.agent) === agent)
              .map((thread) => {
                // Just one state shows for a thread, the most pressing first: waiting, busy,
                // unseen, then the message count. A thread that waits for an approval in the
                // middle of a reply thus shows the badge and not the spinner.
                const { busy, waits, unseen } = stateOf(thread.id);
                return (
                  <MenuItem
                    key={thread.id}
                    label={thread.title}
                    hint={thread.messageCount > 0 || busy ? ago(thread.updatedAt) : "Nothing said yet"}
                    active={thread === current}
                    right={
                      waits ? (
                        <Badge tone="accent">Waits for you</Badge>
                      ) : busy ? (
                        <Spinner />
                      ) : unseen ? (
                        <Badge tone="accent">New</Badge>
                      ) : (
                        thread.messageCount > 0 && (
                          <span title={counted(thread.messageCount, "message")} className={styles.count}>
                            {figures(thread.messageCount)}
                          </span>
                        )
                      )
                    }
                    onClick={() => {
                      close();
                      onPick(thread);
                    }}
                  />
                );
              })}
            <MenuDivider />
            <MenuItem
              icon={Plus}
              label="New chat"
              onClick={() => {
                close();
                // The menu is closed before this, since beginChat ends by putting the focus in the
                // text field of the dock.
                onNew(agent.id);
              }}
            />
          </div>
        ))
      }
    </Popover>
  );
}
