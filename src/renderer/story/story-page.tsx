import { ChevronLeft } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { ElementRef } from "../../shared/design/records/story.ts";
import { STORY_MODULES, storyModule } from "../../shared/design/story-modules.ts";
import { elementOf, refKey } from "../../shared/design/story-refs.ts";
import { takeOver } from "../kit/items.ts";
import { Page } from "../kit/page.tsx";
import { useBlueprint, useBlueprintState, useSentTo } from "../state/blueprint.ts";
import { readStored, writeStored } from "../window/stored.ts";
import { ElementPage } from "./element-page.tsx";
import { elementsOf, kindOf, type ModuleKind, newElement, refOf } from "./elements.ts";
import { ModulePage } from "./module-page.tsx";
import styles from "./story-page.module.css";
import { WorldList } from "./world-list.tsx";

/** The module that is open, and the element of it, if one is. */
export type View = { module: ModuleKind; element: string | null };

const VIEW_KEY = (projectId: string) => `plumora.story.view.${projectId}`;

const isModule = (kind: unknown): kind is ModuleKind => STORY_MODULES.some((module) => module.kind === kind);

function refFrom(text: unknown): ElementRef | undefined {
  const [kind, key] = String(text ?? "").split(":");
  return key && (kind === "character" || kind === "lore") ? { kind, key } : undefined;
}

/** Where the user left this game's story, as far as that still exists. */
export function firstView(projectId: string, design: Design): View {
  try {
    const { module, element } = JSON.parse(readStored(VIEW_KEY(projectId)) ?? "{}");
    const ref = refFrom(element);
    if (isModule(module)) return { module, element: ref && elementOf(design, ref) ? refKey(ref) : null };
  } catch {
    // as nothing stored
  }
  const [first] = elementsOf(design);
  return { module: first ? kindOf(first) : "character", element: null };
}

/** The people and the world of the game. */
export function StoryPage({ id }: { id?: string }) {
  const { id: projectId, apply, latest, select } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const generating = useBlueprintState(({ project }) => project.generating);
  const [view, setView] = useState(() => firstView(projectId, latest()));
  const [fresh, setFresh] = useState<string>();
  /** In a narrow window, whether the list is shown rather than what is open. */
  const [listing, setListing] = useState(true);
  /** Raised each time something is opened: then a search is over. */
  const [opened, setOpened] = useState(0);
  const content = useRef<HTMLDivElement>(null);

  const ref = refFrom(view.element);
  const el = ref && elementOf(design, ref);
  const active = el ? kindOf(el) : view.module;

  useEffect(() => void writeStored(VIEW_KEY(projectId), JSON.stringify(view)), [projectId, view]);
  useEffect(() => select(el ? [{ kind: refOf(el).kind, id: el.id, label: el.name }] : []));
  useSentTo(id, (asked) => {
    const found = byId(latest().characters).get(asked) ?? byId(latest().lore).get(asked);
    if (found) open(refOf(found));
  });

  useEffect(() => {
    if (opened === 0) return;
    // Whoever has opened what a search found goes on in the list, and a new element wants its name: they come first.
    const frame = requestAnimationFrame(() => takeOver(content.current));
    return () => cancelAnimationFrame(frame);
  }, [opened]);

  function show(next: View, made?: string): void {
    setFresh(made);
    setView(next);
    setListing(false);
    setOpened((count) => count + 1);
    content.current?.scrollTo(0, 0); // what is opened from far down a page begins at its name
  }
  function open(to: ElementRef): void {
    const found = elementOf(latest(), to);
    if (found) show({ module: kindOf(found), element: refKey(to) });
  }
  async function create(kind: ModuleKind, parent?: string): Promise<void> {
    let made: ElementRef | undefined;
    const result = await apply((newest) => {
      const { edit, ref } = newElement(newest, kind, parent, generating);
      made = ref;
      return edit;
    });
    if (result.ok && made) show({ module: kind, element: refKey(made) }, refKey(made));
  }

  return (
    <Page className={styles.page} data-listing={listing || undefined}>
      <WorldList
        active={active}
        picked={el ? view.element : null}
        opened={opened}
        onOpen={open}
        onModule={(module) => show({ module, element: null })}
        onCreate={(kind) => void create(kind)}
      />
      <div ref={content} tabIndex={-1} className={styles.content}>
        <button type="button" className={styles.back} onClick={() => setListing(true)}>
          <ChevronLeft />
          {el ? storyModule(active).label : "Your world"}
        </button>
        {el ? (
          <ElementPage
            key={view.element}
            el={el}
            fresh={fresh === view.element}
            onOpen={open}
            onCreate={(kind, parent) => void create(kind, parent)}
            onGone={() => show({ module: active, element: null })}
          />
        ) : (
          <ModulePage kind={active} onOpen={open} onCreate={() => void create(active)} />
        )}
      </div>
    </Page>
  );
}
