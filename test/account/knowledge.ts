/*
 * Answers for the account server's knowledge: a small wiki that can be searched or read by page,
 * and a pack of motions with the file for its clips. Everything is fixed data in memory except the
 * clip file, which is read from the studio's resources at each request.
 */
import { readFile } from "node:fs/promises";
import { json, type Reply } from "../generation-server.ts";

/** A few pages of the game wiki, in its own form. */
export const WIKI = [
  {
    path: "genres/action-platformer/1/README.md",
    title: "Action platformer 1",
    sections: {
      Jumping: "A jump rises for 0.35 s and falls for 0.3 s. Let the player jump up to 0.1 s after the edge.",
    },
  },
  {
    path: "genres/action-platformer/1/enemies.md",
    title: "Enemies",
    sections: { Telegraphs: "An attack is announced 0.4 s before it can hit: a raised arm, a flash, a sound." },
  },
  {
    path: "genres/top-down-adventure/1/README.md",
    title: "Top-down adventure 1",
    sections: { Rooms: "A room fits the screen. Its exits can be seen from the entrance." },
  },
];

/**
 * With "page" one page is read, whole or by section; any other `what` is a search.
 */
export function searchWiki(what: string, query: URLSearchParams): Reply {
  if (what === "page") {
    const found = WIKI.find(({ path }) => path === query.get("path"));
    const section = query.get("section");
    // The cast is there because each page has section names of its own, so no plain string fits
    // them all. An unknown section gives undefined and ends in the same 404 as an unknown page.
    const text = found && (section ? found.sections[section as never] : Object.values(found.sections).join("\n\n"));
    if (!found || !text) return json(404, { error: { code: "no_page" } });
    const { path, sections } = found;
    return json(200, section ? { path, section, text } : { path, text, sections: Object.keys(sections) });
  }
  // "Jump, height?" becomes "jump" and "height". One word found anywhere in path, section or text
  // makes a hit, even inside a longer word, so "jump" finds "Jumping". A query without words finds
  // nothing.
  const words = (query.get("q") ?? "").toLowerCase().split(/\W+/).filter(Boolean);
  const hits = WIKI.flatMap(({ path, title, sections }) =>
    Object.entries(sections)
      .filter(([section, text]) => words.some((word) => `${path} ${section} ${text}`.toLowerCase().includes(word)))
      .map(([section, text]) => ({ path, section, page: title, trail: section, snippet: text, chars: text.length })),
  );
  // A limit that is absent, 0 or not a number becomes 10. Hits keep the wiki's order; they aren't
  // ranked.
  return json(200, { hits: hits.slice(0, Number(query.get("limit")) || 10) });
}

/** A pack of motions of the account's own: some that the studio's mannequin brings along. */
export const MOTIONS = {
  packs: [
    {
      id: "basics",
      stamp: "1",
      pack: {
        title: "Basics",
        about: "A few moves to try own motions with.",
        moves: ["dance", "swim", "talk"].map((name) => ({
          id: `everyday/${name}`,
          file: "clips/moves.glb",
          animation: name,
          kind: name === "swim" ? "move" : "gesture",
          loop: true,
          seconds: 2,
        })),
      },
    },
  ],
};

/**
 * The request isn't looked at, so whichever clip is asked for, the same file is sent. Its path
 * starts from this module, which makes the working directory irrelevant.
 */
export const motionClips: Reply = async (response) => {
  const file = new URL("../../resources/mannequin/mannequin.glb", import.meta.url);
  response.writeHead(200, { "Content-Type": "model/gltf-binary" }).end(await readFile(file));
};
