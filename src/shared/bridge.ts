import type { AccountGames, AccountStatus, PlanCatalog } from "./account.ts";
import type { AiAppId, McpActivity, McpInfo, McpStatus } from "./ai-apps.ts";
import type {
  LibraryAnswer,
  MotionListing,
  Outcome,
  PinResult,
  RecutAnswer,
  ShotKind,
  SnapshotAnswer,
  SnapshotRequest,
  SoundOutcome,
  TerrainOutcome,
  UploadTarget,
} from "./art.ts";
import type { AgentId, ApprovalRequest, ChatEvent, ChatMessage, ChatRequest, ThreadMeta } from "./chats.ts";
import type { Facing } from "./design/records/primitives.ts";
import type { RigPlan } from "./design/records/rig-part.ts";
import type { ElementRef } from "./design/records/story.ts";
import type { Edit } from "./edits/edit.ts";
import type { EngineId, EngineStatus, SignInResult } from "./engines.ts";
import type { ChatContext } from "./entities/chat-context.ts";
import type { GameListing, GodotStatus, ProjectState, UnsavedGame } from "./games.ts";
import type { Changeset, UndoResult } from "./history.ts";
import type { ModelChoices } from "./paid-models.ts";
import type { MoveAnswer, SetupReport } from "./setup.ts";
import type { UpdateStatus } from "./updates.ts";
import type { ArtLab, ChatChoices, DesignSyncMode, UpdateChannel, WindowSettings } from "./window-settings.ts";

/** The answer to what can fail in ordinary use; the error is a sentence for the user. */
export type Done = { ok: true } | { ok: false; error: string };

export type EditAnswer =
  | { ok: true; id?: string; warnings?: string[]; state: ProjectState }
  | { ok: false; error: string; state: ProjectState; isLate?: true };

/** What came of exporting a game as a program: where it is, or why there is none. */
export type ExportAnswer = { ok: boolean; path?: string; issues: string[] };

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
  /** Of the chosen engine. */
  "ai:status": request<() => EngineStatus>(),
  "ai:setEngine": request<(engine: EngineId) => WindowSettings>(),
  /** Over once the user has signed in to the chosen engine in the browser, or hasn't. */
  "ai:signIn": request<() => SignInResult>(),
  "ai:cancelSignIn": request<() => void>(),
  "mcp:info": request<() => McpInfo>(),
  "mcp:setEnabled": request<(enabled: boolean) => McpInfo>(),
  "mcp:newToken": request<() => McpInfo>(),
  "mcp:addTo": request<(app: AiAppId) => Done & { info: McpInfo }>(),
  "mcp:removeFrom": request<(app: AiAppId) => Done & { info: McpInfo }>(),
  /** Has Claude Desktop ask the user to install the bundle that lies at `path`. */
  "mcp:installClaudeDesktop": request<() => Done & { path: string }>(),
  "account:status": request<() => AccountStatus>(),
  /** Over once the user has signed in in the browser, or hasn't. */
  "account:signIn": request<() => AccountStatus>(),
  "account:cancelSignIn": request<() => void>(),
  "account:signOut": request<() => AccountStatus>(),
  /** Opens one of the account's pages: "buy", "plans", "portal", "plan:pro", "credits:25". */
  "account:open": request<(target: string) => void>(),
  /** Null when the account's server can't be asked. */
  "account:catalog": request<() => PlanCatalog | null>(),
  "account:setOverflow": request<(on: boolean) => AccountStatus>(),
  "setup:report": request<(recheck?: boolean) => SetupReport>(),
  "setup:seen": request<() => void>(),
  "setup:chooseMoveTarget": request<() => string | null>(),
  "setup:moveGames": request<(target: string) => MoveAnswer>(),
  "updates:status": request<() => UpdateStatus>(),
  "updates:check": request<() => UpdateStatus>(),
  "updates:install": request<() => void>(),
  "updates:dismissWhatsNew": request<() => void>(),
  "updates:setChannel": request<(channel: UpdateChannel) => WindowSettings>(),
  "reports:crash": request<(message: string, detail?: string) => void>(),
  "reports:problem": request<(message: string) => Done>(),
  "reports:setCrashReports": request<(on: boolean) => WindowSettings>(),
  "reports:setShareChats": request<(on: boolean) => WindowSettings>(),
  "projects:list": request<(options?: { includeDamaged?: boolean }) => GameListing[]>(),
  "projects:create": request<() => ProjectState>(),
  "projects:open": request<(id: string) => ProjectState>(),
  "projects:close": request<() => void>(),
  /** Tries once more to save every open game, and tells what still isn't on the disk. */
  "projects:unsaved": request<() => UnsavedGame[]>(),
  "projects:reveal": request<(id: string) => void>(),
  "projects:archive": request<(id: string, archived: boolean) => Done>(),
  "projects:delete": request<(id: string) => Done>(),
  "projects:accountGames": request<() => AccountGames>(),
  "projects:fetchFromAccount": request<(accountGame: string) => ProjectState>(),
  "projects:keepInAccount": request<(id: string) => Done>(),
  /**
   * With the `designVersion` that the edit was made from, it is refused as late when somebody else has changed the design
   * since: an edit that gives a whole record would take back what they wrote.
   */
  "project:edit": request<(id: string, edit: Edit, madeFrom?: number) => EditAnswer>(),
  /** Takes in what another program has written into the game's files meanwhile. */
  "project:refresh": request<(id: string) => ProjectState>(),
  /** Has the user's AI bring the game's settings in step with its document, or only if it was to do so anyway. */
  "project:syncDesign": request<(id: string, options?: { leaving?: boolean }) => void>(),
  "project:setContext": request<(id: string, context: ChatContext) => void>(),
  "project:history": request<(id: string) => unknown[]>(),
  "project:reveal": request<(id: string) => void>(),
  "project:generateImages": request<(id: string, objectIds: string[], options?: { alone?: boolean }) => Outcome[]>(),
  "project:upload": request<(id: string, picture: Uint8Array, target: UploadTarget) => Done & { imageId?: string }>(),
  /** Of an object: those named, or all that miss frames. One answer for each view. */
  "project:generateAnimations":
    request<
      (
        id: string,
        objectId: string,
        animationIds?: string[],
        options?: { missingOnly?: boolean; noConcept?: boolean },
      ) => Outcome[]
    >(),
  /** Of all objects, or of some. */
  "project:recut": request<(id: string, objectIds?: string[]) => RecutAnswer>(),
  /** Draws the parts that an object's rig lacks. */
  "project:generateRig":
    request<(id: string, objectId: string, plan?: RigPlan, options?: { noConcept?: boolean }) => Outcome[]>(),
  /** Fits a rig again from the parts that are drawn. With the hash of a rig, only while it is that one. */
  "project:refitRig": request<(id: string, objectId: string, plan?: RigPlan, only?: string) => Outcome[]>(),
  /** How closely a rig at rest covers the object's picture, from 0 to 1; null when there is nothing to compare. */
  "project:rigMatch": request<(id: string, objectId: string, facing?: Facing) => number | null>(),
  /** Of tile objects. `cap` is what grows on the ground. */
  "project:generateTerrain": request<(id: string, tiles: string[], options?: { cap?: string }) => TerrainOutcome[]>(),
  "project:breakDownObjects": request<(id: string) => Done & { added?: string[] }>(),
  "project:storyConcept": request<(id: string, entry: ElementRef) => Done>(),
  "project:storyToLibrary":
    request<(id: string, entry: ElementRef) => Done & { added?: string[]; objectId?: string }>(),
  "project:generateCover": request<(id: string, idea?: string) => Done & { imageId?: string }>(),
  "project:setCover": request<(id: string, cover: { previous: true } | { png: Uint8Array }) => Done>(),
  "project:generateStyleFrame": request<(id: string, moment?: string) => Done & { imageId?: string }>(),
  "sheets:draw": request<(id: string, objectId: string) => Outcome[]>(),
  "looks:newSnapshot": request<(id: string, look: SnapshotRequest) => SnapshotAnswer>(),
  "looks:redrawShot": request<(id: string, snapshot: string, kind: ShotKind, caption?: string) => SnapshotAnswer>(),
  "looks:pinLibrary": request<(id: string, entries: string[], at?: { x: number; y: number }) => PinResult>(),
  "looks:searchLibrary": request<(query: string, options?: { game?: string; limit?: number }) => LibraryAnswer>(),
  /** Makes the audio of sounds from their descriptions. */
  "audio:make": request<(id: string, keys: string[]) => SoundOutcome[]>(),
  "audio:upload": request<(id: string, soundId: string, bytes: Uint8Array, fileName?: string) => Done>(),
  "audio:preview":
    request<
      (id: string, key: string) => { ok: true; bytes: Uint8Array; mime: string } | { ok: false; error: string }
    >(),
  "motions:library": request<() => MotionListing>(),
  /** The file that one of the user's own moves is in; null when it can't be had. */
  "motions:clip": request<(move: string) => Uint8Array | null>(),
  /** Starts the game in a window of its own. */
  "project:playNative": request<(id: string) => Done>(),
  "project:exportExe": request<(id: string) => ExportAnswer>(),
  "project:exportMac": request<(id: string) => ExportAnswer>(),
  /** Exports the web build anew with what has changed in the design. */
  "content:update": request<(id: string) => Done>(),
  "godot:status": request<() => GodotStatus>(),
  "godot:install": request<() => GodotStatus>(),
  "changes:keep": request<(id: string, changesetId: string, keys?: string[]) => void>(),
  "changes:undo":
    request<(id: string, changesetId: string, keys?: string[], options?: { force?: boolean }) => UndoResult>(),
  "changes:redo": request<(id: string, changesetId: string, options?: { force?: boolean }) => UndoResult>(),
  /** The same for what a whole reply has changed, whose changesets are named. What the user has kept of it stays. */
  "changes:undoReply":
    request<(id: string, changesetIds: string[], keys?: string[], options?: { force?: boolean }) => UndoResult>(),
  "changes:redoReply": request<(id: string, changesetIds: string[], options?: { force?: boolean }) => UndoResult>(),
  "changes:list": request<(id: string, limit?: number) => Changeset[]>(),
  "changes:detail": request<(id: string, changesetId: string, key: string) => { before: unknown; after: unknown }>(),
  /**
   * Answered once the message is safe, and false when it never will be. The reply comes as "chat:event", to the page that
   * asked. Subscribe first.
   */
  "chat:send": request<(request: ChatRequest) => boolean>(),
  "chat:abort": request<(streamId: string) => void>(),
  /**
   * For a page that shows a chat anew: the reply that is being given comes to its stream, from the start, and what it answers
   * is the answer here. Null when there is none; then "threads:history" has everything.
   */
  "chat:takeOver": request<(streamId: string, id: string, threadId: string) => ChatMessage[] | null>(),
  /** Says something into the reply. False when it can't be taken: then it is a message for when the reply is over. */
  "chat:steer": request<(id: string, threadId: string, text: string) => boolean>(),
  /** Keeps pictures in the game that only a message names which isn't sent yet, or lets them go. */
  "chat:attach": request<(id: string, pictures: string[], isAttached: boolean) => void>(),
  /** Answers the AI's question. False when it waits for none. */
  "chat:answer": request<(id: string, threadId: string, text: string) => boolean>(),
  "threads:list": request<(id: string) => ThreadMeta[]>(),
  "threads:create": request<(id: string, thread: { agent: AgentId; title?: string }) => ThreadMeta>(),
  "threads:history": request<(id: string, threadId: string) => ChatMessage[]>(),
  "threads:rename": request<(id: string, threadId: string, title: string) => void>(),
  "threads:archive": request<(id: string, threadId: string) => void>(),
  "approvals:list": request<() => ApprovalRequest[]>(),
  "approvals:answer": request<(id: string, approved: boolean) => void>(),
};

/** Everything that the main process tells the window by itself, and the function that listens to it. */
export const PUSHES = {
  /** No program here opens the page on which the user signs in: they have to open it themselves. */
  "account:signInPage": { listen: "account.onSignInPage", payload: push<string>() },
  "updates:status": { listen: "onUpdateStatus", payload: push<UpdateStatus>() },
  "godot:status": { listen: "onGodotStatus", payload: push<GodotStatus>() },
  "settings:changed": { listen: "onSettingsChanged", payload: push<WindowSettings>() },
  "project:changed": { listen: "onProjectChanged", payload: push<ProjectState>() },
  /** An AI app has opened or made a game. */
  "app:openProject": { listen: "onOpenProject", payload: push<string>() },
  "mcp:status": { listen: "onMcpStatus", payload: push<McpStatus>() },
  "mcp:activity": { listen: "onMcpActivity", payload: push<McpActivity>() },
  "chat:event": { listen: "chat.onEvent", payload: push<ChatEvent>() },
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
