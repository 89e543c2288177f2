import { randomUUID } from "node:crypto";
import type { ChatMessage, ReplyChunk } from "../../shared/chats.ts";
import { recordOf } from "../../shared/record.ts";
import type { Deps } from "../app/deps.ts";
import { conversationIn } from "../chats/conversation.ts";
import type { ProjectSession } from "../session/project-session.ts";
import { wordsOf } from "./message.ts";
import { Reply } from "./replies.ts";

const THREAD = "main";

type Told = { asked: ChatMessage; reply: ChatMessage; changesetIds: readonly string[] };

/**
 * Notes in a game's own chat what another game's chat has made of it: the user answers there, and its agent would know of
 * nothing. Pictures stay behind, since their files do. Resolves once it stands there, or waits for a reply under way.
 */
export async function tellOf(deps: Deps, game: ProjectSession, told: Told): Promise<void> {
  const chat = { projectId: game.id, threadId: THREAD };
  const isFree = deps.replies.of(chat) === undefined;
  const note = new Reply(chat, { streamId: randomUUID(), tell() {} });
  const turn = deps.replies.add(note);
  const noted = turn
    .then(() => write(game, note, told))
    .catch(() => {}) // the chat that it was said in has it, too
    .finally(() => note.end({ type: "end" }));
  if (isFree) await noted;
}

async function write(game: ProjectSession, note: Reply, { asked, reply, changesetIds }: Told): Promise<void> {
  const conversation = await conversationIn(game.threads, THREAD);
  const words = { type: "text", text: wordsOf(asked).trim() };
  await conversation.begin([{ id: randomUUID(), role: "user", parts: [words] }]);
  note.beginIn(conversation);
  const text = String(reply.parts.findLast(({ type, text }) => type === "text" && text)?.text ?? "");
  const stuck = reply.parts.findLast(({ type, data }) => type === "data-continue" && recordOf(data).kind === "stuck");
  const metadata = { ...(reply.metadata as object), threadId: THREAD, changesetIds };
  const id = "told";
  const chunks = [
    { type: "start", messageId: randomUUID(), messageMetadata: metadata },
    { type: "text-start", id },
    { type: "text-delta", id, delta: text },
    { type: "text-end", id },
    ...(stuck ? [{ type: "data-continue", data: stuck.data }] : []),
    { type: "finish", messageMetadata: metadata },
  ] as ReplyChunk[];
  for (const chunk of chunks) note.push(chunk);
  await conversation.end();
}
