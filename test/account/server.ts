/**
 * A stand-in for the whole account server: signing in, plans and credits, paid models, copies of games, the wiki, motion
 * packs, reports. The studio reaches it through PLUMORA_ACCOUNT_SERVER:
 *
 *     await using server = await startAccountServer();
 *     await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url });
 *     server.trouble.delayMs = 3000; // from now on it is slow
 */
import { setTimeout as wait } from "node:timers/promises";
import { deserialize, serialize } from "node:v8";
import { filmFrom, filmMoves } from "../film.ts";
import {
  type GenerationServer,
  json,
  madeSound,
  type Received,
  type Reply,
  startGenerationServer,
} from "../generation-server.ts";
import { AccountGameCopy } from "./games.ts";
import { MOTIONS, motionClips, searchWiki, WIKI } from "./knowledge.ts";
import { accountPage, connectPage, page } from "./pages.ts";
import { CATALOG, type Person, Visitors } from "./people.ts";

/**
 * Keyed by `route`, the method and path. Someone with 8 credits is refused a video at 9 and keeps
 * all 8, while an image at 4 leaves them 4. A route that isn't listed costs nothing.
 */
const PRICES: Record<string, number> = {
  "POST /images": 4,
  "POST /videos": 9,
  "POST /motions": 9,
  "POST /sounds": 1,
  "POST /music": 5,
};
const NO_CREDITS = { code: "insufficient_credits", message: "You have no credits left. Buy some in Settings." };

type Trouble = {
  delayMs: number;
  /** Answers nothing, as a server that is gone. */
  gone: boolean;
  /** How many of a hundred requests are lost on their way, half of them only after they were carried out. */
  drops: number;
  /** Answers these addresses with an error, as a proxy on the way does. */
  fails: { address: RegExp; status: number } | null;
  /** Is too busy for the clips that it has made, or never done with them. */
  clips: "busy" | "pending" | null;
};

/**
 * What `save` writes and a later server starts from. Clips, reports and troubles aren't in it, so
 * those begin empty after a restart.
 */
type Known = { visitors: Visitors["known"]; games: AccountGameCopy[] };
type Options = { port?: number; saved?: Buffer };

export type AccountServer = GenerationServer & {
  url: string;
  visitors: Visitors;
  games: Map<string, AccountGameCopy>;
  /** What the studio has reported. */
  reports: Received["body"][];
  catalog: typeof CATALOG;
  /**
   * Read again at each request. Change its fields in place: another object put here would not
   * reach the handlers, which hold on to the first one.
   */
  trouble: Trouble;
  /** The accounts, who is signed in, and the copies of games. */
  save(): Buffer;
};

/** What an earlier server knew can be handed over to it: see `save`. */
export async function startAccountServer({ port, saved }: Options = {}): Promise<AccountServer> {
  const known: Known | null = saved ? deserialize(saved) : null;
  const visitors = new Visitors(known?.visitors);
  // Deserializing gives plain objects without methods. Laying the saved fields over a fresh copy
  // brings back `exchange` and keeps what was saved.
  const copies = known?.games.map((game) => Object.assign(new AccountGameCopy(game.name), game)) ?? [];
  const games = new Map(copies.map((game) => [game.id, game]));
  const reports: Received["body"][] = [];
  const trouble: Trouble = { delayMs: 0, gone: false, drops: 0, fails: null, clips: null };
  // A copy for this server alone, so a test can change plans or prices without touching `CATALOG`
  // for others.
  const catalog = structuredClone(CATALOG);

  // Tried from top to bottom, and the first whose method and path both match answers. What a
  // pattern captures reaches the answer as `parts`, in order.
  const routes: [method: string, path: RegExp, answer: (request: Request) => Reply | Promise<Reply>][] = [
    ["GET", /^\/connect$/, ({ url }) => connectPage(visitors, url.searchParams)],
    ["GET", /^\/connected$/, () => page("You're signed in", "<p>Go back to Plumora Engine.</p>")],
    [
      "POST",
      /^\/api\/app\/token$/,
      ({ body }) => {
        const made = visitors.token(body?.code);
        return made ? json(200, made) : json(400, { error: { message: "This sign-in has expired. Start again." } });
      },
    ],
    ["GET", /^\/api\/me$/, signedIn(({ about: _, ...person }) => json(200, person))],
    [
      "POST",
      /^\/api\/app\/signout$/,
      ({ authorization }) => {
        visitors.signOut(authorization);
        return json(200, {});
      },
    ],
    [
      "POST",
      /^\/api\/app\/overflow$/,
      signedIn((person, { body }) => {
        person.overflow = body.on;
        return json(200, {});
      }),
    ],
    ["GET", /^\/api\/app\/plans$/, () => json(200, catalog)],
    [
      "POST",
      /^\/api\/app\/web$/,
      signedIn((person, { body, url }) => {
        // The browser gets a token of its own. `to` is encoded because it may hold a query itself:
        // "/buy?a=1&b=2" has to stay one parameter.
        const { token } = visitors.signIn(person);
        return json(200, { url: `${url.origin}/account?as=${token}&to=${encodeURIComponent(body.to)}` });
      }),
    ],
    ["GET", /^\/account$/, ({ url }) => accountPage(visitors, url.searchParams)],
    [
      "GET",
      /^\/buy\/done$/,
      ({ url }) => {
        const person = visitors.by(url.searchParams.get("as") ?? "");
        // A link without `credits` adds 0, as Number(null) is 0. Someone unknown sees the same
        // page, but nothing is booked.
        if (person) person.credits += Number(url.searchParams.get("credits"));
        return page("Thank you!", "<p>Your credits are there.</p>");
      },
    ],
    [
      "GET",
      /^\/api\/games$/,
      signedIn(() =>
        json(200, { games: [...games.values()].map(({ id, name, updatedAt }) => ({ id, name, updatedAt })) }),
      ),
    ],
    [
      "POST",
      /^\/api\/games$/,
      signedIn((_, { body }) => {
        const game = new AccountGameCopy(body.name);
        games.set(game.id, game);
        return json(200, { id: game.id });
      }),
    ],
    ["POST", /^\/api\/games\/([^/]+)\/sync$/, ofGame((game, { body }) => json(200, game.exchange(body)))],
    [
      "PUT",
      /^\/api\/games\/([^/]+)\/files\/([^/]+)$/,
      ofGame((game, { body, parts }) => {
        // The pattern allows no slash within a file's name, so a path comes encoded:
        // "maps%2Fone.json" is kept as "maps/one.json". An empty upload has no body and is kept as
        // an empty file.
        game.files.set(decodeURIComponent(parts[1] ?? ""), body ?? Buffer.alloc(0));
        return json(200, {});
      }),
    ],
    [
      "GET",
      /^\/api\/games\/([^/]+)\/files\/([^/]+)$/,
      ofGame((game, { parts }) => {
        const bytes = game.files.get(decodeURIComponent(parts[1] ?? ""));
        // An empty Buffer is still truthy, so an empty file is sent as such and only an unknown
        // name gives 404.
        return bytes ? (response) => void response.end(bytes) : json(404, {});
      }),
    ],
    [
      "POST",
      /^\/api\/reports$/,
      ({ body }) => {
        reports.push(body);
        return json(200, {});
      },
    ],
    ["POST", /^\/api\/v1\/chats$/, signedIn(() => json(200, {}))],
    ["GET", /^\/api\/wiki\/$/, signedIn(() => json(200, { pages: WIKI.map(({ path, title }) => ({ path, title })) }))],
    [
      "GET",
      /^\/api\/wiki\/(search|page)$/,
      signedIn((_, { url, parts }) => searchWiki(parts[0] ?? "", url.searchParams)),
    ],
    ["GET", /^\/api\/motion-library$/, signedIn(() => json(200, MOTIONS))],
    ["GET", /^\/api\/motion-library\/basics\/clips\/moves\.glb$/, signedIn(() => motionClips)],
  ];

  type Request = Omit<Received, "url"> & { url: URL; authorization: string | undefined; parts: string[] };

  // Wraps an answer so that it runs only for a known person, whom it is given first. Everyone else
  // gets 401 with the code "signed_out".
  function signedIn(answer: (person: Person, request: Request) => Reply) {
    return (request: Request): Reply => {
      const person = visitors.by(request.authorization);
      return person ? answer(person, request) : json(401, { error: { code: "signed_out", message: "Sign in again." } });
    };
  }

  // Expects the game's id as the first captured part of the path. Being built on `signedIn`, it
  // answers 401 before it looks for the game, and 404 only to those signed in. Games aren't tied
  // to a person here: whoever is signed in reaches them by id.
  function ofGame(answer: (game: AccountGameCopy, request: Request) => Reply) {
    return signedIn((_, request) => {
      const game = games.get(request.parts[0] ?? "");
      return game ? answer(game, request) : json(404, { error: { message: "The account has no such game." } });
    });
  }

  /** What is made costs a credit a cent, as its answer says. False when the account has none left. */
  const pay = ({ route, headers }: Received): boolean => {
    const price = PRICES[route];
    const person = visitors.by(`${headers.authorization}`);
    // Nothing is taken for a route without a price, from someone unknown, from staff, under a live
    // plan or from an account marked free. These pass before the balance is looked at, so they get
    // through with 0 credits too.
    if (!price || !person || person.staff || person.plan?.live || person.free) return true;
    // A balance equal to the price is enough: 9 credits pay for one video and leave 0.
    if (person.credits < price) return false;
    person.credits -= price;
    return true;
  };
  // Drawn out of 200 because a request to the account's routes is drawn for twice, before and
  // after it is carried out. With `drops` at 10 each draw loses one in twenty. At 0 nothing is
  // lost.
  const isLost = () => Math.random() * 200 < trouble.drops;
  const server = await startGenerationServer({
    port,
    isKnown: (token) => visitors.by(token) !== undefined,
    async before(response, received) {
      // The order matters: paying comes last, so a request that is lost or failed here costs no
      // credits.
      if (trouble.delayMs > 0) await wait(trouble.delayMs);
      if (trouble.gone || isLost()) response.destroy();
      else if (trouble.fails?.address.test(received.url)) json(trouble.fails.status, {})(response, received);
      else if (!pay(received)) json(402, { error: NO_CREDITS })(response, received);
    },
    async others(response, received) {
      // The received address is only a path, so it needs a base. Taking the host from the request
      // makes links built on `url.origin` lead back to where the caller reached this server.
      const url = new URL(received.url, `http://${received.headers.host}`);
      for (const [method, path, answer] of routes) {
        const found = received.route.startsWith(`${method} `) && path.exec(url.pathname);
        if (!found) continue;
        const { authorization } = received.headers;
        // The slice drops the whole match and leaves the captured groups: for "/api/games/g1/sync"
        // `parts` is ["g1"].
        const reply = await answer({ ...received, url, authorization: `${authorization}`, parts: found.slice(1) });
        // By now the route has done its work, so the studio sees a broken connection although the
        // change was made. That is what tests of repeated requests need.
        if (isLost()) return void response.destroy();
        return reply(response, received);
      }
      return json(404, { error: { message: "There is no such page." } })(response, received);
    },
  });
  const films = new Map<string, { clip: Promise<Buffer>; isDone: boolean; owner: Person | undefined }>();
  const ownerOf = ({ headers }: Received) => visitors.by(`${headers.authorization}`);
  // Gives an id at once while the clip is still being made. Clips are never taken out of the map,
  // so counting on from its size gives no id twice.
  const start = (clip: Promise<Buffer>, request: Received): string => {
    const id = `clip-${films.size + 1}`;
    const made = { clip, isDone: false, owner: ownerOf(request) };
    films.set(id, made);
    const done = () => {
      made.isDone = true;
    };
    // Passing `done` for failure as well marks a failed clip as finished and keeps its rejection
    // from going unhandled at this point. The failure shows when the content is awaited.
    clip.then(done, done);
    return id;
  };
  /** Each account knows of its own clips only. */
  const filmOf = (request: Received) => {
    // Takes the id up to the next slash or question mark: "/videos/clip-3/content" gives "clip-3".
    // A clip of another account looks just like one that doesn't exist.
    const film = films.get(/videos\/([^/?]+)/.exec(request.url)?.[1] ?? "");
    return film?.owner === ownerOf(request) ? film : undefined;
  };
  const busy = json(503, { error: { message: "Too much to do." } });
  server.always("POST /videos", (response, request) => {
    const { prompt, duration, frame_images } = request.body;
    return json(200, { id: start(filmFrom(frame_images[0].image_url.url, prompt, duration), request) })(
      response,
      request,
    );
  });
  server.always("POST /motions", (response, request) => {
    // The plan is answered right away, together with the id under which the clip can be asked for
    // later.
    const { guide, characters } = request.body;
    const { plan, clip } = filmMoves(guide.moves, characters);
    return json(200, { id: start(clip, request), guide: plan })(response, request);
  });
  server.always("GET /videos/:id", (response, request) => {
    if (trouble.clips === "busy") return busy(response, request);
    const film = filmOf(request);
    if (!film) return json(404, { error: { message: "There is no such clip." } })(response, request);
    // With `clips` at "pending" this stays "running" even for a finished clip. "busy" was answered
    // above with 503.
    const status = film.isDone && !trouble.clips ? "completed" : "running";
    return json(200, { status, usage: { cost: 0.09 } })(response, request);
  });
  server.always("GET /videos/:id/content", async (response, request) => {
    // Either kind of clip trouble holds the content back. Otherwise a clip asked for too early is
    // waited for, not refused.
    if (trouble.clips) return busy(response, request);
    response.writeHead(200, { "Content-Type": "video/mp4" }).end(await filmOf(request)?.clip);
  });
  server.always("POST /music", madeSound(0.05, 45)); // the studio finds fault with a loop that comes round at once
  const save = () => serialize({ visitors: visitors.known, games: [...games.values()] } satisfies Known);
  const url = server.account.baseUrl.replace("/api/v1", "");
  // The spread comes first, so that the names given here win over those of the generation server.
  return { ...server, url, visitors, games, reports, catalog, trouble, save };
}
