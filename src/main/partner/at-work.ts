import type { Deps } from "../app/deps.ts";
import type { ProjectSession } from "../session/project-session.ts";

/**
 * What has to be over before a game is deleted or moved: a build that a reply of the studio's own chats is at, or art that is
 * being made. What else goes on ends with the game: talk, and the build of another AI app, which the user can't stop here.
 */
export function atWorkOn({ replies }: Deps, { id, build, generating }: ProjectSession): "chat" | "art" | null {
  if (build.state === "building" && replies.workOn(id)) return "chat";
  return generating.size > 0 ? "art" : null;
}

export function stopChatFirst(title: string): string {
  return `${title} is being built in the chat. Stop the chat's reply first.`;
}
