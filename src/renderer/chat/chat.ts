import { z } from "zod";
import { createStore } from "zustand/vanilla";
import type { Bridge } from "../../shared/bridge.ts";
import { type ChatEvent, type ChatMessage, pictureMark } from "../../shared/chats.ts";
import { cutText } from "../../shared/cut-text.ts";
import type { ChatContext } from "../../shared/entities/chat-context.ts";
import { grown, NO_REPLY } from "../../shared/reply.ts";
import { imageFileToPng } from "../kit/pictures/picture-files.ts";
import { keepUnsaved } from "../window/saving.ts";
import { dropStored, readStored, writeStored } from "../window/stored.ts";
import { say as notify } from "../window/telling.ts";
import { because, plainError, quoted } from "../window/words.ts";
import { waitsForAnswer } from "./reply-parts.ts";

/** What the user has sent and the partner doesn't have yet. Pictures are ids of the game's images. */
export type Said = {
  text: string;
  pictures: readonly string[];
  /** On its way into the reply that is being given, which may refuse it. */
  isOut?: boolean;
};

export type ChatState = {
  /** What was said, the oldest first. Null until it is known. */
  messages: readonly ChatMessage[] | null;
  /** What the reply under way has come to. Null while there is none. */
  reply: ChatMessage | null;
  /** The user has stopped the reply, and it isn't over yet. */
  stopping: boolean;
  /** Why the last thing that was asked for failed, as a sentence. It stays until the next message is sent. */
  problem: string | null;
  /** Why the thread itself can't be read. */
  unreadable: string | null;
  /** They stand in the thread, and only this page is sure to have them. */
  unsafe: readonly Said[];
  /** The reply that ran couldn't take these in: each is a message of its own once it is over. */
  later: readonly Said[];
  /** What stands in the composer. */
  text: string;
  pictures: readonly string[];
  /** What stands on the card of a question, until it is sent. */
  choices: Choices | null;
  /** How many pictures are on their way into the game. */
  uploading: number;
  /** A reply has ended that nobody has looked at. */
  unseen: boolean;
  /** How often the user has said something since the chat was opened. */
  spoken: number;
};

/** What the user has picked and written for each question of a card. */
export type Choices = {
  /** The call that asks. */
  of: string;
  picked: readonly (readonly string[])[];
  own: readonly string[];
};

/** A reply that is being told. What it answers isn't known yet while it is being taken over. */
type Stream = { id: string; reply: ChatMessage; isKnown: boolean; end?: { problem: string | null } };

/** Words that come together are shown together: nobody reads faster, and the page stays free for whoever types. */
const SHOW_MS = 50;
const TITLE_CHARS = 60;

export type Chat = ReturnType<typeof createChat>;

/**
 * One thread of a game as the window keeps it. It goes on while nobody looks: a reply grows, and what waits for its end is
 * sent. `onRest` is called when nothing of that is left to do.
 */
export function createChat(
  { chat: talk, threads, project }: Pick<Bridge, "chat" | "threads" | "project">,
  projectId: string,
  threadId: string,
  onRest: () => void = () => {},
) {
  const draftKey = `plumora.chat.${threadId}.${projectId}`;
  const store = createStore<ChatState>(() => ({
    messages: null,
    reply: null,
    stopping: false,
    unreadable: null,
    unsafe: [],
    later: [],
    uploading: 0,
    unseen: false,
    spoken: 0,
    ...kept(draftKey),
  }));
  const { getState: get, setState: set } = store;
  let stream: Stream | null = null;
  let showing: ReturnType<typeof setTimeout> | undefined;
  let taking: Promise<void> | undefined;
  let context: ChatContext = { tab: "blueprints", selection: [] };
  let watched = false;

  const stops = [talk.onEvent(hear), store.subscribe(keep(draftKey))];
  const onReconnected = () => {
    if (!stream) return;
    taking = takeOver(); // what came while there was no connection is missing
    void load();
  };
  addEventListener("plumora:reconnected", onReconnected);
  keepPictures(get().pictures, true);

  /** Until the message is sent, nothing else in the game names them. What fails is tried again with the next window. */
  function keepPictures(pictures: readonly string[], isAttached: boolean): void {
    if (pictures.length > 0) talk.attach(projectId, [...pictures], isAttached).catch(() => {});
  }

  function hear(event: ChatEvent): void {
    if (event.streamId !== stream?.id || stream.end) return;
    if (event.type === "chunk") {
      stream.reply = grown(stream.reply, event.chunk);
      showing ??= setTimeout(show, SHOW_MS);
    } else {
      stream.end = { problem: event.type === "error" ? event.message : null };
      show();
    }
  }

  function show(): void {
    clearTimeout(showing);
    showing = undefined;
    if (!stream?.isKnown) return;
    const { reply, end } = stream;
    if (!end) {
      set({ reply });
      return;
    }
    stream = null;
    const messages = get().messages ?? [];
    const whole = reply.parts.length > 0 ? [...messages, reply] : messages;
    set({ messages: whole, reply: null, stopping: false, problem: end.problem, unseen: !watched });
    goOn();
  }

  /** Shows the reply that is being given, whoever asked for it. Without one, the thread itself has everything. */
  async function takeOver(): Promise<void> {
    const mine: Stream = { id: crypto.randomUUID(), reply: NO_REPLY, isKnown: false };
    stream = mine;
    const messages = await talk.takeOver(mine.id, projectId, threadId).catch(() => null);
    if (stream !== mine) return;
    if (messages) {
      mine.isKnown = true;
      set({ messages, reply: mine.reply });
      show();
      return;
    }
    stream = null;
    if (get().reply) set({ messages: null, reply: null, stopping: false }); // it has ended unheard
  }

  async function load(): Promise<void> {
    taking ??= takeOver();
    await taking;
    if (get().messages) return;
    try {
      const messages = await threads.history(projectId, threadId);
      if (!get().messages) set({ messages, unreadable: null });
      goOn();
    } catch (error) {
      set({ unreadable: because("This chat can't be read", plainError(error)) });
    }
  }

  function isAtRest(): boolean {
    const { reply, later, uploading } = get();
    return !reply && !stream && later.length === 0 && uploading === 0;
  }

  /** Sends what has waited longest, as soon as nothing is being answered. */
  function goOn(): void {
    const { later, messages, reply } = get();
    const [next, ...rest] = later;
    if (isAtRest()) onRest();
    if (!next || next.isOut || !messages || reply || stream) return;
    set({ later: rest });
    begin(next, messages);
  }

  function begin(said: Said, before: readonly ChatMessage[]): void {
    const messages = [...before, userMessage(projectId, said, context)];
    const streamId = crypto.randomUUID();
    stream = { id: streamId, reply: NO_REPLY, isKnown: true };
    const unsafe = [...get().unsafe, said];
    set({ messages, reply: NO_REPLY, problem: null, unsafe });
    // A new chat is called after its first words, or nobody could tell it from the other new ones.
    if (before.length === 0 && said.text && threadId.startsWith("t_")) {
      threads.rename(projectId, threadId, cutText(said.text.replace(/\s+/g, " "), TITLE_CHARS)).catch(() => {});
    }
    const unanswered = messages.slice(messages.findLastIndex(({ role }) => role === "assistant") + 1);
    const forget = (isSafe: boolean) => {
      if (!isSafe) return; // it goes along with the next message, or waits in the composer of the next window
      set({ unsafe: get().unsafe.filter((each) => !unsafe.includes(each)) });
      const pictures = unsafe.flatMap((each) => each.pictures);
      keepPictures(pictures, false);
    };
    talk.send({ streamId, projectId, threadId, context, messages: unanswered }).then(forget, (error) => {
      if (stream?.id !== streamId) return;
      stream = null;
      // Nobody has the message but this page, so the user gets it back, and what was to follow it.
      const state = get();
      const back = unsent({ ...state, later: [said, ...state.later] });
      const rest = { unsafe: state.unsafe.filter((each) => each !== said), later: [] };
      set({ ...back, ...rest, messages: before, reply: null, stopping: false, problem: plainError(error) });
    });
  }

  /** Says something with these pictures. While a reply runs, its words go into that if it can take them. */
  async function say(words: string, pictures: readonly string[]): Promise<void> {
    const said: Said = { text: words.trim(), pictures };
    if (!said.text && pictures.length === 0) return;
    const { reply, stopping, later, spoken, choices } = get();
    set({ spoken: spoken + 1, choices: said.text ? null : choices });
    // Whoever asked waits for the words alone; a picture can only come with a message.
    const goesIn = reply && !stopping && said.text && (pictures.length === 0 || waitsForAnswer(reply.parts));
    if (!goesIn) {
      set({ later: [...later, said] });
      goOn();
      return;
    }
    const out = { ...said, isOut: true };
    set({ later: [...later, out] });
    const isTaken = await talk.steer(projectId, threadId, said.text).catch(() => false);
    const left = isTaken ? { text: "", pictures } : said;
    set({
      later: get().later.flatMap((each) => (each !== out ? [each] : left.text || pictures.length > 0 ? [left] : [])),
    });
    goOn();
  }

  return {
    ...store,
    threadId,
    /** Finds out whether a reply is being given. */
    resume(): void {
      taking ??= takeOver();
    },
    load,

    /** What the user looks at: it goes along with what they say. */
    lookAt(now: ChatContext): void {
      context = now;
    },
    /** Whether the user sees the chat. */
    watch(isWatched: boolean): void {
      watched = isWatched;
      if (watched) set({ unseen: false });
    },

    write: (text: string) => set({ text }),
    choose: (choices: Choices) => set({ choices }),
    /** Sends what stands in the composer. */
    send(): void {
      const { text, pictures } = get();
      set({ text: "", pictures: [] });
      void say(text, pictures);
    },
    /** Sends something else, and leaves the composer as it is. */
    say: (text: string) => void say(text, []),
    async answer(text: string): Promise<void> {
      set({ spoken: get().spoken + 1, choices: null });
      const isTaken = await talk.answer(projectId, threadId, text).catch(() => false);
      if (!isTaken) await say(text, []); // it has waited too long
    },
    /** Puts what waits for the reply's end back into the composer. */
    takeBack(said: Said): void {
      const state = get();
      if (!state.later.includes(said)) return;
      set({ ...unsent({ ...state, later: [said] }), later: state.later.filter((each) => each !== said) });
    },
    stop(): void {
      if (!stream) return;
      set({ stopping: true });
      talk.abort(stream.id).catch((error) => set({ stopping: false, problem: plainError(error) }));
    },

    async attach(files: readonly File[]): Promise<void> {
      set({ uploading: get().uploading + files.length });
      const refused: string[] = [];
      for (const file of files) {
        try {
          const imageId = await upload(project, projectId, file);
          set({ pictures: [...get().pictures, imageId] });
          keepPictures([imageId], true);
        } catch (error) {
          refused.push(because(`${quoted(file.name)} couldn't be added`, plainError(error)));
        }
        set({ uploading: get().uploading - 1 });
      }
      if (refused.length > 0) notify(refused.join(" "), "warn");
      goOn();
    },
    detach(imageId: string): void {
      set({ pictures: get().pictures.filter((id) => id !== imageId) });
      keepPictures([imageId], false);
    },

    isAtRest,
    /** Nothing was said in it, and nothing is about to be. */
    isBlank(): boolean {
      const { messages, text, pictures } = get();
      return isAtRest() && !messages?.length && !text && pictures.length === 0;
    },
    close(): void {
      clearTimeout(showing);
      for (const stop of stops) stop();
      removeEventListener("plumora:reconnected", onReconnected);
    },
  };
}

async function upload(project: Bridge["project"], projectId: string, file: File): Promise<string> {
  const png = await imageFileToPng(file).catch(() => {
    throw new Error("it isn't a picture that can be read here");
  });
  const answer = await project.upload(projectId, png, { chat: true });
  if (!answer.ok) throw new Error(answer.error);
  return answer.imageId ?? "";
}

/** Pictures stand in it by an address that holds wherever the game is opened; the page has its own for drawing them. */
function userMessage(projectId: string, { text, pictures }: Said, context: ChatContext): ChatMessage {
  const notes = pictures.map(pictureMark).join(" ");
  const files = pictures.map((id) => ({
    type: "file",
    mediaType: "image/png",
    url: `game://${projectId}/images/${id}.thumb.png`,
    filename: id,
  }));
  return {
    id: crypto.randomUUID(),
    role: "user",
    metadata: { context },
    parts: [{ type: "text", text: joined([text, notes]) }, ...files],
  };
}

function joined(texts: readonly string[]): string {
  return texts.filter(Boolean).join("\n\n");
}

type Draft = Pick<ChatState, "text" | "pictures">;

/** Everything that the partner doesn't have yet, as one message. */
function unsent({ later, text, pictures }: Pick<ChatState, "later" | "text" | "pictures">): Draft {
  return {
    text: joined([...later.map((said) => said.text), text]),
    pictures: [...later.flatMap((said) => said.pictures), ...pictures],
  };
}

const Kept = z.object({
  text: z.string().catch(""),
  pictures: z.array(z.string()).catch([]),
  choices: z
    .object({ of: z.string(), picked: z.array(z.array(z.string())), own: z.array(z.string()) })
    .nullable()
    .catch(null),
  problem: z.string().nullable().catch(null),
});
const KEPT = ["text", "pictures", "unsafe", "later", "choices", "problem"] as const;

/** Keeps what isn't sent yet until it is, whatever ends the window, and why there is no answer to what was sent. */
function keep(key: string) {
  let release = () => {};
  return (state: ChatState, before: ChatState): void => {
    if (KEPT.every((field) => state[field] === before[field])) return;
    release();
    const { choices, problem } = state;
    const { text, pictures } = unsent({ ...state, later: [...state.unsafe, ...state.later] });
    const isUnsent = text !== "" || pictures.length > 0 || choices !== null;
    if (!isUnsent && problem === null) dropStored(key);
    else if (!writeStored(key, JSON.stringify({ text, pictures, choices, problem })) && isUnsent) {
      release = keepUnsaved(async () => "A message to your AI partner isn't sent yet.");
    }
  };
}

/** What also waited for a reply's end comes back into the composer: nothing is sent without a press. */
function kept(key: string): z.infer<typeof Kept> {
  try {
    return Kept.parse(JSON.parse(readStored(key) ?? "{}"));
  } catch {
    return Kept.parse({});
  }
}
