import type { ComponentProps, ReactNode } from "react";
import { gameFile } from "../../shared/games.ts";
import { classes } from "../kit/classes.ts";
import { TextInput } from "../kit/fields/text-fields.tsx";
import { type Icon, Words } from "../kit/labels.tsx";
import { Boundary } from "../kit/page.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { useBlueprint } from "../state/blueprint.ts";
import { kindOf, MODULE_ICON, type StoryElement } from "./elements.ts";
import styles from "./pieces.module.css";

/** An element's concept art, small; its module's icon while it has none. */
export function ElementThumb({ el, className }: { el: StoryElement | undefined; className?: string }) {
  const { id } = useBlueprint();
  const ModuleIcon = MODULE_ICON[el ? kindOf(el) : "map"];
  return (
    <span className={classes(styles.thumb, className)}>
      {el?.concept ? (
        <Picture src={gameFile(id, `images/${el.concept.id}.thumb.png`)} alt="" loading="lazy" decoding="async" />
      ) : (
        <ModuleIcon />
      )}
    </span>
  );
}

type CardProps = {
  title: string;
  icon?: Icon;
  /** Stands in the title's place, when that can be edited. */
  heading?: ReactNode;
  /** The actions at the end of the title row. */
  right?: ReactNode;
  className?: string;
  children: ReactNode;
};

/** The frame of every card on an element's page. */
export function Card({ title, icon: CardIcon, heading, right, className, children }: CardProps) {
  return (
    <section aria-label={title} className={classes(styles.card, className)}>
      <header>
        {CardIcon && <CardIcon />}
        {heading ?? (
          <h2>
            <Words>{title}</Words>
          </h2>
        )}
        {right}
      </header>
      <div className={styles.body}>
        <Boundary what="section">{children}</Boundary>
      </div>
    </section>
  );
}

/** A line that is edited in place. It reads as plain text until one points at it. */
export function Cell(props: ComponentProps<typeof TextInput>) {
  return <TextInput {...props} className={classes(styles.cell, props.className)} />;
}

type ElementRowProps = {
  el: StoryElement | undefined;
  /** What stands there when the element is gone. */
  name?: string;
  detail: string;
  onClick(): void;
};

/** An element as one line of a list: its picture, its name and a word about it. It opens the element. */
export function ElementRow({ el, name = el?.name ?? "", detail, onClick }: ElementRowProps) {
  return (
    <button type="button" className={styles.element} onClick={onClick}>
      <ElementThumb el={el} />
      <span>
        <Words className={styles.name}>{name}</Words>
        <Words className={styles.detail}>{detail}</Words>
      </span>
    </button>
  );
}
