/*
 * Searches the game art library and turns its pictures into style references. Both tools load the
 * library through one helper that throws when there is none, so neither has to handle a missing
 * one. A search answers with text and a picture sheet that share one numbering, and the second
 * tool takes ids and uploads their pictures one after another, to the whole game's style or to one
 * object's.
 */
import { toolError, toolOk } from "../../shared/tools/tool.ts";
import { counted } from "../../shared/words.ts";
import { type Library, library, libraryDir, libraryOverview } from "../art/library/library.ts";
import { librarySheet, referencePicture } from "../art/library/library-pictures.ts";
import { describeHit, searchLibrary } from "../art/library/search.ts";
import { upload } from "../art/objects/uploads.ts";
import { artHost } from "../art/road/art-host.ts";
import { objectOf } from "./call/find-object.ts";
import type { ToolHandlers } from "./handler.ts";
import { writeRender } from "./object-pictures.ts";

/** The most pictures that one call makes references. */
const MOST_USED = 8;
const SHEET_MAX = 1600;

export const LIBRARY_HANDLERS: Pick<ToolHandlers, "search_library" | "use_library_images"> = {
  async search_library({ query: asked = "", game, category, limit }, call) {
    const found = await theLibrary();
    const query = asked.trim();
    // A limit alone doesn't make a search: without a query, game or category the reply describes
    // the library. An empty library has no first game, so the sample line is blank and the filter
    // drops it.
    if (!query && !game && !category) {
      const [example] = found.games;
      const counts = `${counted(found.games.length, "game")}, ${found.entries.length.toLocaleString("en-US")} pictures and animations`;
      const sample = example ? `Search it with a query, e.g. "${example.title} jump poses".` : "";
      return toolOk([`The game art library: ${counts}.`, libraryOverview(found), sample].filter(Boolean).join("\n"));
    }
    const hits = searchLibrary(found, query, { game, category, limit });
    const about = query || category || game;
    if (hits.length === 0) {
      return toolOk(`Nothing in the library matches "${about}". Try other words, or no query for what's in it.`);
    }
    // The sheet and the lines below are built from the same hits in the same order. Sorting or
    // filtering one without the other would make the numbers point at the wrong pictures.
    const sheet = await librarySheet(call.deps.pictures, found, hits);
    // The time in the name gives a later search its own file, so it doesn't write over an earlier
    // sheet.
    const path = await writeRender(call.game, `library-${Date.now().toString(36)}.png`, sheet);
    const lines = [
      `${hits.length} from the library, numbered as on the sheet:`,
      ...hits.map((hit, position) => describeHit(found, hit, position)),
      "use_library_images makes the ones that fit style references.",
    ];
    return {
      ...toolOk(lines.join("\n")),
      images: [{ path, label: `"${about}" in the library`, pixel: false, max: SHEET_MAX }],
    };
  },

  async use_library_images({ ids, objectId }, { deps, game }) {
    const found = await theLibrary();
    const object = objectId ? objectOf(game.design, objectId) : undefined;
    const names: string[] = [];
    const missing: string[] = [];
    for (const id of ids.slice(0, MOST_USED)) {
      // A lookup that throws is treated like an id that isn't there: it is noted as missing and
      // the loop goes on to the next.
      const picture = await referencePicture(deps.pictures, found, id).catch(() => null);
      if (!picture) {
        missing.push(id);
        continue;
      }
      const target = object ? { objectStyle: object.id } : ({ style: true } as const);
      const kept = await upload(artHost(game), picture.png, target);
      // A failed upload ends the call, unlike a missing picture. Earlier ones stay added, so the
      // error names them: if the third fails it reads "Added A, B. Then: …".
      if (!kept.ok) return toolError(names.length > 0 ? `Added ${names.join(", ")}. Then: ${kept.error}` : kept.error);
      names.push(picture.entry.name);
    }
    // An upload failure has already returned by now, so no names means that not one id led to a
    // picture.
    if (names.length === 0) {
      return toolError(`None of those are in the library: ${missing.join(", ")}. search_library gives ids.`);
    }
    const references = counted(names.length, "style reference");
    const whose = object ? `${object.name}'s own style` : "the game's style";
    const gone = missing.length > 0 ? ` Not found: ${missing.join(", ")}.` : "";
    return toolOk(
      `Added ${references} from the library to ${whose}: ${names.join(", ")}.${gone} The art drawn next follows them.`,
    );
  },
};

async function theLibrary(): Promise<Library> {
  const found = await library();
  // Throwing here lets both handlers use the result without a check; the message names the folder
  // that was looked in.
  if (!found) {
    throw new Error(`There's no game art library on this computer (Plumora looks for it in ${libraryDir()}).`);
  }
  return found;
}
