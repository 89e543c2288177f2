import { ChevronRight, CircleX, TriangleAlert } from "lucide-react";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { ImageRef } from "../../shared/design/records/image.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { AttentionItem } from "../../shared/planning/attention.ts";
import { earlierConcepts } from "../../shared/planning/concepts.ts";
import { type ObjectView, redrawHint } from "../../shared/planning/object-view.ts";
import { STAGE_LABEL, type Stage } from "../../shared/planning/stages.ts";
import { Button } from "../kit/buttons.tsx";
import { Badge } from "../kit/labels.tsx";
import { Section } from "../kit/page.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { objectPicture } from "../kit/pictures/sprite-preview.tsx";
import { viewImages } from "../kit/pictures/viewer.tsx";
import { needEdits, RunButton } from "../library/actions.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { conceptSrc, restoreConcept } from "./pictures.tsx";
import styles from "./summary.module.css";

/** What the object is, what it still needs, and what it looked like before. */
export function SummaryBody({ object, view }: { object: BoardNode; view: ObjectView }) {
  const format = formatOf(object);
  return (
    <>
      <div className={styles.facts}>
        {view.facts.map((fact) => (
          <Badge key={fact}>{fact}</Badge>
        ))}
        <Badge>{format === "sprite" ? object.kind : format}</Badge>
        <code className={styles.key}>{object.key}</code>
      </div>
      <Section title="What needs attention">
        {view.attention.length === 0 ? (
          <p className={styles.ready}>Nothing needs attention: it's ready.</p>
        ) : (
          <ul className={styles.items}>
            {view.attention.map((item) => (
              <ItemRow key={item.id} object={object} item={item} />
            ))}
          </ul>
        )}
      </Section>
      <Versions object={object} />
    </>
  );
}

function ItemRow({ object, item }: { object: BoardNode; item: AttentionItem }) {
  const { go } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const objectId = object.id;
  const open = (part: Stage) => go({ view: "object", id: objectId, part, details: true });
  const Mark = item.severity === "error" ? CircleX : TriangleAlert;
  const stage = STAGE_LABEL[item.stage];
  return (
    <li data-item data-severity={item.severity}>
      <Mark className={styles.mark} />
      <div>
        <strong>{item.short}</strong>
        <p>{item.message}</p>
        <div className={styles.actions}>
          {item.actions.map((action) =>
            action.open ? (
              <Button key={action.label} size="sm" variant="ghost" onClick={() => open(action.open ?? item.stage)}>
                {action.label}
                <ChevronRight className={styles.chevron} />
              </Button>
            ) : (
              <RunButton
                key={action.label}
                variant="secondary"
                action={action}
                edits={action.edits && needEdits(objectId, item.id, action.label)}
                hint={item.kind === "concept" && action.job ? redrawHint(design, object) : undefined}
              />
            ),
          )}
        </div>
      </div>
      <Button size="xs" variant="ghost" title={`Open its ${stage}`} onClick={() => open(item.stage)}>
        {stage}
        <ChevronRight className={styles.chevron} />
      </Button>
    </li>
  );
}

const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];
const DAY_MS = 86_400_000;

/** "Today 09:05", "Yesterday 18:40", "3 Mar", "3 Mar 2025" */
function formatWhen(time: string, now = new Date()): string {
  const then = new Date(time);
  if (Number.isNaN(then.getTime())) return "";
  const dayOf = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
  const days = Math.round((dayOf(now) - dayOf(then)) / DAY_MS);
  const clock = [then.getHours(), then.getMinutes()].map((part) => `${part}`.padStart(2, "0")).join(":");
  if (days === 0 || days === 1) return `${days === 0 ? "Today" : "Yesterday"} ${clock}`;
  const year = then.getFullYear() === now.getFullYear() ? "" : ` ${then.getFullYear()}`;
  return `${then.getDate()} ${MONTHS[then.getMonth()]}${year}`;
}

export function versionLine({ source, createdAt }: Pick<ImageRef, "source" | "createdAt">, now?: Date): string {
  return [source === "uploaded" ? "Uploaded" : "Drawn", formatWhen(createdAt, now)].filter(Boolean).join(" · ");
}

/** Every concept that the object has had, with what it was drawn from. */
export function Versions({ object }: { object: BoardNode }) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const { id, name, image } = object;
  const earlier = earlierConcepts(object);
  const all = [...(image ? [image] : []), ...earlier];
  if (all.length === 0) return <p className={styles.none}>It has no concept yet.</p>;
  const look = (at: number) =>
    viewImages(
      all.map((one) => ({
        src: objectPicture({ id: gameId, design }, object, one).src,
        title: `${name} · ${one === image ? "concept" : versionLine(one)}`,
      })),
      at,
    );
  return (
    <Section title={`Versions · ${all.length}`}>
      <ul className={styles.versions}>
        {all.map((one, at) => (
          <li key={one.id}>
            <button
              type="button"
              title="Look at it closely"
              data-current={one === image || undefined}
              className={styles.picture}
              onClick={() => look(at)}
            >
              <Picture src={conceptSrc(gameId, one)} alt="" loading="lazy" />
            </button>
            <div className={styles.about}>
              {versionLine(one)}
              <p title={one.prompt}>
                {one.prompt || (one.source === "uploaded" ? "An uploaded image" : "No prompt kept")}
              </p>
            </div>
            {one === image ? (
              <Badge tone="accent">Current</Badge>
            ) : (
              <RunButton
                variant="secondary"
                action={{ label: "Use this version", edits: [] }}
                edits={restoreConcept(id, one.id)}
              />
            )}
          </li>
        ))}
      </ul>
      {earlier.length === 0 && (
        <p className={styles.none}>Every redraw or upload keeps the concept it replaces here (the last eight).</p>
      )}
    </Section>
  );
}
