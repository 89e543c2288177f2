import { Plus, Trash2 } from "lucide-react";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { type Rig, RigAnim } from "../../shared/design/records/rig.ts";
import { isPastEnd } from "../../shared/rig/validate.ts";
import { AnimForm } from "../forms/rig-forms.tsx";
import { Button } from "../kit/buttons.tsx";
import { Field, TextInput } from "../kit/fields/text-fields.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { confirm } from "../window/telling.ts";
import styles from "./preview.module.css";
import { moveRemovalLines, words } from "./rig-changes.ts";
import type { RigSide } from "./use-rig.ts";

type AnimSettingsProps = {
  object: BoardNode;
  rig: Rig;
  /** The chosen move, which the rig may not have: then it plays another one. */
  name: string;
  onName(name: string): void;
  side: RigSide;
};

/** The design would name each key that is past the end. */
function endsTooSoon(anim: RigAnim): string | undefined {
  const last = [...anim.keys, ...anim.events].toSorted((a, b) => b.t - a.t)[0];
  if (!last || !isPastEnd(anim, last)) return undefined;
  return `it would end at ${anim.length} s, but there is a key or an event at ${last.t} s`;
}

/** A move's name and everything about it in numbers, and the way to a new one. */
export function AnimSettings({ object, rig, name, onName, side }: AnimSettingsProps) {
  const readOnly = useReadOnly();
  const anim = rig.anims.find((one) => one.name === name);

  async function rename(next: string): Promise<string | undefined> {
    if (rig.anims.some((one) => one.name === next)) return `it has ${words(next)} already`;
    const refused = await side.saveRig((live) => ({
      ...live,
      anims: live.anims.map((one) => (one.name === name ? { ...one, name: next } : one)),
    }));
    if (refused === undefined) onName(next);
    return refused;
  }

  async function save(change: (live: RigAnim) => RigAnim): Promise<string | undefined> {
    let next: RigAnim | undefined;
    const refused = await side.saveMove(name, (live) => {
      next = change(live);
      return next;
    });
    return refused && ((next && endsTooSoon(next)) ?? refused);
  }

  async function add(): Promise<void> {
    let n = 1;
    while (rig.anims.some((one) => one.name === `move_${n}`)) n++;
    const made = RigAnim.parse({ name: `move_${n}` });
    if ((await side.addMove(made)).ok) onName(made.name);
  }

  async function remove({ keys }: RigAnim): Promise<void> {
    const lines = moveRemovalLines({ keys });
    if (!(await confirm({ title: `Remove the move ${words(name)}?`, lines, confirm: "Remove", danger: true }))) return;
    if ((await side.removeMove(name)).ok) onName(rig.anims.find((one) => one.name !== name)?.name ?? "idle");
  }

  return (
    <details className={styles.settings}>
      <summary>Animation settings{anim && `: ${anim.name}`}</summary>
      <div className={styles.inside}>
        {anim ? (
          <>
            <Field label="Name">
              <TextInput key={name} value={name} maxLength={40} required savesWhole onSave={rename} />
            </Field>
            <AnimForm key={name} rig={rig} anim={anim} onChange={save} />
          </>
        ) : (
          <p>
            {object.name} has no "{name}" of its own: it plays the nearest one it has.
          </p>
        )}
        {!readOnly && (
          <div className={styles.row}>
            <Button size="sm" icon={Plus} onClick={() => void add()}>
              New animation
            </Button>
            {anim && (
              <Button size="sm" variant="ghost" icon={Trash2} onClick={() => void remove(anim)}>
                Remove {anim.name}
              </Button>
            )}
          </div>
        )}
      </div>
    </details>
  );
}
