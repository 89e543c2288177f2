/** The parts of the window's page that `stage.ts` shows, built once for all tests of a run, when the first asks for one. */
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, sep } from "node:path";
import { build, type Rolldown } from "vite";
import type { TestProject } from "vitest/node";

/** Vitest calls this before the tests. */
export async function setup(project: TestProject): Promise<void> {
  // Kept as a promise, so that requests which come during a build wait for that same one. A build
  // that failed is kept too: each request answers 500 until a rerun clears it.
  let built: Promise<Files> | undefined;
  project.onTestsRerun(() => {
    built = undefined; // something has changed
  });
  const server = createServer(async (request, response) => {
    try {
      built ??= buildPages();
      const files = await built;
      // `/?rig/testing/rig-stage.tsx` gives an empty name and a module, which asks for the page
      // around it. `/rig/testing/rig-stage.tsx` gives only a name, which asks for the built file.
      const [name = "", module] = decodeURI(request.url ?? "")
        .slice(1)
        .split("?");
      if (module) return void response.setHeader("content-type", "text/html").end(emptyPage(files, module));
      const content = files.get(name);
      if (!content) return void response.writeHead(404).end();
      response.setHeader("content-type", TYPES[extname(name)] ?? "application/octet-stream");
      response.end(content.type === "chunk" ? content.code : content.source);
    } catch (error) {
      response.writeHead(500).end(`${error}`);
    }
  });
  // Port 0 lets the system choose a free one, and `unref` keeps the server from holding the
  // process open after the tests.
  server.listen(0, "127.0.0.1").unref();
  await once(server, "listening");
  process.env.STAGE_PAGES = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

type Files = Map<string, Rolldown.OutputChunk | Rolldown.OutputAsset>;

/**
 * Built entries keep their source names, so `.ts` and `.tsx` hold JavaScript here. A browser
 * refuses to import a module under another type.
 */
const TYPES: Record<string, string> = {
  ".css": "text/css",
  ".js": "text/javascript",
  ".ts": "text/javascript",
  ".tsx": "text/javascript",
};

/** Each module keeps the name that it has in the source. */
async function buildPages(): Promise<Files> {
  const source = join("src", "renderer");
  // The names use slashes on every system, since they become addresses. The pattern wants a folder
  // above `testing`: `rig/testing/rig-stage.tsx` passes, `testing/rig-stage.tsx` doesn't.
  const modules = readdirSync(source, { recursive: true })
    .map((path) => `${path}`.replaceAll(sep, "/"))
    .filter((path) => /\/testing\/[^/]+-(stage|show)\.tsx?$/.test(path));
  const { output } = (await build({
    logLevel: "warn",
    build: {
      write: false,
      minify: false,
      sourcemap: false,
      rolldownOptions: {
        input: Object.fromEntries(modules.map((path) => [path, join(process.cwd(), source, path)])),
        preserveEntrySignatures: "strict",
        output: { entryFileNames: "[name]" },
      },
    },
  })) as Rolldown.RolldownOutput;
  return new Map(output.map((file) => [file.fileName, file]));
}

/** A page with a module's styles, as they come with it in the window. */
function emptyPage(files: Files, module: string): string {
  const seen = new Set<string>();
  const styles = new Set<string>();
  const add = (name: string) => {
    const file = files.get(name);
    // Ends the walk at modules that import each other, and at names that are no chunk of this
    // build.
    if (seen.has(name) || file?.type !== "chunk") return;
    seen.add(name);
    // Imports go first, so a module's own styles are linked after those it builds on and win where
    // both are equally specific.
    for (const other of file.imports) add(other);
    for (const style of file.viteMetadata?.importedCss ?? []) styles.add(style);
  };
  add(module);
  const links = [...styles].map((style) => `<link rel="stylesheet" href="/${style}">`);
  return `<!doctype html><html lang="en"><title>An empty page</title>${links.join("")}</html>`;
}
