/**
 * The real Godot engine for tests: the official build for the web, in a hidden browser that all games share (`host.ts`).
 *
 *     const { lines, errors, exitCode } = await runGame({ "main.tscn": scene, "main.gd": script }, { scene: "res://main.tscn" });
 *     const { errors } = await compile({ "enemy.gd": "extends Node2D …" });  // [] when every script compiles
 *
 * A project is a folder or a record of files. A game ends by `get_tree().quit(code)`, or by the arguments
 * `["--fixed-fps", "60", "--quit-after", "600"]`, which play ten seconds at once. A picture of the screen is what the game
 * saves below user://, and `saved` gives it back:
 *
 *     await RenderingServer.frame_post_draw
 *     get_viewport().get_texture().get_image().save_png("user://screen.png")
 *
 * It is a release build: errors in a script that compiles are silent there, apart from what the game itself reports.
 */
import { once } from "node:events";
import { WebSocket } from "ws";
import { savesFolder } from "../../src/main/godot/project/project-file.ts";
import { type Message, type Order, theHost } from "./host.ts";
import { importFiles, type Project, type ProjectFiles, packed, readProject, startingIn } from "./project.ts";

export type GameOptions = {
  /** The engine's own arguments, and after "--" the game's. With "--headless" nothing is drawn, and it starts sooner. */
  args?: string[];
  /** Lines on the game's standard input. More can follow by `send`; `runGame` closes the input behind these. */
  input?: string[];
  /** Frames follow each other without a pause (the default), or as fast as a screen shows them. */
  fast?: boolean;
  /** The scene to start in, instead of the project's own. */
  scene?: string;
  /** What lies below user:// when the game starts, by path. */
  saved?: Record<string, Uint8Array>;
  /** A game that still runs after this time is stopped. */
  limitMs?: number;
};

export type GameRun = {
  /** What it printed, in order: `errors` by the engine and printerr(), `lines` by print(). */
  lines: string[];
  errors: string[];
  /** "hung" when the limit or `stop` ended it. */
  ended: "quit" | "crashed" | "hung";
  exitCode: number | null;
  /** What lies below user:// in the end, by path. */
  saved: Record<string, Buffer>;
};

export type Game = {
  lines: string[];
  errors: string[];
  send(line: string): void;
  /** Whoever reads on gets an empty text. */
  closeInput(): void;
  stop(): void;
  ended: Promise<GameRun>;
};

/** For programs that show a game what lies on this computer. */
export type Sharing = {
  /** Files to be found by the game under their own paths. */
  files?: Record<string, Uint8Array>;
  /** Folders whose files `onFile` is given as soon as the game says their path, or ends. */
  folders?: string[];
  onFile?(path: string, content: Buffer): void;
  onLine?(line: string, isError: boolean): void;
  /** The project has been imported already: what its .godot folder lacks, the game lacks. */
  isImported?: boolean;
};

export async function runGame(project: Project, options: GameOptions & Sharing = {}): Promise<GameRun> {
  const game = await startGame(project, options);
  game.closeInput();
  return game.ended;
}

/** The errors in a project's scripts and scenes, as the engine words them. One run checks any number of them. */
export async function compile(project: Project): Promise<{ errors: string[] }> {
  const checker = [...(await readProject("resources/game"))].filter(([path]) => path.startsWith("plumora/check."));
  const files = Object.fromEntries([...(await readProject(project)), ...checker]);
  const { lines, errors, ended } = await runGame(files, { scene: "res://plumora/check.tscn", args: ["--headless"] });
  const report = lines.find((line) => line.startsWith("PLUMORA_CHECK "));
  if (!report) return { errors: [...errors, `the check ${ended}`] };
  const { failed } = JSON.parse(report.replace("PLUMORA_CHECK ", ""));
  return { errors: [...errors, ...failed.map((path: string) => `can't be used: ${path}`)] };
}

/** What the engine for the web has in place of a user's data folder. */
export const DATA_FOLDER = "/userfs";

/** Where a project's user:// lies in a data folder. */
export function userFolder(data: string, files: ProjectFiles): string {
  return `${data}/${savesFolder(`${files.get("project.godot")}`)}`;
}

/**
 * The build for the web reads memory that it never wrote when it is "headless", and one start in six breaks down, always the
 * same ones. Without a render loop it draws nothing either.
 */
const UNSEEN = ["--disable-render-loop", "--audio-driver", "Dummy"];

/** As `runGame`, for games that are talked to while they run. */
export async function startGame(project: Project, options: GameOptions & Sharing = {}): Promise<Game> {
  const read = await readProject(project);
  const files = options.scene ? startingIn(options.scene, read) : read;
  const pack = packed(options.isImported ? files : new Map([...files, ...importFiles(files).files]));
  const user = userFolder(DATA_FOLDER, files);
  const shown = Object.entries({
    ...options.files,
    ...Object.fromEntries(Object.entries(options.saved ?? {}).map(([path, file]) => [`${user}/${path}`, file])),
  });

  const lines: string[] = [];
  const errors: string[] = [];
  const saved: Record<string, Buffer> = {};
  const host = new WebSocket(await theHost(), { perMessageDeflate: false });
  await once(host, "open");
  const order = (what: Order) => host.send(JSON.stringify(what));

  let printed: ["out" | "error", line: string];
  const ended = new Promise<GameRun>((settle) => {
    const end = (how: GameRun["ended"], exitCode: number | null) => {
      clearTimeout(limit);
      settle({ lines, errors, ended: how, exitCode, saved });
      host.terminate();
    };
    const limit = setTimeout(() => end("hung", null), options.limitMs ?? 100_000);
    host.on("message", (data) => {
      const message: Message = JSON.parse(`${data}`);
      if (message[0] === "file") {
        const [, path, base64] = message;
        const content = Buffer.from(base64, "base64");
        if (path.startsWith(`${user}/`)) saved[path.slice(user.length + 1)] = content;
        options.onFile?.(path, content);
      } else if (message[0] === "exit") {
        end("quit", message[1]);
      } else if (message[0] === "crash") {
        errors.push(message[1]);
        end("crashed", null);
      } else {
        if (message[0] !== "again") printed = message;
        const [kind, line] = printed;
        (kind === "out" ? lines : errors).push(line);
        options.onLine?.(line, kind === "error");
      }
    });
    host.on("error", () => {}); // it closes, too
    host.on("close", () => end("hung", null));
  });

  host.send(pack);
  order({
    play: {
      args: (options.args ?? []).flatMap((arg) => (arg === "--headless" ? UNSEEN : [arg])),
      fast: options.fast ?? true,
      files: Object.fromEntries(shown.map(([path, content]) => [path, Buffer.from(content).toString("base64")])),
      folders: [DATA_FOLDER, ...(options.folders ?? [])],
    },
  });
  for (const line of options.input ?? []) order({ line });
  return {
    lines,
    errors,
    ended,
    send: (line) => order({ line }),
    closeInput: () => order({ isInputOver: true }),
    stop: () => host.terminate(),
  };
}
