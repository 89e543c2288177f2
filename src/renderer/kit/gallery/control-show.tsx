import { Brush, Ellipsis, Gamepad2, Library, Plus, Settings, Shapes, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Badge, type BadgeTone } from "../badge.tsx";
import { Button, type ButtonSize } from "../button.tsx";
import { Empty } from "../empty.tsx";
import { IconButton } from "../icon-button.tsx";
import { Kbd, SectionLabel } from "../labels.tsx";
import { Logo } from "../logo.tsx";
import { PanelHeader } from "../panel-header.tsx";
import { PricedButton } from "../priced-button.tsx";
import { Segmented } from "../segmented.tsx";
import { Spinner } from "../spinner.tsx";
import styles from "./gallery.module.css";
import { Specimen } from "./specimen.tsx";

const SIZES: ButtonSize[] = ["xs", "sm", "md", "lg"];
const TONES: BadgeTone[] = ["default", "accent", "good", "bad", "warn"];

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
      <Specimen name="PricedButton">
        <PricedButton variant="primary" icon={Brush} label="Draw concept" price="~4¢" />
        <PricedButton label="Draw 12" price="~144 credits" />
        <PricedButton label="Update game" price="free" />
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
      <Specimen name="SectionLabel, Kbd, Spinner, Logo">
        <SectionLabel>Games</SectionLabel>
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
    </>
  );
}
