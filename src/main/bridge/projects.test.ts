/*
 * Tests which command lines count as playing a game, and when deleteGame agrees, refuses or
 * explains a failure. Each studio holds small games in a store of its own, and the trash is a
 * mock, so a "deleted" folder really stays on disk. Sessions, replies and folders are then put in
 * the state that a case needs, such as a folder renamed away to act as a missing drive.
 */
import { cp, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { moveToTrash } from "../desktop/system.ts";
import { smallStudio } from "../handlers/testing/small-studio.ts";
import { allGames, deleteGame, playsGame } from "./projects.ts";

// Everything else in the module stays real; only the move is replaced, and by default it succeeds
// without doing anything.
vi.mock("../desktop/system.ts", async (real) => ({ ...(await real<object>()), moveToTrash: vi.fn() }));

// The third row guards against a mere prefix: /games/fox is also the start of /games/fox-2. The
// last three are engines that run without anyone playing.
test.each([
  ["godot --path /games/fox", true],
  ["godot --path /games/fox/ --fullscreen", true],
  ["godot --path /games/fox-2", false],
  ["godot --headless --path /games/fox", false],
  ["godot --path /games/fox -- --plumora-live", false],
  ["godot --path /games/fox --wait-for-args", false],
])("%s plays the game in /games/fox: %s", (commandLine, plays) => {
  expect(playsGame(commandLine, "/games/fox")).toBe(plays);
});

// The first and last rows fail with the same "Command failed" start, yet only Windows swaps it for
// a hint; elsewhere the message is told as it is.
test.each([
  [
    "win32",
    "Command failed: windows-trash.exe C:\\fox",
    /Recycle Bin: another program may have it open\. If the game is/,
  ],
  ["win32", "No such drive", /Recycle Bin: No such drive$/],
  ["linux", "Command failed: trash /fox", /Trash: Command failed: trash \/fox$/],
] as const)("on %s, a trash that says %j", async (system, message, told) => {
  await using studio = await smallStudio({ owl: smallGame, fox: smallGame });
  vi.mocked(moveToTrash).mockRejectedValueOnce(new Error(message));
  vi.spyOn(process, "platform", "get").mockReturnValue(system);
  const answer = await deleteGame(studio.deps, "fox");
  // Comes before the expectation, so a failing case can't leave the faked platform to the next
  // one.
  vi.restoreAllMocks();
  expect(answer).toEqual({ ok: false, error: expect.stringMatching(told) });
});

test("a game goes while another app builds it or a chat talks about it, and stays while a chat builds it", async () => {
  await using studio = await smallStudio({ owl: smallGame, fox: smallGame });
  const fox = await studio.deps.sessions.session("fox");
  // A build alone doesn't block the deletion; what blocks it below is a reply whose goal is this
  // game.
  studio.deps.builds.of(fox).project.tell({ state: "building" });
  const talk = studio.reply({ projectId: "owl", threadId: "main" });
  const reply = studio.reply({ projectId: "owl", threadId: "t_2" });
  // The reply still belongs to a thread of the owl, so the check has to follow its goal and not
  // its project id.
  reply.goal.game = "fox"; // the owl's chat has gone on to it
  const error = `${fox.design.title} is being built in the chat. Stop the chat's reply first.`;
  expect(await deleteGame(studio.deps, "fox")).toEqual({ ok: false, error });
  reply.stop();
  await reply.over;
  expect(await deleteGame(studio.deps, "fox")).toEqual({ ok: true });
  expect(await studio.deps.sessions.find("fox")).toBeNull();
  // deleteGame refuses the game that the window has open, so no game may be named here.
  studio.deps.games.window = null;
  await studio.deps.sessions.session("owl");
  expect(await deleteGame(studio.deps, "owl")).toEqual({ ok: true });
  // The chat that only talked about the owl didn't prevent the deletion, but was stopped by it.
  expect(talk.signal.aborted).toBe(true);
});

test("a copy whose folder must be renamed can be deleted, and only the copy goes", async () => {
  await using studio = await smallStudio({ fox: smallGame });
  const { store } = studio.deps;
  const copy = join(store.root, "fox (copy)");
  await cp(store.dir("fox"), copy, { recursive: true });
  // The copy carries the same design as the original, so it has to be found by the id that
  // misnamed gives it.
  const [listed] = await store.misnamed();
  expect(await deleteGame(studio.deps, listed?.id ?? "")).toEqual({ ok: true });
  // Shows that the copy's folder went to the trash and not the fox's own.
  expect(vi.mocked(moveToTrash).mock.lastCall).toEqual([copy]);
});

test("a game whose drive is away stays on home with what isn't saved, and isn't told to be deleted; one removed by hand is", async () => {
  await using studio = await smallStudio({ fox: smallGame, owl: smallGame });
  const { store, sessions } = studio.deps;
  const refused = { ok: false, error: expect.stringContaining("can't be reached") };
  const fox = await sessions.session("fox");
  studio.deps.games.window = null;
  // First the whole store is away, then only the fox's folder; deleteGame tells these two apart
  // from a removal by different signs.
  const folders = [store.root, store.dir("fox")];
  for (const folder of folders) {
    await rename(folder, `${folder}-away`);
    // With its folder gone the new title can't be saved, and that unsaved change is what marks the
    // folder as away while the store is still there.
    if (folder !== store.root) await fox.edit({ type: "rename", title: "Dusk" });
    expect(await deleteGame(studio.deps, "fox")).toEqual(refused);
    expect(await sessions.find("fox")).toBe(fox);
    if (folder !== store.root) expect((await allGames(studio.deps))[0]).toMatchObject({ id: "fox", title: "Dusk" });
    await rename(`${folder}-away`, folder);
  }
  // Once the folder is back, the rename has been saved and nothing waits any more.
  expect(await fox.unsaved()).toBeNull();
  // Here the store is there and the owl has nothing unsaved, so the missing folder counts as
  // removed by hand and deleting it succeeds.
  await rm(store.dir("owl"), { recursive: true });
  expect(await deleteGame(studio.deps, "owl")).toEqual({ ok: true });
});
