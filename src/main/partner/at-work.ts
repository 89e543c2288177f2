import type { Deps } from "../app/deps.ts";
import type { ProjectSession } from "../session/project-session.ts";

/**
 * What has to be over before a game is deleted or moved: a reply of the studio's own chats, or art that is being made. The
 * build of another AI app isn't: the user can't stop it in the studio, so closing the game does.
 */
export function atWorkOn({ replies }: Deps, { id, generating }: ProjectSession): "chat" | "art" | null {
  if (replies.workOn(id)) return "chat";
  return generating.size > 0 ? "art" : null;
}

export function stopChatFirst(title: string): string {
  return `${title} is being built in the chat. Stop the chat's reply first.`;
}
