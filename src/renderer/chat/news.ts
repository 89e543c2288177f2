/** What the window knows of all chats, also where none is on screen: home draws on it too. */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { ApprovalRequest } from "../../shared/chats.ts";

/** What the rest of the window wants to know of a chat. */
export type ChatNews = {
  projectId: string;
  threadId: string;
  busy: boolean;
  /** When its reply began, in milliseconds since the epoch. Until that is told, it has changed nothing. */
  since: number;
  /** The partner has asked something. */
  asks: boolean;
  unseen: boolean;
};

/** Of every chat that is open or at work, also in games that the user has left, and of those left with a question. */
export const chatNews = createStore<readonly ChatNews[]>(() => []);

/** The paid art of all games that waits for the user's yes or no, in the order asked. */
export const approvals = createStore<readonly ApprovalRequest[]>(() => []);

export function tellApprovals(requests: readonly ApprovalRequest[]): void {
  approvals.setState(requests, true);
}

/** Keeps the list up to date for as long as somebody shows it. */
export function followApprovals(): () => void {
  const stop = plumora.approvals.onChanged(tellApprovals);
  plumora.approvals.list().then(tellApprovals, () => {}); // the next change brings the whole list
  return stop;
}

/** Whether the partner can't go on in a game until the user has answered. */
export function useWaits(projectId: string): boolean {
  const asks = useStore(chatNews, (all) => all.some((news) => news.projectId === projectId && news.asks));
  return useStore(approvals, (all) => all.some((request) => request.projectId === projectId)) || asks;
}
