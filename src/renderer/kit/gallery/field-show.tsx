import { useState } from "react";
import { Button } from "../buttons.tsx";
import { NativeSelect, Select } from "../fields/choices.tsx";
import { ListField } from "../fields/list-field.tsx";
import { MarkdownField } from "../fields/markdown-field.tsx";
import { NumberField } from "../fields/number-field.tsx";
import { AddByName, Field, InlineText, TextArea, TextBox, TextInput } from "../fields/text-fields.tsx";
import { Section } from "../page.tsx";
import { ReadOnly } from "../read-only.ts";
import styles from "./gallery.module.css";
import { Specimen } from "./specimen.tsx";

const STORY = `## The ember road

You are **Wren**, the last lamp-lighter. The road is dark, and *something* follows the light:

- short levels, one idea each
- no text once the game has begun

> Every lamp you light stays lit.`;

async function refuse(): Promise<string> {
  return "another object is called that";
}

export function FieldShow() {
  const [name, setName] = useState("Red vial");
  const [title, setTitle] = useState("The Ember Road");
  const [note, setNote] = useState("Glows when the player is near.");
  const [story, setStory] = useState(STORY);
  const [model, setModel] = useState("high");
  const [height, setHeight] = useState<number | undefined>(2.5);
  const [numbers, setNumbers] = useState([
    { key: "max_hp", value: 5, note: "Hit points" },
    { key: "damage", value: 1, note: "" },
  ]);
  return (
    <>
      <Specimen name="Field, TextInput">
        <Field label="Name" hint="What the player calls it">
          <TextInput value={name} onSave={setName} required />
        </Field>
        <Field label="Refuses every text">
          <TextInput value="Blue vial" onSave={refuse} />
        </Field>
        <TextInput value="" onSave={setName} placeholder="Placeholder" />
        <TextInput value="Disabled" onSave={setName} disabled />
      </Specimen>
      <Specimen name="TextBox, TextArea">
        <TextBox value={note} onSave={setNote} aria-label="Note" />
        <TextArea value={note} onSave={setNote} rows={2} aria-label="Note, resizable" />
      </Specimen>
      <Specimen name="Select, NativeSelect">
        <Field label="Drawn with">
          <Select
            value={model}
            onChange={setModel}
            options={[
              { value: "medium", label: "Medium · ~2¢ an image", group: "Images" },
              { value: "none", label: "Not drawn" },
              { value: "high", label: "High · ~4¢ an image", group: "Images" },
            ]}
          />
        </Field>
        <NativeSelect disabled aria-label="Disabled">
          <option>Disabled</option>
        </NativeSelect>
      </Specimen>
      <Specimen name="InlineText">
        <InlineText value={title} onSave={setTitle} placeholder="Untitled game" aria-label="Title" />
        <InlineText value="" onSave={setTitle} placeholder="Untitled game" aria-label="Empty title" />
      </Specimen>
      <Specimen name="NumberField">
        <Field label="Height on screen">
          <NumberField value={height} onSave={setHeight} min={0.25} max={24} step={0.25} unit="cells" placeholder="3" />
        </Field>
        <Field label="Whole, and always there">
          <NumberField value={4} onSave={refuse} min={1} max={16} required />
        </Field>
      </Specimen>
      <Specimen name="ListField, AddByName" wide>
        <div className={styles.full}>
          <ListField
            label="Numbers"
            items={numbers}
            onChange={(change) => setNumbers(change)}
            create={() => ({ key: "", value: 0, note: "" })}
            isComplete={({ key }) => key !== ""}
            nameOf={({ key }) => key}
            addLabel="Number"
            most={5}
            empty="None yet."
          >
            {({ key, value, note }, set) => (
              <>
                <TextInput value={key} aria-label="Key" placeholder="key" required onSave={(key) => set({ key })} />
                <NumberField
                  value={value}
                  aria-label="Value"
                  required
                  step={0.5}
                  onSave={(value = 0) => set({ value })}
                />
                <TextInput value={note} aria-label="Note" placeholder="note" onSave={(note) => set({ note })} />
              </>
            )}
          </ListField>
          <AddByName label="Add set" placeholder="new set, e.g. late_game" onAdd={refuse} />
        </div>
      </Specimen>
      <Specimen name="ReadOnly">
        <ReadOnly value={true}>
          <InlineText value={title} onSave={setTitle} />
          <TextInput value={name} onSave={setName} />
          <MarkdownField value="It can be read and *copied*, but not changed." onSave={setStory} />
        </ReadOnly>
      </Specimen>
      <Specimen name="MarkdownField, Section" wide>
        <div className={styles.full}>
          <Section title="Story" right={<Button size="xs">Tidy up</Button>}>
            <MarkdownField value={story} onSave={setStory} placeholder="Empty section. Click to write." />
            <MarkdownField value=" " onSave={setStory} placeholder="Empty section. Click to write." />
          </Section>
        </div>
      </Specimen>
    </>
  );
}
