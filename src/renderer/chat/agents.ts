/** Whom the user can talk to in a game, and how the studio's pages reach them. */
import { Map as MapIcon, Sparkles } from "lucide-react";
import type { AgentId } from "../../shared/chats.ts";
import type { WorkspaceTab } from "../../shared/entities/collections.ts";
import type { Icon } from "../kit/labels.tsx";

type ShownAgent = Extract<AgentId, "partner" | "level">;

export type AgentInfo = {
  id: ShownAgent;
  label: string;
  blurb: string;
  icon: Icon;
  /** On these tabs the user talks to this one. */
  homeTabs: readonly WorkspaceTab[];
  /** The thread that every game has with it. */
  thread: string;
  hidden?: true;
  /** What a chat says in which nothing was said yet; a blank line begins a paragraph. */
  empty: { title: string; body: string; placeholder: string };
};

export const AGENTS: Readonly<Record<ShownAgent, AgentInfo>> = {
  partner: {
    id: "partner",
    label: "Design partner",
    blurb: "Shapes the design and the levels with you. Press Play when you're ready.",
    icon: Sparkles,
    homeTabs: ["blueprints", "game", "levels", "flow"],
    thread: "main",
    empty: {
      title: "What are you making?",
      body: "Describe the game you have in mind, in a sentence or a page: the kind of game, the world, the feeling. Any genre. Drop in reference images if you have them.\n\nI'll ask about the parts that shape it and keep the game up to date as we go: the game document, style, story, mechanics and every object in the Library. You can also edit any of it directly.",
      placeholder: "Talk about your game…",
    },
  },
  level: {
    id: "level",
    label: "Level assistant",
    blurb: "Builds and checks levels with you: the open level is its context.",
    icon: MapIcon,
    homeTabs: [],
    thread: "levels",
    hidden: true,
    empty: {
      title: "Level assistant",
      body: 'Ask for a level, or a change to the one that\'s open: "a cave with two routes to the exit", "more platforms here", "what can\'t the player reach?". Your open level and selection come along with every message.',
      placeholder: "Ask about this level…",
    },
  },
};

export const SHOWN_AGENTS = Object.values(AGENTS).filter(({ hidden }) => !hidden);

/** Old threads can be with agents that there are no more: the partner has taken them over. */
export function agentInfo(agent: AgentId): AgentInfo {
  return agent === "level" ? AGENTS.level : AGENTS.partner;
}

export function agentForTab(tab: WorkspaceTab): ShownAgent {
  return AGENTS.level.homeTabs.includes(tab) ? "level" : "partner";
}

const ASK = "plumora:ask";
const DRAFT = "plumora:draft";

/** Has the partner asked something, as if the user had written it. False when no chat is there to take it. */
export function askAssistant(text: string): boolean {
  return !dispatchEvent(new CustomEvent(ASK, { detail: { text }, cancelable: true }));
}

/** Hears what other pages ask. `take` tells whether it sends the text. */
export function onAskAssistant(take: (text: string) => boolean): () => void {
  return onEvent(ASK, ({ text }) => typeof text === "string" && text.trim() !== "" && take(text));
}

/** Hears what is put into the composer from outside: any page may send the event, and none does so yet. */
export function onDraftAssistant(take: (draft: { text: string; send: boolean }) => boolean): () => void {
  return onEvent(DRAFT, ({ text, send }) => typeof text === "string" && take({ text, send: Boolean(send) }));
}

function onEvent(name: string, take: (detail: { text?: unknown; send?: unknown }) => boolean): () => void {
  const listener = (event: Event) => {
    if (take((event as CustomEvent).detail ?? {})) event.preventDefault();
  };
  addEventListener(name, listener);
  return () => removeEventListener(name, listener);
}
