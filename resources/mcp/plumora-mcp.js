#!/usr/bin/env node
/**
 * Lets AI apps that only know programs use Plumora Engine's tools. It relays MCP messages, a line each, between its own
 * input and output and the studio, which it starts when it isn't running. It is one file for Node.js 18 or newer, and runs
 * as whatever kind of module the folders around its copy make of it. PLUMORA_MCP_INFO names the file that says where the
 * studio is: read anew for every connection, since a start or a new token changes it.
 */
const modules = ["child_process", "crypto", "fs", "http", "net", "readline"].map((name) => import(`node:${name}`));

Promise.all(modules).then(([{ spawn }, crypto, { readFileSync }, http, net, { createInterface }]) => {
  const START_LIMIT_MS = 90_000;
  const LOOK_MS = 300;
  const STRANGER = "STRANGER";

  /** The app's greeting, said again to a studio that has been started anew. */
  let greeting;
  /** Whether the app has opened a game: a studio that is started anew doesn't know which. */
  let hadGame = false;
  /** The session that messages go to, shared by all that are sent while it is being opened. */
  let session;
  /** The request on which the studio says things by itself. */
  let listening;
  let underWay = 0;
  let inputEnded = false;

  function write(message) {
    process.stdout.write(`${JSON.stringify(message)}\n`);
  }

  function connection() {
    try {
      return JSON.parse(readFileSync(process.env.PLUMORA_MCP_INFO, "utf8"));
    } catch {
      throw new Error("Plumora Engine's connection for AI apps is off: turn it on in its Settings.");
    }
  }

  /**
   * While the studio is closed, any user of this computer can listen on its port. So whoever answers there first proves to
   * know the token, and gets it on that same connection: another one could already lead to somebody else.
   */
  async function send(method, id, message) {
    const { url, token } = connection();
    const { hostname, port } = new URL(url);
    const socket = net.connect(port, hostname);
    const agent = new http.Agent({ keepAlive: true, maxSockets: 1 });
    agent.createConnection = (_, use) => use(socket.destroyed ? new Error("The connection is gone.") : null, socket);
    // Without a time-out: the studio may be waiting for the user.
    const ask = (options, body) =>
      new Promise((resolve, reject) => {
        const sent = http.request(url, { agent, ...options }, resolve);
        sent.on("error", reject);
        sent.end(body);
      });

    const nonce = crypto.randomBytes(24).toString("base64url");
    const { headers } = (await ask({ headers: { "X-Plumora-Nonce": nonce } })).resume();
    const proof = crypto.createHmac("sha256", token).update(`plumora studio ${port} ${nonce}`).digest("base64url");
    if (headers["x-plumora-proof"] !== proof) {
      socket.destroy();
      const words = `Another program answers at ${url}, or an older Plumora Engine.`;
      throw Object.assign(new Error(`${words} Open the newest Plumora Engine, then try again.`), { code: STRANGER });
    }
    const allowed = {
      Authorization: `Bearer ${token}`,
      Accept: "application/json, text/event-stream",
      "Content-Type": "application/json",
      Connection: "close",
      ...(id ? { "Mcp-Session-Id": id } : hadGame && { "X-Plumora-Had-Game": "yes" }),
    };
    return ask({ method, headers: allowed }, message && JSON.stringify(message));
  }

  /** Hands on each message of an answer: one JSON text, or events with comments between them while the studio is silent. */
  async function read(response, onMessage) {
    response.setEncoding("utf8");
    const isStream = /event-stream/.test(response.headers["content-type"]);
    let rest = "";
    for await (const part of response) {
      rest += part;
      if (!isStream) continue;
      const events = rest.split("\n\n");
      rest = events.pop();
      for (const event of events) {
        const data = /^data: ?(.+)$/m.exec(event);
        if (data) onMessage(JSON.parse(data[1]));
      }
    }
    if (!isStream && rest) onMessage(JSON.parse(rest));
  }

  function startStudio() {
    const { command, args, env } = connection().launch;
    const studio = spawn(command, args, { env: { ...process.env, ...env }, detached: true, stdio: "ignore" });
    studio.on("error", () => {}); // it is waited for until the time is up
    studio.unref();
  }

  /** Greets the studio, and starts it first when nothing answers. */
  async function open() {
    const since = Date.now();
    for (let started = false; ; started = true) {
      const response = await send("POST", undefined, greeting).catch((error) => {
        if (error.code === STRANGER && !started) throw error;
        return null;
      });
      if (response?.statusCode === 200) {
        const id = response.headers["mcp-session-id"];
        let answer;
        await read(response, (message) => {
          answer = message;
        });
        (await send("POST", id, { jsonrpc: "2.0", method: "notifications/initialized" })).resume();
        listen(id).catch(() => {}); // whether the studio is still there shows with the next message
        return { id, answer };
      }
      response?.resume();
      if (response && !started) throw new Error(`Plumora Engine refuses the connection (${response.statusCode}).`);
      if (Date.now() - since > START_LIMIT_MS)
        throw new Error("Plumora Engine doesn't start: open it, then try again.");
      if (!started) startStudio();
      await new Promise((looked) => setTimeout(looked, LOOK_MS));
    }
  }

  async function listen(id) {
    listening?.destroy();
    listening = await send("GET", id);
    await read(listening, (message) => message.method && write(message));
  }

  async function forward(message) {
    if (message.method === "tools/call" && /^(open|new)_game$/.test(message.params?.name)) hadGame = true;
    for (let tries = 1; ; tries++) {
      session ??= open();
      const current = session;
      const forget = () => {
        if (session === current) session = undefined;
      };
      const { id } = await current.catch((error) => {
        forget();
        throw error;
      });
      const wasClosed = (error) => {
        if (error.code === "ECONNREFUSED" || error.code === STRANGER) return null;
        throw new Error("Plumora Engine was closed."); // it may have got the message: sent again, it would count twice
      };
      const response = await send("POST", id, message).catch(wasClosed);
      const status = response?.statusCode;
      if (response && status < 300) return read(response, write).catch(wasClosed);
      response?.resume();
      // A studio that was started anew knows neither this session nor, perhaps, this token any more.
      const mayWork = !response || status === 401 || status === 404;
      if (!mayWork || tries === 2) throw new Error(`Plumora Engine doesn't take the message (${status ?? "closed"}).`);
      forget();
    }
  }

  async function handle(message) {
    if (message.method === "notifications/initialized") return; // said as soon as a session is open
    if (message.method !== "initialize") {
      if (greeting) return forward(message);
      // Newer apps first ask for a protocol that the studio doesn't speak, and greet it once they have heard so.
      const error = { code: -32601, message: "Method not found" };
      if (message.id !== undefined) write({ jsonrpc: "2.0", id: message.id, error });
      return;
    }
    greeting = message;
    hadGame = false;
    session = open();
    write((await session).answer);
  }

  function endWithInput() {
    if (!inputEnded || underWay > 0) return;
    const leave = () => process.exit(0);
    setTimeout(leave, 1000);
    Promise.resolve(session)
      .then((opened) => opened && send("DELETE", opened.id))
      .then(leave, leave);
  }

  const input = createInterface({ input: process.stdin });
  input.on("line", async (line) => {
    if (line.trim() === "") return;
    underWay++;
    let id;
    try {
      const message = JSON.parse(line);
      id = message.method && message.id;
      await handle(message);
    } catch ({ message }) {
      console.error(message);
      if (id !== undefined) write({ jsonrpc: "2.0", id, error: { code: -32000, message } });
    }
    underWay--;
    endWithInput();
  });
  input.on("close", () => {
    inputEnded = true;
    endWithInput();
  });
  process.stdout.on("error", () => process.exit(0)); // the app is gone
});
