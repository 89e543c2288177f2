/*
 * Runs the upgrade functions against real files, because what counts is what lies on the disk
 * afterwards. Each test gets a fresh temporary folder in `root`, which is removed when it ends.
 * `files` lays out a tree in it, then the test calls one function and reads names and contents
 * back. The table of strings checks the renaming rules alone, without files.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  moveClaudeConversations,
  moveGamesOut,
  moveOldGamesFolder,
  renameOldNames,
  upgradeGameFolder,
} from "./upgrade.ts";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "upgrade-"));
});
afterEach(() => rm(root, { recursive: true }));

/**
 * Keys are paths relative to `folder`, and missing parent folders are made on the way. A Buffer is
 * written byte for byte, which the test with non-UTF-8 content needs.
 */
async function files(folder: string, contents: Record<string, string | Buffer>): Promise<void> {
  for (const [path, content] of Object.entries(contents)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
}

// The third row must come back unchanged: `tessaly_score` isn't among the listed suffixes,
// `tessaly_seeds` goes on after `seed`, and in `MyTessalyThing` no word starts at the old name. In
// the fourth, `.tessaly/` counts at the start or after a slash, but not after the letters of
// `foo`.
test.each([
  ["class TessalyHarness: TESSALY_SEED --tessaly-seconds=", "class PlumoraHarness: PLUMORA_SEED --plumora-seconds="],
  ["res://tessaly/harness.gd tessaly_seed tessaly_run_seed", "res://plumora/harness.gd plumora_seed plumora_run_seed"],
  ["tessaly tessaly_score MyTessalyThing tessaly_seeds", "tessaly tessaly_score MyTessalyThing tessaly_seeds"],
  [".tessaly/a game/.tessaly/x.png foo.tessaly/", ".plumora/a game/.plumora/x.png foo.tessaly/"],
  ["made with Tessaly Engine", "made with Plumora Engine"],
])("%s", (old, now) => expect(renameOldNames(old)).toBe(now));

test("a game made under the old name moves over whole, and keeps what it has already", async () => {
  // In latin1 these are the single bytes E9 and FF, which aren't valid UTF-8 here. Reading the
  // file as UTF-8 would replace them, and the scene would come back damaged.
  const bytes = Buffer.from("é TessalyHarness \xff", "latin1");
  await files(root, {
    ".tessaly/design.json": "design",
    ".tessaly/images/old.png": "old",
    ".plumora/images/new.png": "new",
    "tessaly/harness.gd": "extends TessalyBase",
    "scenes/main.tres": bytes,
    "build/web/index.html": "postMessage('tessaly:started')",
    "notes.md": "TESSALY_SEED",
  });
  const moved = { from: join(root, ".tessaly"), to: join(root, ".plumora") };
  expect(await upgradeGameFolder(root)).toEqual({ upgraded: true, movedData: moved });
  expect(await readFile(join(root, ".plumora/design.json"), "utf8")).toBe("design");
  // Merging goes one level deep: both data folders have `images`, so the old one stays whole with
  // `old.png` in it, and its parent can't be removed.
  expect(await readdir(join(root, ".tessaly"))).toEqual(["images"]);
  expect(await readFile(join(root, "plumora/harness.gd"), "utf8")).toBe("extends PlumoraBase");
  expect(await readFile(join(root, "scenes/main.tres"))).toEqual(Buffer.from("é PlumoraHarness \xff", "latin1"));
  // The walk over the game's text leaves out `build`; the page is rewritten in a step of its own,
  // with the preview messages as its rules.
  expect(await readFile(join(root, "build/web/index.html"), "utf8")).toBe("postMessage('plumora:started')");
  // Notes aren't among the file types that are rewritten, even where the old name stands in them.
  expect(await readFile(join(root, "notes.md"), "utf8")).toBe("TESSALY_SEED");
});

test.each([
  ["files into the user's other folders", ".tessaly", ".plumora"],
  ["the user's other files into a game", ".plumora", ".tessaly"],
])("a link in a game doesn't move %s", async (_, folder, link) => {
  // Without the refusal, the first case would move `a.desktop` into `other`, and the second would
  // move `b.txt` into the game.
  await files(root, { [`game/${folder}/a.desktop`]: "", "other/b.txt": "" });
  // A relative target is resolved from the link's own folder, so `game/.plumora` leads to `other`
  // beside `game`.
  await symlink(join("..", "other"), join(root, "game", link));
  await expect(upgradeGameFolder(join(root, "game"))).rejects.toThrow("leads out of the game's folder");
  expect(await readdir(join(root, "other"))).toEqual(["b.txt"]);
});

test("a page outside the game stays as it is", async () => {
  await files(root, { "game/.tessaly/design.json": "", "other/web/index.html": "tessaly:started" });
  // Here `build` itself is the link. Unlike a linked data folder, it doesn't stop the upgrade: the
  // page is just passed over.
  await symlink(join("..", "other"), join(root, "game", "build"));
  await upgradeGameFolder(join(root, "game"));
  expect(await readFile(join(root, "other/web/index.html"), "utf8")).toBe("tessaly:started");
});

test("any other folder is left alone", async () => {
  // A folder of the old name isn't enough: without `harness.gd` in it, or a `.tessaly` folder, the
  // upgrade returns before it writes.
  await files(root, { "tessaly/notes.gd": "TessalyHarness" });
  expect(await upgradeGameFolder(root)).toEqual({ upgraded: false });
  expect(await readFile(join(root, "tessaly/notes.gd"), "utf8")).toBe("TessalyHarness");
});

test("folders of the old name are merged into the new ones; what both have stays in the old", async () => {
  await files(root, { "Tessaly Engine Projects/a/x": "old", "Tessaly Engine Projects/b/x": "old", "new/a/x": "new" });
  const old = join(root, "Tessaly Engine Projects");
  // The old path is given although `a` stayed behind: a name that both have is no failure. Null
  // means that there was no old folder, or that moving failed.
  expect(await moveOldGamesFolder(root, join(root, "new"))).toBe(old);
  expect(await readdir(join(root, "new"))).toEqual(["a", "b"]);
  expect(await readdir(old)).toEqual(["a"]);
  expect(await moveOldGamesFolder(join(root, "none"), join(root, "new"))).toBeNull();
});

test("games leave the source tree, and nothing else does; two with one name both stay", async () => {
  const old = { "game-1/.plumora/x": "old", "game-2/.tessaly/x": "old", "website/index.html": "" };
  for (const [path, text] of Object.entries(old)) await files(root, { [`projects/${path}`]: text });
  await files(root, { "games/game-1/x": "new" });
  await moveGamesOut(join(root, "projects"), join(root, "games"));
  expect(await readdir(join(root, "projects"))).toEqual(["website"]);
  // `game-1` is taken, so the search for a free name starts at 2 and gives `game-1-2`. `game-2`
  // shows that a data folder of the old name also marks a game.
  expect(await readdir(join(root, "games"))).toEqual(["game-1", "game-1-2", "game-2"]);
  expect(await readFile(join(root, "games/game-1/x"), "utf8")).toBe("new");
  // A missing source folder must pass quietly; the test fails if this throws.
  await moveGamesOut(join(root, "none"), join(root, "games"));
});

test("the agent's conversations follow its working folder, unless there are newer ones", async () => {
  await files(root, { "projects/-games-a--tessaly-claude/1": "old" });
  // Each character that is no letter or digit becomes a dash, so the slash and the dot before
  // `tessaly` give two. Passing `root` keeps the test out of the user's own configuration.
  await moveClaudeConversations("/games/a/.tessaly/claude", "/games/a/.plumora/claude", root);
  expect(await readdir(join(root, "projects"))).toEqual(["-games-a--plumora-claude"]);
});
