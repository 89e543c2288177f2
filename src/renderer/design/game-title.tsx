import { InlineText } from "../kit/fields/inline-text.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint-context.ts";

/** The open game's title, edited in place. */
export function GameTitle() {
  const { apply } = useBlueprint();
  const title = useBlueprintState(({ project }) => project.design.title);
  return (
    <InlineText
      value={title}
      placeholder="Untitled game"
      aria-label="The game's title"
      onSave={async (text) => (await apply({ type: "rename", title: text })).error}
    />
  );
}
