import { Brush, Ellipsis, Gamepad2, HardDrive, Library, Lock, Plus, Settings, Shapes, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Button, type ButtonSize, IconButton, PaidButton, Segmented } from "../buttons.tsx";
import {
  Badge,
  type BadgeTone,
  Empty,
  Kbd,
  Logo,
  PanelHeader,
  SectionLabel,
  Spinner,
  Strip,
  Words,
} from "../labels.tsx";
import { Page, Section } from "../page.tsx";
import styles from "./gallery.module.css";
import { Specimen } from "./specimen.tsx";

const SIZES: ButtonSize[] = ["xs", "sm", "md", "lg"];
const TONES: BadgeTone[] = ["default", "accent", "good", "bad", "warn"];

const draw = () => new Promise((resolve) => setTimeout(resolve, 1500));

async function fail(): Promise<void> {
  throw new Error("you have 12 credits left");
}

function Broken(): never {
  throw new Error("a picture without a size");
}

export function ControlShow() {
  const [sort, setSort] = useState<"recent" | "name">("recent");
  return (
    <>
      <Specimen name="Button" wide>
        {(["primary", "secondary", "ghost", "danger"] as const).map((variant) => (
          <Button key={variant} variant={variant} icon={variant === "danger" ? Trash2 : undefined}>
            {variant}
          </Button>
        ))}
        <Button busy>Busy</Button>
        <Button variant="primary" busy>
          Starting…
        </Button>
        <Button disabled title="There is nothing to draw yet">
          Disabled
        </Button>
        <Button variant="primary" disabled>
          Disabled
        </Button>
      </Specimen>
      <Specimen name="Button sizes">
        {SIZES.map((size) => (
          <Button key={size} size={size} icon={Plus}>
            {size}
          </Button>
        ))}
      </Specimen>
      <Specimen name="IconButton">
        {(["xs", "sm", "md"] as const).map((size) => (
          <IconButton key={size} size={size} icon={Settings} label={`Settings (${size})`} />
        ))}
        <IconButton size="md" icon={Library} label="Library" active />
        <IconButton size="md" icon={Ellipsis} label="More" disabled />
      </Specimen>
      <Specimen name="PaidButton">
        <PaidButton variant="primary" icon={Brush} label="Draw concept" price="~4¢" onPay={draw} />
        <PaidButton label="Draw 12" price="~144 credits" onPay={fail} />
        <PaidButton label="Update game" price="free" onPay={draw} />
        <PaidButton label="Animate 3" price="~60¢" disabled="Draw the concept first" onPay={draw} />
      </Specimen>
      <Specimen name="Segmented">
        <Segmented
          value={sort}
          onChange={setSort}
          options={[
            { value: "recent", label: "Recent", title: "The latest changed first" },
            { value: "name", label: "Name", title: "A to Z" },
          ]}
        />
        <Segmented
          size="sm"
          value={sort}
          onChange={setSort}
          options={[
            { value: "recent", label: "Recent" },
            { value: "name", label: "Name" },
          ]}
        />
      </Specimen>
      <Specimen name="Badge">
        {TONES.map((tone) => (
          <Badge key={tone} tone={tone}>
            {tone}
          </Badge>
        ))}
      </Specimen>
      <Specimen name="SectionLabel, Words, Kbd, Spinner, Logo">
        <SectionLabel>Games</SectionLabel>
        <Words>حارس المنارة Wren.</Words>
        <Kbd>Ctrl+K</Kbd>
        <Kbd>⌘,</Kbd>
        <Spinner />
        <Logo className={styles.logo} />
      </Specimen>
      <Specimen name="PanelHeader, Empty" wide>
        <div className={styles.box}>
          <PanelHeader title="Objects of the forest" icon={Shapes}>
            <IconButton icon={X} label="Close" />
          </PanelHeader>
          <div style={{ height: 144 }}>
            <Empty icon={Gamepad2} title="No build yet">
              Tell the assistant to build the game, and it shows up here, ready to play.
            </Empty>
          </div>
        </div>
      </Specimen>
      <Specimen name="Strip, and what shows in place of a broken section or page" wide>
        <div className={styles.full}>
          <Strip icon={Lock} text="A newer version of the studio made this game." />
          <Strip tone="bad" icon={HardDrive} text="Not saved yet: the disk is full." />
          <Section title="Frames">
            <Broken />
          </Section>
        </div>
        <Page className={styles.box}>
          <Broken />
        </Page>
      </Specimen>
    </>
  );
}
