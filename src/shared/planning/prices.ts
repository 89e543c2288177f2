/**
 * What paid pictures, clips and sounds are usually charged, and money in words. Prices are US cents, also fractions of
 * one; what was spent is in US dollars.
 */
import type { Sound } from "../design/records/sound.ts";
import type { Style } from "../design/records/style.ts";
import { madeSeconds } from "../design/sound-facts.ts";
import { DEFAULT_MODELS, QUORVEL_HIGH, QUORVEL_MEDIUM } from "../paid-models.ts";
import type { ArtLab, WindowSettings } from "../window-settings.ts";
import { counted } from "../words.ts";

type ImagePrice = {
  /** A picture by itself. */
  key: number;
  /** A quick one, such as a strip of frames. */
  low: number;
};

export const IMAGE_CENTS: Readonly<Record<string, ImagePrice>> = {
  [QUORVEL_MEDIUM]: { key: 4.2, low: 1.5 },
  [QUORVEL_HIGH]: { key: 7.2, low: 1.5 },
  "openai/gpt-5.4-image-2": { key: 10.5, low: 1 },
  "google/gemini-3-pro-image": { key: 14, low: 14 },
  "google/gemini-3.1-flash-image": { key: 7, low: 7 },
};
/** For a model without a price of its own. */
export const DEFAULT_IMAGE_CENTS: ImagePrice = { key: 4, low: 1 };
/** For texts that can't know which artist the user has picked. */
export const DEFAULT_ARTIST_CENTS: ImagePrice = IMAGE_CENTS[DEFAULT_MODELS.image] ?? DEFAULT_IMAGE_CENTS;

export const VIDEO_CENTS: Readonly<Record<string, number>> = { "x-ai/grok-imagine-video-1.5-lite": 9 };
export const DEFAULT_VIDEO_CENTS = 9;
/** Clips made for one animation and direction. */
export const VIDEO_TAKES = 1;

export const GUIDED_CENTS_PER_SECOND = 1;
export const SOUND_CENTS_PER_SECOND = 0.22;
export const MUSIC_CENTS = 8;
export const BREAKDOWN_CENTS = 0;

/** Credits that a cent is charged as. Spent amounts come from the account, which has applied it: a cent is a credit. */
export const CREDIT_MARKUP = 3;

/** A cover is as large as this many pictures. */
const COVER_PICTURES = 3.2;
const COVER_CENTS: Readonly<Record<string, number>> = { [QUORVEL_HIGH]: 22 };

export const DEFAULT_ART_LAB: ArtLab = { animation: "strip" };

type PriceSettings = {
  /** Credits a cent, or null for prices in cents. */
  markup: number | null;
  lab: ArtLab;
  painter: string | undefined;
  animator: string | undefined;
};

/** Replaced as a whole by every change, so that whoever keeps a price can tell that it is an old one. */
let settings: PriceSettings = { markup: null, lab: DEFAULT_ART_LAB, painter: undefined, animator: undefined };

export function priceSettings(): Readonly<PriceSettings> {
  return settings;
}

function change(changed: Partial<PriceSettings>): void {
  const isNew = Object.entries(changed).some(([name, value]) => settings[name as keyof PriceSettings] !== value);
  if (isNew) settings = { ...settings, ...changed };
}

/** From now on prices are in credits for whoever has an account, and those of the models that are chosen. */
export function priceBy({ account, lab, models }: Pick<WindowSettings, "account" | "lab" | "models">): void {
  showPricesInCredits(account ? CREDIT_MARKUP : null);
  setArtLab(lab);
  setAnimatorModel(models.video);
  setPainterModel(models.painter);
}

export function showPricesInCredits(markup?: number | null): void {
  change({ markup: markup ?? null });
}

export function setPainterModel(id?: string): void {
  change({ painter: id });
}

export function painterModel(): string {
  return settings.painter || QUORVEL_HIGH;
}

export function setAnimatorModel(id?: string): void {
  change({ animator: id });
}

export function setArtLab({ animation }: ArtLab): void {
  if (animation !== settings.lab.animation) change({ lab: { animation } });
}

export function artLab(): ArtLab {
  return settings.lab;
}

function imagePrice(model: string | undefined): ImagePrice {
  return (model !== undefined && IMAGE_CENTS[model]) || DEFAULT_IMAGE_CENTS;
}

/** The quality a picture is priced at. A "pass" is a quick one, such as one strip of animation frames. */
function imageQuality(style: Pick<Style, "quality">, use: "key" | "pass"): "low" | "medium" {
  return style.quality === "draft" || use === "pass" ? "low" : "medium";
}

export function imageCents(style: Pick<Style, "quality">, use: "key" | "pass", model?: string): number {
  return imagePrice(model)[imageQuality(style, use) === "low" ? "low" : "key"];
}

/** A quick picture, whatever the style's quality. */
export function quickImageCents(model?: string): number {
  return imagePrice(model).low;
}

export function videoCents(model: string | undefined = settings.animator): number {
  return (model !== undefined && VIDEO_CENTS[model]) || DEFAULT_VIDEO_CENTS;
}

export function videoAnimationCents(model?: string): number {
  return VIDEO_TAKES * videoCents(model);
}

export function soundCents(sound: Pick<Sound, "kind" | "loop" | "seconds">): number {
  return sound.kind === "music" ? MUSIC_CENTS : SOUND_CENTS_PER_SECOND * madeSeconds(sound);
}

export function coverCents(model: string = painterModel()): number {
  return COVER_CENTS[model] ?? Math.round(imagePrice(model).key * COVER_PICTURES * 10) / 10;
}

/** An image model's id as the service knows it, and the quality that ours asks it for. */
export function artCall(id: string): { model: string; tier?: "medium" | "high" } {
  const at = id.lastIndexOf("@");
  const tier = id.slice(at + 1);
  return at > 0 && (tier === "medium" || tier === "high") ? { model: id.slice(0, at), tier } : { model: id };
}

/** The quality that a picture is asked for. */
export function artQuality(
  style: Pick<Style, "quality">,
  use: "key" | "pass",
  model = "",
  painting = false,
): "low" | "medium" | "high" {
  if (style.quality === "draft") return "low";
  const { tier } = artCall(model);
  if (painting) return tier ?? "high";
  return use === "pass" ? "low" : (tier ?? "medium");
}

export function credits(count: number): string {
  return counted(Math.round(count), "credit", (whole) => whole.toLocaleString("en-US"));
}

/** What a price comes to in credits. The least bit taken off keeps 0.1 × 3 from costing a credit more than 0.3. */
function priceCredits(cents: number, markup: number): string {
  return credits(Math.max(1, Math.ceil(cents * markup - 1e-9)));
}

/** A price inside a sentence: "about 4 cents". */
export function aboutPrice(cents: number): string {
  const { markup } = settings;
  if (markup !== null) return `about ${priceCredits(cents, markup)}`;
  const whole = Math.max(1, Math.round(cents));
  return whole === 1 ? "about a cent" : `about ${whole} cents`;
}

/** A price on a button: "~4¢". */
export function formatCents(cents: number): string {
  const { markup } = settings;
  if (cents <= 0) return "free";
  if (markup !== null) return `~${priceCredits(cents, markup)}`;
  return cents < 100 ? `~${Math.round(cents)}¢` : `~$${(cents / 100).toFixed(2)}`;
}

/** Whether a price is higher than another one, both as `formatCents` writes them. */
export function isDearer(price: string, other: string): boolean {
  const [one, two] = [price, other].map((text) => {
    const amount = Number(text.replace(/[^\d.]/g, "")); // none is free
    return text.includes("$") ? 100 * amount : amount;
  });
  return (one ?? 0) > (two ?? 0);
}

/** What was charged. */
export function formatUsed(dollars: number): string {
  if (settings.markup !== null) return credits(dollars * 100);
  if (dollars === 0) return "$0.00";
  return `$${dollars.toFixed(dollars < 0.01 ? 3 : 2)}`;
}

export function formatCost(dollars: number): string {
  return formatUsed(dollars);
}

export function formatSpent(dollars: number): string {
  return `${settings.markup !== null ? credits(dollars * 100) : `$${dollars.toFixed(2)}`} so far`;
}

/** Stands for a price in a text for an AI until the text is handed over: only then is it known how prices are shown. */
export function priceMark(cents: number): string {
  return `⟨price:${cents}⟩`;
}

export function pricedText(text: string): string {
  return text.replace(/⟨price:([\d.]+)⟩/g, (_, cents) => aboutPrice(Number(cents)));
}
