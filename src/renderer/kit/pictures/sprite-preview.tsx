import { useEffect, useRef, useState } from "react";
import { sheetFor } from "../../../shared/design/node-facts.ts";
import type { SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import { type ImageRef, spriteVersion } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import { gameFile, type ProjectState } from "../../../shared/games.ts";
import { sheetHolds } from "../../../shared/moves/presets.ts";
import { isPixelObject } from "../../../shared/planning/stages.ts";
import { classes } from "../classes.ts";
import { LostPicture, Picture } from "./picture.tsx";
import styles from "./sprite-preview.module.css";

type SpritePreviewProps = {
  src: string;
  frames?: number;
  fps?: number;
  /** Without them the picture is one row of frames. */
  frameWidth?: number;
  frameHeight?: number;
  /** Every pixel stays a sharp square. */
  pixel?: boolean;
  /** The frames in the order in which they play, by their place in the sheet; they can repeat. */
  order?: readonly number[];
  /** How many times as long as the others each frame is shown. */
  holds?: readonly number[] | undefined;
  className?: string;
  /** What the user can do when the picture's file is gone. */
  way?: string;
};

/**
 * A sheet of frames that plays in its place, or one picture. For people who ask for less motion it plays only under the
 * pointer.
 */
export function SpritePreview({
  src,
  frames = 1,
  fps = 8,
  frameWidth,
  frameHeight,
  pixel,
  order,
  holds,
  className,
  way,
}: SpritePreviewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [picture, setPicture] = usePicture(src);
  const [hovered, setHovered] = useState(false);
  const still = !hovered && matchMedia("(prefers-reduced-motion: reduce)").matches;
  const steps = playedFrames({ frames, order })
    .map((frame) => `${frame}:${holds?.[frame] ?? 1}`)
    .join(" ");

  useEffect(() => {
    const area = canvas.current;
    const pen = area?.getContext("2d");
    if (!picture || picture === "lost" || !area || !pen) return;
    const width = frameWidth ?? Math.floor(picture.width / frames);
    const height = frameHeight ?? picture.height;
    const columns = Math.max(1, Math.floor(picture.width / width));
    area.width = width;
    area.height = height;
    const played = steps.split(" ").map((step) => step.split(":").map(Number));
    let timer: ReturnType<typeof setTimeout> | undefined;
    let at = 0;
    const draw = () => {
      const [frame = 0, hold = 1] = played[at++ % played.length] ?? [];
      pen.clearRect(0, 0, width, height);
      const [x, y] = [(frame % columns) * width, Math.floor(frame / columns) * height];
      pen.drawImage(picture, x, y, width, height, 0, 0, width, height);
      if (played.length > 1 && !still) timer = setTimeout(draw, (1000 / Math.max(1, fps)) * hold);
    };
    draw();
    return () => clearTimeout(timer);
  }, [picture, frames, fps, frameWidth, frameHeight, steps, still]);

  if (picture === "lost") return <LostPicture src={src} onFound={setPicture} way={way} className={className} />;
  return (
    <canvas
      ref={canvas}
      className={classes(styles.art, className)}
      data-pixel={pixel || undefined}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    />
  );
}

/** The frames of a sheet in the order in which they play, by their place in it. */
export function playedFrames({ frames = 1, order }: Pick<SpritePreviewProps, "frames" | "order">): readonly number[] {
  return order?.length ? order : [...Array(frames).keys()];
}

/** The picture at an address, once it is there. What arrives after the address has changed is nobody's. */
function usePicture(src: string) {
  const [loaded, setLoaded] = useState<HTMLImageElement | "lost">();
  useEffect(() => {
    const picture = new Image();
    picture.onload = () => setLoaded(picture);
    picture.onerror = () => setLoaded("lost");
    picture.src = src;
    return () => {
      picture.onload = picture.onerror = null;
      setLoaded(undefined);
    };
  }, [src]);
  return [loaded, setLoaded] as const;
}

export function sheetSrc(gameId: string, { id, frameWidth: width, frameHeight: height, rev }: SpriteSheetRef): string {
  return gameFile(gameId, `images/${id}.sheet.png?v=${spriteVersion({ width, height, rev })}`);
}

type ObjectArtProps = {
  project: Pick<ProjectState, "id" | "design">;
  node: BoardNode;
  animationId?: string;
  facing?: Facing;
  /** Its picture, also when it has animations. */
  still?: boolean;
} & Pick<SpritePreviewProps, "className" | "way">;

/** Under this size a front picture looks better as its thumbnail, which is larger. */
const SMALL_PX = 200;

/** The file that shows a picture of an object, seen from one side: in its place as well as up close. */
export function objectPicture(
  { id, design }: ObjectArtProps["project"],
  node: BoardNode,
  image: ImageRef,
  facing: Facing = "down",
): { src: string; isThumb: boolean } {
  const view = facing === "down" ? image.sprite : image.views?.[facing];
  const isSmall = view && Math.max(view.width, view.height) < SMALL_PX;
  const isThumb = !view || (isSmall && !image.views && !isPixelObject(design, node)) === true;
  const file = isThumb ? "thumb" : { down: "cut", side: "side", up: "up" }[facing];
  return { src: gameFile(id, `images/${image.id}.${file}.png${view ? `?v=${spriteVersion(view)}` : ""}`), isThumb };
}

/** What an object looks like: its animation, or else its picture, or nothing while it has none. */
export function ObjectArt({ project, node, animationId, facing = "down", still = false, ...shown }: ObjectArtProps) {
  const pixel = isPixelObject(project.design, node);
  const animation = still ? undefined : playedAnimation(node, facing, animationId);
  const sheet = animation && sheetFor(animation, facing);
  if (sheet) {
    const { frames, frameWidth, frameHeight, order } = sheet;
    return (
      <SpritePreview
        src={sheetSrc(project.id, sheet)}
        fps={animation.fps}
        holds={sheetHolds(animation, sheet)}
        {...{ frames, frameWidth, frameHeight, order, pixel, ...shown }}
      />
    );
  }
  if (!node.image) return null;

  const { src, isThumb } = objectPicture(project, node, node.image, facing);
  if (isThumb) return <Picture src={src} alt="" {...shown} className={classes(styles.art, shown.className)} />;
  return <SpritePreview src={src} pixel={pixel} {...shown} />;
}

/** The one that is asked for; else the object standing still, or whatever it does first. */
function playedAnimation({ animations }: BoardNode, facing: Facing, id?: string) {
  if (id !== undefined) return animations.find((animation) => animation.id === id);
  const drawn = animations.filter((animation) => sheetFor(animation, facing));
  return drawn.find(({ name }) => /^idle/i.test(name)) ?? drawn[0];
}

type ThumbProps = Pick<ObjectArtProps, "project" | "node"> & {
  size?: number;
  /** Its animation plays. */
  play?: boolean;
};

/** An object as a small square: what it looks like, or else the beginning of its name. */
export function Thumb({ project, node, size = 40, play = false }: ThumbProps) {
  return (
    <span className={styles.thumb} style={{ width: size, height: size, padding: size * 0.08, fontSize: size / 3 }}>
      {node.image ? <ObjectArt project={project} node={node} still={!play} /> : [...node.name].slice(0, 2).join("")}
    </span>
  );
}
