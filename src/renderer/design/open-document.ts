import { EditorState } from "@tiptap/pm/state";
import { Editor } from "@tiptap/react";
import { createStore } from "zustand/vanilla";
import { type DocumentSection, GDD_PARTS, mergeGdd } from "../../shared/brief/game-document.ts";
import type { ConceptSection } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { type Edit, sameName } from "../../shared/edits/edit.ts";
import type { Blueprint } from "../state/blueprint.ts";
import { keepUnsaved } from "../window/saving.ts";
import { dropStored, readStored, writeStored } from "../window/stored.ts";
import { say } from "../window/telling.ts";
import { because, quoted } from "../window/words.ts";
import {
  documentOf,
  rewritten,
  sameSection,
  sameSections,
  sectionsOf,
  titleAt,
  withChanges,
} from "./document-parts.ts";
import { EXTENSIONS, isEmpty } from "./document-schema.ts";
import { refOf, TITLE_MAX } from "./sections.ts";

/** What the page shows of the document besides its text. */
type DocumentState = {
  empty: boolean;
  /** Why the text isn't saved. */
  problem?: string;
};

const SAVE_MS = 700;
/** Whoever writes without a pause would lose it all in a crash. */
const LONGEST_UNSAVED_MS = 1000;
/** So long after its end the editor has taken in what an input method wrote. */
const COMPOSED_MS = 50;

export type OpenDocument = ReturnType<typeof startDocument>;

/** Documents whose page went before all was saved: whoever is back sooner finds the text as they left it. */
const unanswered = new WeakMap<Blueprint, OpenDocument>();

/** For a page that shows the game document. It calls `close` when it goes. */
export function openDocument(game: Blueprint, readOnly = false): OpenDocument {
  const left = readOnly ? undefined : unanswered.get(game);
  left?.resume();
  return left ?? startDocument(game, readOnly);
}

/**
 * The game document in its editor, and the design's concept, kept as one. The user writes freely; in pauses the document
 * is cut into sections and laid over what the design holds by then, and what others changed there comes into the document.
 */
function startDocument(game: Blueprint, readOnly: boolean) {
  const editor = new Editor({
    element: null,
    extensions: EXTENSIONS,
    content: { type: "doc", content: [{ type: "part", content: [{ type: "paragraph" }] }] },
    editable: !readOnly,
    editorProps: {
      attributes: { "aria-label": "Game document", "aria-multiline": "true", spellcheck: "true" },
      // A word that is taken as it stands changes nothing more, and what others wrote meanwhile still waits.
      handleDOMEvents: { compositionend: () => void setTimeout(follow, COMPOSED_MS) },
    },
    injectCSS: false,
  });
  const draft = readOnly ? undefined : keptDraft(game.id);
  const stored = game.latest().concept;
  load(draft?.sections ?? stored);
  const store = createStore<DocumentState>(() => ({ empty: isEmpty(editor.state.doc) }));

  /** What the document held when it last agreed with the design: as the editor writes it, which isn't how others do. */
  let base = draft?.base ?? asWritten(stored);
  /** The same as the design had it then. */
  let shown: readonly ConceptSection[] = draft?.shown ?? stored;

  let dirty = false;
  let dirtySince = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let following: ReturnType<typeof setTimeout> | undefined;
  let sending: Promise<string | undefined> | undefined;
  /** Lets the window close again. */
  let release: (() => void) | undefined;
  let closed = false;
  /** The user has been in the text. */
  let entered = false;

  function load(sections: readonly DocumentSection[]): void {
    editor.view.updateState(EditorState.create({ doc: documentOf(sections, editor.schema) }));
  }

  const read = (body: string) => rewritten(body, editor.schema);

  function asWritten(sections: readonly ConceptSection[]): ConceptSection[] {
    return sectionsOf(editor.state.doc).map((section, at) => ({ ...section, id: sections[at]?.id ?? "" }));
  }

  /** Draws the page anew only when there is something new to show. */
  function show(next: DocumentState): void {
    const now = store.getState();
    if (next.empty !== now.empty || next.problem !== now.problem) store.setState(next, true);
  }

  function changed(): void {
    show({ ...store.getState(), empty: isEmpty(editor.state.doc) });
    const now = Date.now();
    if (!dirty) dirtySince = now;
    dirty = true;
    release ??= keepUnsaved(
      async () => {
        const problem = await settle();
        return problem === undefined ? undefined : because(NOT_SAVED, problem);
      },
      () => readStored(draftKey(game.id)) !== null,
    );
    clearTimeout(timer);
    timer = setTimeout(saveMeanwhile, Math.max(0, Math.min(SAVE_MS, dirtySince + LONGEST_UNSAVED_MS - now)));
  }

  /** Without its heading a part belongs to the one above, and is no more: whoever writes the heading anew has time to. */
  function saveMeanwhile(): void {
    if (isNaming() && sectionsOf(editor.state.doc).length < base.length) timer = setTimeout(saveMeanwhile, SAVE_MS);
    else save();
  }

  /** The user is about to write the heading of a text that is there. */
  function isNaming(): boolean {
    const { $head } = editor.state.selection;
    const isEmptyTitle = $head.parent.type.name === "title" && $head.parent.content.size === 0;
    return editor.isFocused && isEmptyTitle && $head.node(1).textContent !== "";
  }

  /** One at a time: each save builds on what the one before it made of the design. */
  function save(): void {
    clearTimeout(timer);
    if (sending) void sending.then(save);
    else if (dirty) void send();
  }

  /** Over when everything that is written is saved, or with the reason why it can't be. */
  async function settle(): Promise<string | undefined> {
    clearTimeout(timer);
    while (sending || dirty) {
      const isLast = !sending;
      const problem = await (sending ?? send());
      if (isLast && problem !== undefined) return problem;
    }
    return undefined;
  }

  function send(): Promise<string | undefined> {
    dirty = false;
    sending = sendSections(sectionsOf(editor.state.doc)).finally(() => {
      sending = undefined;
      if (!dirty) {
        release?.();
        release = undefined;
      }
      follow();
    });
    return sending;
  }

  async function sendSections(mine: DocumentSection[]): Promise<string | undefined> {
    let known: readonly ConceptSection[] = [];
    let merged: DocumentSection[] = [];
    let isThere = false;
    const problem =
      tooLong(mine) ??
      (await game.save(({ concept }) => {
        known = concept;
        merged = mergeGdd(base, mine, concept, read);
        isThere = sameSections(merged, concept);
        return isThere ? null : setConcept(merged, concept);
      }));
    if (problem !== undefined && !isThere) {
      dirty = true;
      writeStored(draftKey(game.id), JSON.stringify({ base, shown, sections: mine } satisfies Draft));
      if (problem !== store.getState().problem) say(`${NOT_SAVED}: ${problem || "unknown error"}`, "warn");
      show({ ...store.getState(), problem });
      return problem;
    }
    // Those that are new have ids now.
    const added = game.latest().concept.filter(({ id }) => !byId(known).has(id));
    const ids = merged.flatMap((section) => {
      if (section.id !== undefined) return [];
      const at = added.findIndex((one) => sameSection(section, one));
      return [at < 0 ? "" : (added.splice(at, 1)[0]?.id ?? "")];
    });
    const named = (sections: readonly DocumentSection[]) => {
      const left = [...ids];
      return sections.map((section) => ({ ...section, id: section.id ?? left.shift() ?? "" }));
    };
    [base, shown] = [named(mergeGdd(base, mine, base)), named(mergeGdd(base, mine, shown, read))];
    if (store.getState().problem !== undefined || draft) dropStored(draftKey(game.id));
    show({ ...store.getState(), problem: undefined });
    return undefined;
  }

  /** Takes in what others have changed in the design. While the user writes it waits: the next save brings both together. */
  function follow(): void {
    clearTimeout(following);
    const { concept } = game.latest();
    if (dirty || sending || closed || concept === shown) return;
    if (sameSections(concept, shown)) {
      base = base.map((section, at) => ({ ...section, id: concept[at]?.id ?? section.id }));
    } else {
      if (editor.view.composing) return; // an input method loses its word when the page changes under it
      if (isNaming()) {
        following = setTimeout(follow, SAVE_MS); // an empty heading is nothing yet: its text would join the one above
        return;
      }
      const here = sectionHere(shown);
      if (entered && !editor.isFocused && !(here && byId(concept).has(here.id))) {
        entered = false; // what they were in is gone, and what comes in its place is nowhere that the user has been
        game.select([]);
      }
      // No step of the user's: to take it back would take back what others wrote.
      const meta = { addToHistory: false, preventUpdate: true, preventAutolink: true };
      const changes = withChanges(editor.state, shown, concept, editor.isFocused);
      for (const [name, value] of Object.entries(meta)) changes.setMeta(name, value);
      editor.view.dispatch(changes);
      base = asWritten(concept);
      show({ ...store.getState(), empty: isEmpty(editor.state.doc) });
    }
    shown = concept;
    pickSection();
  }

  function sectionHere(sections: readonly ConceptSection[]): ConceptSection | undefined {
    const { doc, selection } = editor.state;
    const title = titleAt(doc, selection.from);
    return sections.find((one) => sameName(one.title, title));
  }

  /** The section that the cursor is in is what the AI partner is told that "this" is, once the user has put it there. */
  function pickSection(): void {
    if (!entered) return;
    const section = sectionHere(game.latest().concept);
    game.select(section ? [refOf(section)] : []);
  }

  editor.on("update", changed);
  editor.on("blur", save);
  editor.on("selectionUpdate", pickSection);
  editor.on("focus", () => {
    entered = true;
    pickSection();
  });
  const listen = () =>
    game.subscribe(({ project }, before) => {
      if (project.design.concept !== before.project.design.concept) follow();
    });
  let unfollow = listen();
  if (draft) changed();

  const paper = {
    ...store,
    editor,
    settle,

    /** A heading for each part that a game document has, with the cursor in the first. */
    startOutline(): void {
      const { state, schema } = editor;
      const outline = documentOf(
        GDD_PARTS.map(({ title }) => ({ title, body: "" })),
        schema,
      );
      // Or Chrome, which has had the cursor in the empty line, writes into the heading that now stands before it.
      editor.view.focus();
      editor.view.dispatch(state.tr.replaceWith(0, state.doc.content.size, outline.content));
      editor.commands.focus((outline.firstChild?.nodeSize ?? 0) - 2); // the first part's line
      save();
    },

    /** The page goes. Over when what was written last is saved, or kept for the next time. */
    async close(): Promise<void> {
      closed = true;
      entered = false;
      unfollow();
      game.select([]);
      if (!readOnly) unanswered.set(game, paper);
      const saved = settle();
      editor.unmount();
      await saved;
      if (!closed) return; // the user is back
      unanswered.delete(game);
      editor.destroy();
      release?.();
    },

    /** There is a page again before `close` is over. */
    resume(): void {
      closed = false;
      unfollow = listen();
      follow();
    },
  };
  return paper;
}

/** Only what the user has changed is sent: others may write elsewhere before it arrives. */
function setConcept(sections: readonly DocumentSection[], concept: readonly ConceptSection[]): Edit {
  const stays = (section: DocumentSection) => sameSection(section, byId(concept).get(section.id));
  return {
    type: "concept.set",
    sections: sections.map((section) => (stays(section) ? { id: section.id } : section)),
    known: concept.map(({ id }) => id),
  };
}

const NOT_SAVED = "Couldn't save the document";

function tooLong(sections: readonly DocumentSection[]): string | undefined {
  const title = sections.find(({ title }) => title.length > TITLE_MAX)?.title;
  return title && `the heading ${quoted(title)} has ${title.length} characters, and ${TITLE_MAX} is the most`;
}

/** A text that the design didn't take, with what it was written on. It waits in the window until it is saved. */
type Draft = { base: ConceptSection[]; shown: readonly ConceptSection[]; sections: DocumentSection[] };

const draftKey = (gameId: string) => `plumora.design.draft.${gameId}`;

function keptDraft(gameId: string): Draft | undefined {
  try {
    const draft = JSON.parse(readStored(draftKey(gameId)) ?? "null") as Draft | null;
    return draft?.sections && draft.base && draft.shown ? draft : undefined;
  } catch {
    return undefined; // only this window writes it, and then it is whole
  }
}
