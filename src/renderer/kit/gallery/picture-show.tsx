import { ZoomIn } from "lucide-react";
import { DEFAULT_MODELS } from "../../../shared/paid-models.ts";
import type { WindowSettings } from "../../../shared/window-settings.ts";
import { followSettings } from "../../window/settings.ts";
import { Button } from "../buttons.tsx";
import { GuidedModel, ModelPicker } from "../fields/model-fields.tsx";
import { Field } from "../fields/text-fields.tsx";
import { Picture } from "../pictures/picture.tsx";
import { SpritePreview } from "../pictures/sprite-preview.tsx";
import { viewImages } from "../pictures/viewer.tsx";
import { Specimen } from "./specimen.tsx";

const FRAMES = 6;
const FRAME = 16;

/** A lamp that flickers, in two strips of three frames. */
function lampSheet(): string {
  const sheet = document.createElement("canvas");
  [sheet.width, sheet.height] = [3 * FRAME, 2 * FRAME];
  const pen = sheet.getContext("2d");
  for (let frame = 0; pen && frame < FRAMES; frame++) {
    const [x, y] = [(frame % 3) * FRAME, Math.floor(frame / 3) * FRAME];
    const flame = 3 + (frame % 3);
    pen.fillStyle = "#8a6f4d";
    pen.fillRect(x + 6, y + 10, 4, 6);
    pen.fillStyle = frame % 2 ? "#ffb347" : "#ffd27a";
    pen.fillRect(x + 6, y + 10 - flame, 4, flame);
  }
  return sheet.toDataURL();
}

// Nobody answers in the gallery: these stand in for the user's own.
followSettings({ account: null, lab: { animation: "strip" }, models: DEFAULT_MODELS } as WindowSettings);

export function PictureShow() {
  const sheet = lampSheet();
  const order = [0, 1, 2, 5, 4, 3];
  const playing = { src: sheet, frames: FRAMES, frameWidth: FRAME, frameHeight: FRAME, fps: 6, order };
  return (
    <>
      <Specimen name="SpritePreview">
        <span style={{ width: 96, height: 96 }}>
          <SpritePreview {...playing} pixel />
        </span>
        <span style={{ width: 96, height: 96 }}>
          <SpritePreview {...playing} />
        </span>
      </Specimen>
      <Specimen name="Picture">
        <span style={{ width: 96, height: 96 }}>
          <Picture src="no-such-picture.png" alt="" />
        </span>
        <span style={{ width: 320, height: 160 }}>
          <Picture src="no-such-picture.png" alt="" way="Redraw it below." />
        </span>
      </Specimen>
      <Specimen name="viewImages">
        <Button
          icon={ZoomIn}
          onClick={() =>
            viewImages([
              { src: sheet, title: "The lamp's frames" },
              { src: "no-such-picture.png", title: "Gone" },
            ])
          }
        >
          Look closely
        </Button>
      </Specimen>
      <Specimen name="ModelPicker, GuidedModel">
        <Field label="Drawn with">
          <ModelPicker kind="image" />
        </Field>
        <Field label="Animated with">
          <ModelPicker kind="video" />
        </Field>
        <GuidedModel />
      </Specimen>
    </>
  );
}
