/** Who may talk to the studio's tools: programs of this computer that know the token, and never a web page. */
import { createHash, createHmac, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

const MAX_BODY_BYTES = 20_000_000;

export type Refusal = { status: number; text: string; headers?: Record<string, string> };

/** What opens: the user's token for their AI apps, and the one that the studio gives to the agents it starts. */
export type Keys = { token(): Promise<string>; agentToken: string };

/** Why a request stays outside. Nothing of its body has been read yet. */
export async function refusalOf(request: IncomingMessage, { token, agentToken }: Keys): Promise<Refusal | null> {
  const { url = "", headers } = request;
  if (url.split("?")[0] !== "/mcp") return { status: 404, text: "Not found. The MCP endpoint is /mcp." };
  // A page of the web can have its own name lead to this computer; its requests still carry that name, or its origin.
  if (!/^(?:127\.0\.0\.1|localhost|\[::1\]):\d+$/.test(headers.host ?? "")) {
    return { status: 403, text: "Forbidden host." };
  }
  if (headers.origin !== undefined) return { status: 403, text: "Web pages can't connect." };
  const given = /^Bearer\s+(.*)$/i.exec(headers.authorization ?? "")?.[1]?.trim() ?? "";
  if (given !== "" && (isSame(given, agentToken) || isSame(given, await token()))) return null;
  return {
    status: 401,
    text: "Wrong or missing token. Copy the connection settings from Plumora Engine's Settings again.",
    headers: proofFor(request, await token()),
  };
}

/**
 * Shows the bridge (resources/mcp) that the studio is here, before it gives the token away. With the port in it, nobody who
 * listens on another one can pass the studio's answer off as theirs.
 */
function proofFor({ headers, socket }: IncomingMessage, token: string): Record<string, string> {
  const nonce = headers["x-plumora-nonce"];
  if (typeof nonce !== "string") return {};
  const proof = createHmac("sha256", token).update(`plumora studio ${socket.localPort} ${nonce}`).digest("base64url");
  return { "X-Plumora-Proof": proof };
}

/** Takes as long whatever is different. */
function isSame(a: string, b: string): boolean {
  const [one, other] = [a, b].map((text) => createHash("sha256").update(text).digest()) as [Buffer, Buffer];
  return timingSafeEqual(one, other);
}

/** Undefined for an empty body. Fails on what is too large or isn't JSON. */
export async function readBody(request: IncomingMessage): Promise<unknown> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request) {
    size += part.length;
    if (size <= MAX_BODY_BYTES) parts.push(part); // what is left unread would hold up the connection's next request
  }
  if (size > MAX_BODY_BYTES) throw new Error("request too large");
  return size === 0 ? undefined : JSON.parse(Buffer.concat(parts).toString());
}
