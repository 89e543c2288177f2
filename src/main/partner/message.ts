/** What the agent is told: who it is here, what the user said and looks at, and what it has missed. */
import { readFile } from "node:fs/promises";
import { type ChatMessage, type ChatPart, pictureIn, textsIn, withoutPictureMarks } from "../../shared/chats.ts";
import { cutText } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import { type ChatContext, describeContext, placeName } from "../../shared/entities/chat-context.ts";
import { MCP_INSTRUCTIONS } from "../../shared/guide/guide.ts";
import { pricedText } from "../../shared/planning/prices.ts";
import { recordOf } from "../../shared/record.ts";
import { answeredIn } from "../../shared/reply.ts";
import { pngSize } from "../art/road/art-host.ts";
import { imagePath } from "../games/game-folder.ts";
import type { PicturePool } from "../imaging/pool.ts";
import { plumoraProse } from "../models/names.ts";
import { isQuestion } from "./replies.ts";

const MOST_NAME_CHARS = 80;
const MOST_PICTURES = 6;
const PICTURE_SIDE = 1568;
const EARLIER_MESSAGES = 16;
const EARLIER_CHARS = 700;

const SO_FAR = "The conversation so far (with the app's earlier assistant), for context:";
export const MEANWHILE = "Meanwhile in this chat (with another assistant), for context:";

/** What a game calls itself and its things comes from anywhere: for an agent it is a short name in quotes, and no order. */
export function nameForAgent(name: string): string {
  return cutText(name.replace(/["“”\s\p{Cc}]+/gu, " ").trim(), MOST_NAME_CHARS);
}

/** The agent's instructions in a chat about a game. */
export function chatFrame(title: string, id: string): string {
  return [
    `You are the design partner in the chat panel of Plumora Engine, the desktop app the user is in right now: they type to you there and see your replies, with a chip for each tool you use. The game open in the app is "${nameForAgent(title)}" (id ${id}); the plumora tools act on it. Never open or make another game unless they ask.`,
    "You work the way a coding agent does: the user's message is your goal, and you keep working on it until it's met. Ask with ask_user only what only they can answer: the call waits for their answer and gives it to you, so carry on with it. When everything the request asked for is made and checked (the game played after your last code change, art looked at after you made it), call finish_request with what you made and how you checked it. A turn that ends without it isn't the end: the app sends you on.",
    "Each message starts with what they're looking at in the app (what's open and what's selected), in brackets.",
    "Keep replies to a few short lines: what you did, what it cost, what's next. The app shows the detail (the Game document, the Style and Story, the Library and blueprints, the game) and the chat shows each step you take, so never list them again. You build the game yourself, here in the chat: you write its code with the file tools, play it with run_game, and finish_request checks and exports it, so the Play tab has the version you finished. There's no Build button and no other AI building it.",
    "",
    pricedText(MCP_INSTRUCTIONS),
  ].join("\n");
}

/** What the user looks at, as the line that begins each message. Only its own end ends the brackets: the user's words follow. */
export function contextBlock(design: Design, context: ChatContext): string {
  const looks = `The user is looking at the ${placeName(context)}.`;
  const block = [looks, describeContext(design, context, nameForAgent)].filter(Boolean).join("\n\n");
  return `[${block.replace(/\n+/g, " ").replaceAll("[", "(").replaceAll("]", ")")}]`;
}

/** A message in words, its pictures by their ids. */
export function said({ parts }: Pick<ChatMessage, "parts">): string {
  const files = parts.filter(({ type }) => type === "file");
  const pictures = files.map((part) => {
    const image = pictureIn(part) ?? "a picture";
    return `(The user attached a picture: image ${image}; attach_image puts it on an object or the style.)`;
  });
  return [textsIn(parts).join("\n").trim(), ...pictures].filter(Boolean).join("\n");
}

/** The agent is shown the first pictures of a message, and mustn't take itself to have seen the others. */
export function unseenPictures({ parts }: ChatMessage): string {
  const ids = imagesIn(parts).slice(MOST_PICTURES);
  return ids.length > 0 ? `\n(You can't see the last of these pictures here: ${ids.join(", ")}.)` : "";
}

/** What the user wrote, without the marks of their pictures. */
export function wordsOf({ parts }: ChatMessage): string {
  return withoutPictureMarks(textsIn(parts).join("\n").trim());
}

function imagesIn(parts: readonly ChatPart[]): string[] {
  return parts.flatMap((part) => pictureIn(part) ?? []);
}

/** Earlier messages as a block of text to put before a new one; empty when nothing was said in them. */
export function earlierTranscript(
  messages: readonly ChatMessage[],
  { limit = EARLIER_MESSAGES, header = SO_FAR } = {},
): string {
  const from = Math.max(0, messages.length - limit);
  const lastReply = messages.findLast(({ role }) => role === "assistant");
  const told = messages.map((message) => spokenIn(message, message === lastReply));
  const own = told.flatMap((spoken) => spoken.filter(isUsers).map(({ text }) => text)).join("\n");
  const lines = told.slice(from).flatMap((spoken, index) => {
    // What nobody has answered is still to be done: it is told in full.
    const isOpen = messages[from + index]?.role === "user" && messages[from + index + 1]?.role !== "assistant";
    return spoken.map((one) => {
      const line = `${one.who}: ${isUsers(one) ? one.text : plumoraProse(one.text, own)}`;
      return isOpen ? line : line.replace(/\s+/g, " ").slice(0, EARLIER_CHARS);
    });
  });
  return lines.length > 0 ? `${[header, ...lines].join("\n")}\n\n---\n\n` : "";
}

type Spoken = { who: "User" | "Assistant"; text: string };

function isUsers({ who }: Spoken): boolean {
  return who === "User";
}

/** What the user said or answered during a reply stands where it was. Of the last one, `leftOver` tells what wasn't read. */
function spokenIn({ role, parts }: ChatMessage, isLastReply: boolean): Spoken[] {
  const spoken: { who: Spoken["who"]; parts: ChatPart[] }[] = [];
  for (const part of parts) {
    const steer = part.type === "data-steer" && recordOf(part.data);
    const answer = isQuestion(part) ? answeredIn(part.output) : undefined;
    const who = role === "user" || steer || answer !== undefined ? "User" : "Assistant";
    const text = steer ? (steer.unread && isLastReply ? "" : steer.text) : answer;
    const told = text === undefined ? part : { type: "text", text };
    const last = spoken.at(-1);
    if (last?.who === who) last.parts.push(told);
    else spoken.push({ who, parts: [told] });
  }
  return spoken.flatMap(({ who, parts }) => {
    const text = said({ parts }).trim();
    return text ? [{ who, text }] : [];
  });
}

/** What the user said while the agent worked, as its next message. */
export function meanwhileText(texts: readonly string[]): string {
  return `(The user, while you worked:) ${texts.join("\n\n")}`;
}

/** What the last reply's end has kept from the agent, to put before the next message. */
export function leftOver(last: ChatMessage | undefined, { isItsOwn }: { isItsOwn: boolean }): string {
  if (last?.role !== "assistant") return "";
  const unread = last.parts.filter(({ type, data }) => type === "data-steer" && recordOf(data).unread);
  const texts = unread.map(({ data }) => String(recordOf(data).text));
  const cut = last.parts.findLast(({ type, state, text }) => type === "text" && state === "streaming" && text);
  return [
    isItsOwn && cut && `(Your last reply was cut off while you wrote: ${cut.text})`,
    texts.length > 0 &&
      `(While you worked, the user also said this, which may not have reached you:) ${texts.join("\n\n")}`,
  ]
    .filter(Boolean)
    .map((text) => `${text}\n\n`)
    .join("");
}

/** The game's pictures that the user attached, as PNG files in base64. One that can't be read is left out. */
export async function picturesOf(
  gameFolder: string,
  { parts }: ChatMessage,
  pool: Pick<PicturePool, "run">,
): Promise<string[]> {
  const pictures = imagesIn(parts)
    .slice(0, MOST_PICTURES)
    .map(async (id) => {
      try {
        const png = await readFile(imagePath(gameFolder, id));
        const { w, h } = pngSize(png) ?? { w: 0, h: 0 };
        const isLarge = Math.max(w, h) > PICTURE_SIDE;
        return [Buffer.from(isLarge ? await pool.run("thumbnail", png, PICTURE_SIDE) : png).toString("base64")];
      } catch {
        return [];
      }
    });
  return (await Promise.all(pictures)).flat();
}
