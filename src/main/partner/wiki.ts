import { z } from "zod";
import { recordOf } from "../../shared/record.ts";
import type { AccountAccess } from "../account/games-api.ts";

const ANSWER_LIMIT_MS = 20_000;
const GENRES_KEEP_MS = 600_000;

/** A section of a page, as a search finds it. */
const WikiHit = z.object({
  path: z.string(),
  section: z.string().default(""),
  page: z.string().default(""),
  /** The headings above it. */
  trail: z.string().default(""),
  snippet: z.string().default(""),
  /** How long it is. */
  chars: z.number().default(0),
});
export type WikiHit = z.infer<typeof WikiHit>;

const WikiPage = z.object({
  path: z.string(),
  section: z.string().optional(),
  text: z.string(),
  /** The page's own, where no single one was asked for. */
  sections: z.array(z.string()).optional(),
});
export type WikiPage = z.infer<typeof WikiPage>;

/** A genre of games, and the folders that tell of it. */
export type WikiGenre = { name: string; folders: string[] };

export type WikiAnswer<Value> =
  { ok: true; value: Value } | { ok: false; why: "none" | "missing" | "offline"; message: string };

const NONE = {
  ok: false,
  why: "none",
  message:
    "There's no game wiki here (it comes with a Plumora account: sign in under Settings → Account). Carry on without it.",
} as const;
const MISSING = {
  ok: false,
  why: "missing",
  message: "There's no such page or section in the wiki: search_wiki names them.",
} as const;
const OFFLINE = {
  ok: false,
  why: "offline",
  message: "The game wiki didn't answer (offline, or the server is busy). Try again later, or carry on without it.",
} as const;

/** The account that the wiki comes with; null when nobody is signed in. */
type GetAccount = () => Promise<(AccountAccess & { version?: string }) | null>;

export type Wiki = ReturnType<typeof accountWiki>;

/** What the maker knows of how games are made, for whoever is signed in. Nothing here ever fails. */
export function accountWiki(account: GetAccount) {
  let known: { genres: WikiGenre[]; at: number } | undefined;

  async function ask<Value>(path: string, read: (body: unknown) => Value): Promise<WikiAnswer<Value>> {
    try {
      const access = await account();
      if (!access) return NONE;
      const { server, token, version } = access;
      const response = await fetch(`${server.replace(/\/+$/, "")}/api/wiki/${path}`, {
        headers: { Authorization: `Bearer ${token}`, ...(version && { "X-Plumora-Version": version }) },
        signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
      });
      if (response.ok) return { ok: true, value: read(await response.json()) };
      const body = await response.json().catch(() => null);
      if (response.status !== 404) return OFFLINE;
      return recordOf(recordOf(body).error).code === "no_page" ? MISSING : NONE;
    } catch {
      return OFFLINE; // also an answer that can't be read, and a keychain that gives no account
    }
  }

  return {
    searchWiki(query: string, limit?: number): Promise<WikiAnswer<WikiHit[]>> {
      const asked = `search?q=${encoded(query)}${limit === undefined ? "" : `&limit=${limit}`}`;
      return ask(asked, (body) => z.array(WikiHit).parse(recordOf(body).hits ?? []));
    },

    readWiki(page: string, section?: string): Promise<WikiAnswer<WikiPage>> {
      const part = section === undefined ? "" : `&section=${encoded(section)}`;
      return ask(`page?path=${encoded(page)}${part}`, (body) => WikiPage.parse(body));
    },

    async wikiGenres(): Promise<WikiGenre[]> {
      if (known && Date.now() - known.at < GENRES_KEEP_MS) return known.genres;
      const answer = await ask("", (body) => genresIn(recordOf(body).pages));
      if (!answer.ok) return [];
      known = { genres: answer.value, at: Date.now() };
      return answer.value;
    },
  };
}

/** Half an emoji, which AIs write now and then, would otherwise fail here. */
function encoded(text: string): string {
  return encodeURIComponent(Buffer.from(text).toString());
}

/** Each numbered folder of a genre has a first page, which is called as the genre is. */
function genresIn(pages: unknown): WikiGenre[] {
  const genres = new Map<string, WikiGenre>();
  for (const { path, title } of (Array.isArray(pages) ? pages : []).map(recordOf)) {
    const [, folder, id] = /^(genres\/([a-z0-9-]+)\/\d+)\/README\.md$/.exec(String(path)) ?? [];
    if (folder === undefined || id === undefined) continue;
    const genre = genres.get(id) ?? {
      name: String(title ?? "")
        .replace(/\s+\d+\s*$/, "")
        .trim(),
      folders: [],
    };
    genre.folders.push(folder);
    genres.set(id, genre);
  }
  return [...genres.values()];
}
