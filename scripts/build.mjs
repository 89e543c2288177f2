// Builds the studio, its page and its programs, into the folder that is named: node scripts/build.mjs build/new
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const configFile = join(root, "vite.config.ts");

const PROGRAMS = ["src/main/app/main.ts", "src/main/desktop/browser.ts", "src/worker/pictures.ts"];

async function buildStudio(folder) {
  const { build } = await import("vite");
  await build({ configFile, logLevel: "warn", build: { outDir: join(folder, "page") } });
  await buildPrograms(PROGRAMS, join(folder, "main"));
}

/** Builds TypeScript files into programs for Node. */
export async function buildPrograms(files, outDir) {
  const { build } = await import("vite");
  const rollupOptions = { input: files.map((file) => join(root, file)) };
  await build({ configFile, logLevel: "warn", build: { ssr: true, outDir, emptyOutDir: false, rollupOptions } });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await buildStudio(process.argv[2]).catch((error) => {
    console.error(error.message);
    process.exit(1);
  });
}
