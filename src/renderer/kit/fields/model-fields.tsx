import { GUIDE_MIN_SECONDS } from "../../../shared/moves/guided.ts";
import {
  artModelName,
  DEFAULT_MODELS,
  IMAGE_MODELS,
  type ModelRole,
  VIDEO_MODELS,
} from "../../../shared/paid-models.ts";
import {
  DEFAULT_IMAGE_CENTS,
  formatCents,
  GUIDED_CENTS_PER_SECOND,
  IMAGE_CENTS,
  videoCents,
} from "../../../shared/planning/prices.ts";
import { useSettings } from "../../window/settings.ts";
import { classes } from "../classes.ts";
import styles from "./choices.module.css";
import { Select } from "./choices.tsx";
import { fieldLook } from "./text-fields.tsx";

type ArtRole = Extract<ModelRole, "image" | "painter" | "video">;

const WHAT_FOR: Readonly<Record<ArtRole, string>> = {
  image: "The model it's drawn with",
  painter: "The model backgrounds are painted with",
  video: "The video model its animations are made with",
};

function priceOf(role: ArtRole, model: string): string {
  if (role === "video") return `${formatCents(videoCents(model))} a clip`;
  return `${formatCents((IMAGE_CENTS[model] ?? DEFAULT_IMAGE_CENTS).key)} an image`;
}

/** The paid model for one kind of art, with what a picture or a clip costs. The choice holds for every game. */
export function ModelPicker({ kind }: { kind: ArtRole }) {
  const chosen = useSettings().models[kind] || DEFAULT_MODELS[kind];
  const offered = (kind === "video" ? VIDEO_MODELS : IMAGE_MODELS).map(({ id }) => id);
  // One that is no longer offered still works for whoever has chosen it, until they choose another.
  const models = offered.includes(chosen) ? offered : [chosen, ...offered];
  return (
    <Select
      aria-label={WHAT_FOR[kind]}
      title={WHAT_FOR[kind]}
      value={chosen}
      options={models.map((id) => ({ value: id, label: `${artModelName(id)} · ${priceOf(kind, id)}` }))}
      onChange={async (id) => {
        await plumora.settings.setModels({ [kind]: id });
      }}
    />
  );
}

const GUIDED = "viggle/animate";

/** The model that makes guided animations. There is only one, so it looks like a field but can't be changed. */
export function GuidedModel() {
  useSettings(); // the price is in credits for whoever has an account
  const name = artModelName(GUIDED);
  return (
    <span
      className={classes(fieldLook, styles.fixed)}
      title={`Its moves are made by ${name} following the mannequin: a short clip holds a move or two, in every direction it faces`}
    >
      {name} · {formatCents(GUIDE_MIN_SECONDS * GUIDED_CENTS_PER_SECOND)} a clip
    </span>
  );
}
