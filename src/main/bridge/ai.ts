/*
 * Answers the window's requests about the engine that works in the studio and about the MCP
 * connection through which it and outside apps reach the games. The settings hold whether the
 * connection is wanted, while `mcp` holds whether it runs, and `info` puts both together for the
 * page. Switching goes through a queue, so that turning it off and on again quickly happens in
 * that order. Requests that change the connection or an app's entry return fresh info.
 */
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import packageFile from "../../../package.json" with { type: "json" };
import { AI_APPS, type AiAppId, type McpInfo } from "../../shared/ai-apps.ts";
import { isEngineId } from "../../shared/engines.ts";
import type { Deps } from "../app/deps.ts";
import { openFile, showInFolder } from "../desktop/system.ts";
import { engineStatus } from "../engines/agents.ts";
import { makeMcpb } from "../engines/apps/mcpb.ts";
import { addToApp, appStates, type Connection, copyableTexts, removeFromApp } from "../engines/apps/outside-apps.ts";
import { cancelSignIn, signIn } from "../engines/sign-in.ts";
import { bridgeScript, connectionFiles, startMcp } from "../mcp/connection.ts";
import { designSyncPossible, stopDesignSyncs } from "../partner/design-sync.ts";
import { boolean } from "./arguments.ts";
import { tellSettings } from "./settings.ts";

/** The user's AI: the engine that works in the studio, and the apps that work with it from outside. */
export function registerAi(deps: Deps): void {
  const { bridge, settings, mcp, paths } = deps;
  // A function and not a value, because a sign-in takes time and the connection can change
  // meanwhile.
  const isConnected = () => mcp.isOn;
  const start = () => startMcp(deps).catch(() => {}); // what went wrong stands in the endpoint's status

  bridge.handle("ai:status", [], () => engineStatus(settings.engine, isConnected()));
  bridge.handle("ai:setEngine", [engineId], async (engine) => {
    await settings.setEngine(engine);
    // An engine is of no use without the connection, so choosing one turns it on. One that is on
    // already isn't started again.
    if (!settings.mcpEnabled) {
      await settings.setMcpEnabled(true); // its only way to the games
      await start();
    }
    return tellSettings(deps);
  });
  bridge.handle("ai:signIn", [], () => signIn(settings.engine, isConnected, paths.userData));
  bridge.handle("ai:cancelSignIn", [], cancelSignIn);

  // While nothing is listening, the address is made from the port in the settings. While the
  // connection is off, a hint takes the token's place, so this must not be written into an app
  // then.
  const connection = async (): Promise<Connection> => ({
    url: mcp.url ?? `http://127.0.0.1:${settings.mcpPort}/mcp`,
    token: settings.mcpEnabled ? await settings.mcpToken() : "<turn it on first>",
  });
  async function info(): Promise<McpInfo> {
    const enabled = settings.mcpEnabled;
    const { url, token } = await connection();
    // The endpoint's status comes first, so `enabled` from the settings and the address from above
    // win over fields of the same name.
    return {
      ...mcp.status(),
      enabled,
      url,
      apps: enabled ? await appStates({ url, token }) : { claudeCode: "none", codex: "none", gemini: "none" },
      inUse: await isPartnerAtWork(deps),
      ...copyableTexts({ url, token }, connectionFiles(paths.userData)),
    };
  }

  bridge.handle("mcp:info", [], info);
  /** The tail of its switches: what ends with the connection must not take along what the next one begins. */
  let switched: Promise<unknown> = Promise.resolve();
  // The setting is stored before anything starts or stops, so the new choice stands even if a
  // later step fails.
  const setEnabled = async (enabled: boolean) => {
    await settings.setMcpEnabled(enabled);
    if (enabled) {
      await start();
      await designSyncPossible(deps);
    } else {
      // Without their tools the studio's own agents would only go on spending the user's plan.
      await Promise.all([deps.replies.stopIn(), stopDesignSyncs(deps), mcp.stop()]);
      // Removed only after the endpoint has stopped. `force` lets it pass if there is no such
      // file.
      await rm(connectionFiles(paths.userData).info, { force: true });
    }
    return info();
  };
  bridge.handle("mcp:setEnabled", [boolean("the connection")], (enabled) => {
    // Off and then on in quick succession: the second waits until the first has stopped everything
    // and removed its file, which would otherwise hit the new connection's file.
    const done = switched.then(() => setEnabled(enabled));
    // The caught promise is the one to wait for, so a failed switch doesn't block those after it.
    switched = done.catch(() => {}); // its caller hears of it
    return done;
  });
  bridge.handle("mcp:newToken", [], async () => {
    await settings.newMcpToken();
    // Starts the endpoint again with the new token; while it is off, the token is only stored.
    if (settings.mcpEnabled) await start();
    return info();
  });
  bridge.handle("mcp:addTo", [appId], async (app) => {
    const error = "Turn on the connection first.";
    // The connection is asked for only when it is on, so the hint in place of a token never gets
    // into an app's settings.
    const done = settings.mcpEnabled ? await addToApp(app, await connection()) : ({ ok: false, error } as const);
    return { ...done, info: await info() };
  });
  // Works while the connection is off, too, so an app can be cleaned up afterwards.
  bridge.handle("mcp:removeFrom", [appId], async (app) => ({ ...(await removeFromApp(app)), info: await info() }));
  // Writes the bundle anew each time, then has the system open it. If that fails, the answer still
  // carries the path, and the folder is shown so that the user can open the file by hand.
  bridge.handle("mcp:installClaudeDesktop", [], async () => {
    const { folder, info: connectionFile } = connectionFiles(paths.userData);
    const path = join(folder, "Plumora Engine.mcpb");
    await mkdir(folder, { recursive: true });
    await writeFile(
      path,
      makeMcpb({ bridge: await readFile(bridgeScript), connectionFile, version: packageFile.version }),
    );
    try {
      await openFile(path);
      return { ok: true as const, path };
    } catch (error) {
      await showInFolder(path).catch(() => {}); // the answer names it too
      return { ok: false as const, path, error: (error as Error).message };
    }
  });
}

/**
 * True while a reply is underway or, in any open game, a build or a design sync runs.
 */
async function isPartnerAtWork({ replies, sessions }: Deps): Promise<boolean> {
  const states = (await sessions.all()).map((session) => session.state());
  return (
    replies.underway ||
    states.some(({ build, designSync }) => build.state === "building" || designSync?.state === "running")
  );
}

function engineId(value: unknown) {
  if (!isEngineId(value)) throw new Error("unknown AI");
  return value;
}

function appId(value: unknown): AiAppId {
  // Returns the entry of the list, not the argument, which gives it its type without a cast.
  const app = AI_APPS.find((id) => id === value);
  if (!app) throw new Error("unknown app");
  return app;
}
