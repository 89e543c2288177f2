/** A sound in memory: for each channel its samples, full scale being -1 to 1. All channels are equally long. */
export type Pcm = { sampleRate: number; channels: Float32Array[] };

export function pcmFrames(pcm: Pcm): number {
  return pcm.channels[0]?.length ?? 0;
}

/** The mean of the channels. That of a mono sound is its channel itself, so don't write into it. */
export function monoMix({ channels }: Pcm): Float32Array {
  const [first, second, ...others] = channels;
  if (!first || !second) return first ?? new Float32Array();
  const mix = new Float32Array(first.length);
  for (let i = 0; i < mix.length; i++) {
    let sum = sampleOf(first, i) + sampleOf(second, i);
    for (const channel of others) sum += sampleOf(channel, i);
    mix[i] = sum / channels.length;
  }
  return mix;
}

function sampleOf(samples: Float32Array, i: number): number {
  return samples[i] as number;
}

/** The frames from `from` on and before `to`. */
export function slicePcm({ sampleRate, channels }: Pcm, from: number, to: number): Pcm {
  return { sampleRate, channels: channels.map((channel) => channel.slice(from, to)) };
}

export function copyOf(pcm: Pcm): Pcm {
  return slicePcm(pcm, 0, pcmFrames(pcm));
}

/** The largest magnitude of any sample. */
export function peakOf({ channels }: Pcm): number {
  let peak = 0;
  for (const channel of channels) for (const sample of channel) peak = Math.max(peak, Math.abs(sample));
  return peak;
}

/** Changes the sound that it is given, as `removeDc` does. */
export function scalePcm(pcm: Pcm, gain: number): Pcm {
  for (const channel of pcm.channels) for (let i = 0; i < channel.length; i++) channel[i] = sampleOf(channel, i) * gain;
  return pcm;
}

/** Takes from every channel its mean, which nobody hears and which clicks wherever the sound starts or stops. */
export function removeDc(pcm: Pcm): Pcm {
  for (const channel of pcm.channels) {
    let sum = 0;
    for (const sample of channel) sum += sample;
    const offset = sum / channel.length;
    for (let i = 0; i < channel.length; i++) channel[i] = sampleOf(channel, i) - offset;
  }
  return pcm;
}
