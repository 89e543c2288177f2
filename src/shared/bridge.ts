import type { ApprovalRequest } from "./chats.ts";
import type { Edit } from "./edits/edit.ts";
import type { ChatContext } from "./entities/chat-context.ts";
import type { GameListing, ProjectState, UnsavedGame } from "./games.ts";
import type { Changeset, UndoResult } from "./history.ts";
import type { ModelChoices } from "./paid-models.ts";
import type { ArtLab, ChatChoices, DesignSyncMode, WindowSettings } from "./window-settings.ts";

/** The answer to what can fail in ordinary use; the error is a sentence for the user. */
export type Done = { ok: true } | { ok: false; error: string };

export type EditAnswer =
  | { ok: true; id?: string; warnings?: string[]; state: ProjectState }
  | { ok: false; error: string; state: ProjectState };

/** Only carries a type: what a request takes and answers. */
function request<Call extends (...args: never[]) => unknown>(): Call {
  return undefined as unknown as Call;
}

function push<Payload>(): Payload {
  return undefined as Payload;
}

/** Every request that the window can make of the main process: "area:verb" is `plumora.area.verb(…)` on the page. */
export const REQUESTS = {
  "settings:get": request<() => WindowSettings>(),
  "settings:setModels": request<(models: ModelChoices) => WindowSettings>(),
  "settings:setChat": request<(chat: Partial<ChatChoices>) => WindowSettings>(),
  "settings:setLab": request<(lab: Partial<ArtLab>) => WindowSettings>(),
  "settings:chooseProjectsDir": request<() => WindowSettings>(),
  "settings:setDesignSync": request<(mode: DesignSyncMode) => WindowSettings>(),
  "projects:list": request<(options?: { includeDamaged?: boolean }) => GameListing[]>(),
  "projects:create": request<() => ProjectState>(),
  "projects:open": request<(id: string) => ProjectState>(),
  "projects:close": request<() => void>(),
  /** Tries once more to save every open game, and tells what still isn't on the disk. */
  "projects:unsaved": request<() => UnsavedGame[]>(),
  "projects:reveal": request<(id: string) => void>(),
  "projects:archive": request<(id: string, archived: boolean) => Done>(),
  "projects:delete": request<(id: string) => Done>(),
  "project:edit": request<(id: string, edit: Edit) => EditAnswer>(),
  "project:setContext": request<(id: string, context: ChatContext) => void>(),
  "project:history": request<(id: string) => unknown[]>(),
  "project:reveal": request<(id: string) => void>(),
  "changes:keep": request<(id: string, changesetId: string, keys?: string[]) => void>(),
  "changes:undo":
    request<(id: string, changesetId: string, keys?: string[], options?: { force?: boolean }) => UndoResult>(),
  "changes:redo": request<(id: string, changesetId: string, options?: { force?: boolean }) => UndoResult>(),
  "changes:list": request<(id: string, limit?: number) => Changeset[]>(),
  "changes:detail": request<(id: string, changesetId: string, key: string) => { before: unknown; after: unknown }>(),
  "approvals:list": request<() => ApprovalRequest[]>(),
  "approvals:answer": request<(id: string, approved: boolean) => void>(),
};

/** Everything that the main process tells the window by itself, and the function that listens to it. */
export const PUSHES = {
  "settings:changed": { listen: "onSettingsChanged", payload: push<WindowSettings>() },
  "project:changed": { listen: "onProjectChanged", payload: push<ProjectState>() },
  "approvals:changed": { listen: "approvals.onChanged", payload: push<ApprovalRequest[]>() },
} as const;

export type RequestChannel = keyof typeof REQUESTS;
export type PushChannel = keyof typeof PUSHES;
export type Arguments<Channel extends RequestChannel> = Parameters<(typeof REQUESTS)[Channel]>;
export type Answer<Channel extends RequestChannel> = Awaited<ReturnType<(typeof REQUESTS)[Channel]>>;
export type Payload<Channel extends PushChannel> = (typeof PUSHES)[Channel]["payload"];

type Promised<Call> = Call extends (...args: infer Args) => infer Result ? (...args: Args) => Promise<Result> : never;

type Areas = {
  [Area in RequestChannel as Area extends `${infer Name}:${string}` ? Name : never]: {
    [Channel in RequestChannel as Channel extends `${Area extends `${infer Name}:${string}` ? Name : never}:${infer Verb}`
      ? Verb
      : never]: Promised<(typeof REQUESTS)[Channel]>;
  };
};

type ListenerName<Channel extends PushChannel> = (typeof PUSHES)[Channel]["listen"];
type Listen<Channel extends PushChannel> = (listener: (payload: Payload<Channel>) => void) => () => void;

type Listeners = {
  [Channel in PushChannel as Exclude<ListenerName<Channel>, `${string}.${string}`>]: Listen<Channel>;
};

type AreaListeners = {
  [Channel in PushChannel as ListenerName<Channel> extends `${infer Area}.${string}` ? Area : never]: {
    [Name in ListenerName<Channel> as Name extends `${string}.${infer Verb}` ? Verb : never]: Listen<Channel>;
  };
};

/** The page's one way to everything that it can't do itself. */
export type Bridge = { platform: string } & Areas & Listeners & AreaListeners;
