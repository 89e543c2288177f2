import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { plainError } from "../window/words.ts";

type Playing = { key: string; source: AudioBufferSourceNode };

/** The one sound that the window plays. */
const current = createStore<Playing | null>(() => null);

let context: AudioContext | undefined;
/** Raised by every play and stop: a play that finds another number here has been overtaken. */
let request = 0;

/** The key of the sound that is playing. */
export function usePlaying(): string | undefined {
  return useStore(current, (playing) => playing?.key);
}

export const isPlaying = () => current.getState() !== null;

export function stopSound(): void {
  request++;
  const playing = current.getState();
  current.setState(null, true);
  playing?.source.stop();
}

type PlayOptions = {
  volumeDb?: number;
  /** How far its speed and pitch may be off, by chance, at each play. */
  pitchVar?: number;
};

/**
 * Plays a sound of a game once, as the game would, in place of what was playing. Gives the reason when it can't; to be
 * overtaken by another play or a stop is none.
 */
export async function playSound(
  projectId: string,
  key: string,
  { volumeDb = 0, pitchVar = 0 }: PlayOptions = {},
): Promise<string | undefined> {
  stopSound();
  const own = request;
  try {
    const answer = await plumora.audio.preview(projectId, key);
    if (request !== own) return undefined;
    if (!answer.ok) return answer.error;
    context ??= new AudioContext();
    if (context.state === "suspended") await context.resume();
    const buffer = await context.decodeAudioData(new Uint8Array(answer.bytes).buffer);
    if (request !== own) return undefined;
    const source = new AudioBufferSourceNode(context, {
      buffer,
      playbackRate: Math.max(0.05, 1 + (2 * Math.random() - 1) * pitchVar),
    });
    source.connect(new GainNode(context, { gain: 10 ** (volumeDb / 20) })).connect(context.destination);
    source.onended = () => {
      if (current.getState()?.source === source) current.setState(null, true);
    };
    source.start();
    current.setState({ key, source }, true);
    return undefined;
  } catch (error) {
    return request === own ? `can't play it: ${plainError(error)}` : undefined;
  }
}
