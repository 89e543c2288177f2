import { useState } from "react";
import { Button } from "../button.tsx";
import { Field, Section } from "../fields/field.tsx";
import { InlineText } from "../fields/inline-text.tsx";
import { MarkdownField } from "../fields/markdown-field.tsx";
import { NativeSelect, Select } from "../fields/select.tsx";
import { TextArea, TextBox } from "../fields/text-area.tsx";
import { TextInput } from "../fields/text-input.tsx";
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
