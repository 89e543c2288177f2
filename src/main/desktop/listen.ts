import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { handleErrors } from "../handle-errors.ts";

/** Where the window's browser finds the studio's page and the games. What it answers, `startLocalServer` says. */
export type Listening = { server: Server; port: number };

export async function listen(): Promise<Listening> {
  const server = handleErrors(createServer(), (error) => console.warn(`the window's server: ${error.message}`));
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(0, "127.0.0.1", () => {
      server.off("error", reject);
      resolve();
    });
  });
  return { server, port: (server.address() as AddressInfo).port };
}
