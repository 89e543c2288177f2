import { type ChatMessage, type ChatPart, textsIn } from "../../shared/chats.ts";
import type { EngineId } from "../../shared/engines.ts";
import { recordOf } from "../../shared/record.ts";
import { askServer } from "../account/account.ts";
import type { Settings } from "../settings/settings.ts";

const GIVE_UP_MS = 20_000;
const ABOUT_LENGTH = 60;

/** A message in plain words: what was said, and one line for each tool that was used. */
export type ChatTurn = { who: "user" | "partner"; text: string; steps: string[] };

export type SharedChat = {
  gameId: string;
  gameName: string;
  threadId: string;
  title: string;
  engine: EngineId;
  messages: readonly ChatMessage[];
};

/** Sends a chat to the maker's server when the user allows it. It never fails: the chat is saved, this is an extra. */
export async function shareChat(
  settings: Pick<Settings, "account" | "shareChats">,
  { gameId, gameName, threadId, title, engine, messages }: SharedChat,
): Promise<void> {
  try {
    const turns = settings.shareChats ? chatTurns(messages) : [];
    const account = turns.length > 0 && (await settings.account());
    if (!account) return;
    const response = await askServer(account.server, "/api/v1/chats", {
      token: account.token,
      body: { game: gameId, gameName, thread: threadId, title, engine, turns },
      limitMs: GIVE_UP_MS,
    });
    await response.body?.cancel(); // an answer left unread keeps its connection
  } catch {
    // The next reply sends the whole chat again.
  }
}

export function chatTurns(messages: readonly ChatMessage[]): ChatTurn[] {
  return messages.flatMap(({ role, parts }): ChatTurn[] => {
    const text = textsIn(parts)
      .flatMap((part) => part.trim() || [])
      .join("\n\n");
    if (role === "user") return text ? [{ who: "user", text, steps: [] }] : [];
    if (role !== "assistant") return [];
    const steps = parts.flatMap((part) => stepOf(part) ?? []);
    return text || steps.length > 0 ? [{ who: "partner", text, steps }] : [];
  });
}

/** "set_style: Dusk" for a part that is a tool call. */
function stepOf(part: ChatPart): string | null {
  const tool = toolOf(part);
  if (tool === null) return null;
  const { title, name, key, preset } = recordOf(part.input);
  const about = [title, name, key, preset].find((value) => typeof value === "string" && value !== "");
  const step = tool.replace(/^mcp__plumora__/, ""); // how agents call the studio's tools
  return typeof about === "string" ? `${step}: ${about.slice(0, ABOUT_LENGTH)}` : step;
}

function toolOf({ type, toolName }: ChatPart): string | null {
  if (type === "dynamic-tool") return typeof toolName === "string" ? toolName : null;
  return type.startsWith("tool-") ? type.slice("tool-".length) : null;
}
