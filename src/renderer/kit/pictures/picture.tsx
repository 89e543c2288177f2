import { ImageOff } from "lucide-react";
import { type ComponentProps, useEffect, useEffectEvent, useState } from "react";
import { classes } from "../classes.ts";
import styles from "./picture.module.css";

const LOOK_AGAIN_MS = 3000;

const lost = new Set<() => void>();

/** For whoever may have brought back pictures whose files were gone. */
export function lookForLostPictures(): void {
  for (const look of lost) look();
}

type LostPictureProps = {
  src: string;
  /** It has come back: art that is cut again has the same name as before. */
  onFound(picture: HTMLImageElement): void;
  /** What the user can do about it. */
  way?: string;
  className?: string;
};

/** Stands where a picture's file is gone, and says so where there is room for words. */
export function LostPicture({ src, onFound, way = "", className }: LostPictureProps) {
  const found = useEffectEvent(onFound);
  useEffect(() => {
    let wait = LOOK_AGAIN_MS;
    let timer = setTimeout(look, wait);
    function look(): void {
      clearTimeout(timer);
      timer = setTimeout(look, wait);
      wait *= 2; // a page full of lost pictures would keep the computer busy for as long as it is open
      if (document.hidden) return;
      const picture = new Image();
      picture.onload = () => found(picture);
      picture.src = src;
    }
    function lookNow(): void {
      wait = LOOK_AGAIN_MS;
      look();
    }
    lost.add(lookNow);
    addEventListener("focus", lookNow);
    return () => {
      clearTimeout(timer);
      lost.delete(lookNow);
      removeEventListener("focus", lookNow);
    };
  }, [src]);
  const text = `This picture's file is gone. ${way}`.trim();
  return (
    <span role="img" aria-label={text} title={text} data-lost className={classes(styles.lost, className)}>
      <ImageOff />
      <span>{text}</span>
    </span>
  );
}

type PictureProps = ComponentProps<"img"> & Pick<LostPictureProps, "way"> & { src: string; alt: string };

/** A picture from a file of the game. */
export function Picture({ way, ...img }: PictureProps) {
  const [lost, setLost] = useState<string>();
  if (lost === img.src)
    return <LostPicture src={img.src} onFound={() => setLost(undefined)} way={way} className={img.className} />;
  return (
    <img
      draggable={false}
      {...img}
      alt={img.alt}
      onError={(event) => {
        setLost(img.src);
        img.onError?.(event);
      }}
    />
  );
}
