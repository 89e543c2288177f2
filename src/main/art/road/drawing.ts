/** A picture drawn by an image model, and the way from there to its place in the game. */
import type { Done } from "../../../shared/bridge.ts";
import type { Design } from "../../../shared/design/design.ts";
import { newId } from "../../../shared/design/keys.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { lookFrame } from "../../../shared/look/look-in-use.ts";
import { MAX_REFERENCES } from "../../../shared/paid-models.ts";
import { artCall, artQuality } from "../../../shared/planning/prices.ts";
import { generateImage, type ImageRequest, NO_PICTURE } from "../../models/pictures.ts";
import { NO_ART } from "../../models/sending.ts";
import type { ArtHost } from "./art-host.ts";
import { type Coming, payForOne } from "./paid-jobs.ts";
import type { Made, PaidJob, Pipeline } from "./receipts.ts";

export type DrawingOptions = {
  prompt: string;
  /** Such as "16:9"; a square when absent. */
  aspectRatio?: string;
  references?: readonly string[];
  /** A "pass" is a quick drawing that guides another. */
  use?: "key" | "pass";
  /** A background or a cover, which the painter draws. */
  painting?: boolean;
  /** Wins over what the game's style and the model say. */
  quality?: ImageRequest["quality"];
};

/** Has one picture drawn and paid for. `dataOf` is that of `PaidJob.pay`. */
export async function generate(
  host: ArtHost,
  job: PaidJob,
  options: DrawingOptions,
  dataOf?: (made: { at: number; model: string }) => unknown,
) {
  const { prompt, aspectRatio = "1:1", references = [], use = "key", painting = false } = options;
  const paying = await host.paying();
  if (!paying) throw new Error(NO_ART);
  const { account, models } = paying;
  const chosen = (painting && models.painter) || models.image;
  const request = {
    model: artCall(chosen).model,
    prompt,
    aspectRatio,
    quality: options.quality ?? artQuality(host.design.style, use, chosen, painting),
    references: references.slice(0, MAX_REFERENCES),
  };
  const { at, data } = await job.pay(
    () => generateImage({ ...account, ...request }),
    (place) => dataOf?.({ at: place, model: chosen }),
  );
  if (!(await host.pictures.run("isPicture", data))) {
    job.giveUp(at);
    throw new Error(NO_PICTURE);
  }
  return { at, model: chosen };
}

/** A drawing that is paid for, and the record under which it will be one of the game's pictures. */
export type Drawn = { at: number; image: ImageRef };

type Recorded<Data> = DrawingOptions & {
  /** The prompt of the picture's record, when more was sent. */
  noted?: string;
  /** What it was made from, as the record has it. */
  inputs?: ImageRef["inputs"];
  /** All that finishing needs. */
  dataOf(drawn: Drawn): Data;
};

/** The same, with the record that the game will have of it. */
export async function draw<Data>(host: ArtHost, job: PaidJob, options: Recorded<Data>): Promise<Data> {
  const { prompt, noted = prompt, inputs, dataOf } = options;
  const id = newId("img_");
  const drawn = ({ at, model }: { at: number; model: string }) => {
    const createdAt = new Date().toISOString();
    return dataOf({
      at,
      image: { id, prompt: noted, source: "generated", createdAt, model, ...(inputs && { inputs }) },
    });
  };
  return drawn(await generate(host, job, options, drawn));
}

/** Puts a drawing among the game's pictures, unless it is there, and gives its record. */
export async function storeDrawn(
  host: ArtHost,
  job: PaidJob,
  { at, image }: Drawn,
  thumbSide?: number,
): Promise<ImageRef> {
  if (!(await host.readImage(image.id, "thumb"))) await host.storeImage(await job.bytes(at), image.id, thumbSide);
  return { ...image, createdAt: job.dateOf(image.createdAt) };
}

/** Where a drawing goes: what its pipeline says, and how it gets there. */
type Attach<To> = (host: ArtHost, to: To, image: ImageRef, coming: Coming) => Promise<Done>;

/** A pipeline whose jobs draw one picture each. What `attach` refuses stays paid for. */
export function onePicture<To>(name: string, attach: Attach<To>, thumbSide?: number): Pipeline<Drawn & { to: To }> {
  return {
    name,
    async finish(host, { to, ...drawn }, job) {
      const image = await storeDrawn(host, job, drawn, thumbSide);
      const result = await attach(host, to, image, job.coming());
      return result.ok ? { ok: true, image } : result;
    },
  };
}

/** Draws one picture and puts it where the pipeline does. `like` is what it is asked to be like. */
export function drawOne<To>(
  host: ArtHost,
  pipeline: Pipeline<Drawn & { to: To }>,
  key: string,
  { to, like }: { to: To; like: unknown },
  make: (job: PaidJob, dataOf: (drawn: Drawn) => Drawn & { to: To }) => Promise<Drawn & { to: To }>,
): Promise<Made> {
  return payForOne(host, pipeline, key, like, (job) => make(job, (one) => ({ ...one, to })));
}

/** What makes one look of a game another, for pictures that no object has. */
export function lookOf({ style }: Design): unknown[] {
  const { preset, direction, palette, camera, references } = style;
  return [preset, direction, palette, camera, references.map(({ id }) => id), lookFrame(style)?.id];
}
