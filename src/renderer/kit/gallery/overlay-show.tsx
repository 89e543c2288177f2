import { Archive, Cloud, FolderOpen, LogOut, Play, Settings, Trash2 } from "lucide-react";
import { useState } from "react";
import { confirm, type PlanAsk } from "../../window/telling.ts";
import { Button } from "../buttons.tsx";
import { Field, TextInput } from "../fields/text-fields.tsx";
import { Kbd } from "../labels.tsx";
import { MenuDivider, MenuItem, MenuLabel } from "../overlays/menu.tsx";
import { Modal, PointMenu, Popover } from "../overlays/panels.tsx";
import { Notice } from "../overlays/telling.tsx";
import styles from "./gallery.module.css";
import { Specimen } from "./specimen.tsx";

const DELETE: PlanAsk = {
  title: "Move “The Ember Road” to the Trash?",
  lines: ["its design, art, levels and builds go with it"],
  note: "You can put it back from the Trash.",
  confirm: "Move to Trash",
  danger: true,
};
const RENAME: PlanAsk = { title: "Rename it everywhere?", lines: ["3 objects", "1 mechanic"], confirm: "Rename" };

export function OverlayShow() {
  const [answer, setAnswer] = useState("");
  const [point, setPoint] = useState<{ x: number; y: number }>();
  const [modal, setModal] = useState(false);
  const put = (request: PlanAsk) => confirm(request).then((yes) => setAnswer(yes ? `${request.confirm}: yes` : "No"));
  return (
    <>
      <Specimen name="Popover, MenuItem">
        <Popover trigger={(props) => <Button {...props}>Account</Button>}>
          {(close) => (
            <>
              <MenuLabel>wren@example.com</MenuLabel>
              <MenuItem icon={Settings} label="Settings" right={<Kbd>Ctrl+,</Kbd>} onClick={close} />
              <MenuItem icon={Cloud} label="Keep in step" hint="1,204 credits left" active onClick={close} />
              <MenuItem icon={Archive} label="Archive" disabled="The game is open" />
              <MenuDivider />
              <MenuItem icon={LogOut} label="Sign out" danger onClick={close} />
            </>
          )}
        </Popover>
        <Popover
          align="end"
          width={200}
          trigger={(props, open) => <Button {...props}>{open ? "Close" : "End"}</Button>}
        >
          <p style={{ padding: 8 }}>Aligned to the end.</p>
        </Popover>
      </Specimen>
      <Specimen name="PointMenu">
        <Button
          onContextMenu={(event) => {
            event.preventDefault();
            setPoint({ x: event.clientX, y: event.clientY });
          }}
        >
          Right click
        </Button>
        {point && (
          <PointMenu point={point} onClose={() => setPoint(undefined)}>
            <MenuItem icon={Play} label="Play" onClick={() => setPoint(undefined)} />
            <MenuItem icon={FolderOpen} label="Show in folder" onClick={() => setPoint(undefined)} />
            <MenuDivider />
            <MenuItem icon={Trash2} label="Delete game…" danger onClick={() => setPoint(undefined)} />
          </PointMenu>
        )}
      </Specimen>
      <Specimen name="Modal, ConfirmDialog">
        <Button onClick={() => setModal(true)}>Modal</Button>
        <Button onClick={() => put(DELETE)}>Delete…</Button>
        <Button onClick={() => put(RENAME)}>Rename…</Button>
        <output>{answer}</output>
        {modal && (
          <Modal label="Names" onClose={() => setModal(false)}>
            <div className={styles.states}>
              <Field label="Name">
                <TextInput value="Red vial" onSave={() => {}} />
              </Field>
              <Popover trigger={(props) => <Button {...props}>More</Button>}>
                <MenuItem icon={Archive} label="Archive" />
              </Popover>
              <Button onClick={() => setModal(false)}>Done</Button>
            </div>
          </Modal>
        )}
      </Specimen>
      <Specimen name="Notice" wide>
        {(["info", "good", "warn"] as const).map((tone) => (
          <div key={tone} className={styles.box} style={{ height: 72 }}>
            <Notice tone={tone} text={`A notice in the tone ${tone}: “Red vial” was drawn.`} onClose={() => {}} />
          </div>
        ))}
      </Specimen>
    </>
  );
}
