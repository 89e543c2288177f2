import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const root = fileURLToPath(new URL(".", import.meta.url));

/**
 * Two kinds of build: `vite build` makes the window's page, `vite build --ssr` a program for Node, such as the main
 * process. A program is a few files with its packages inside, since hundreds of small ones are slow to start.
 */
export default defineConfig(({ isSsrBuild }) =>
  isSsrBuild
    ? {
        root,
        publicDir: false,
        // These have programs of their own beside them, which they look for in their package.
        ssr: { noExternal: true, external: ["@napi-rs/keyring", "open", "sharp", "trash"] },
        build: {
          emptyOutDir: true,
          target: "node20",
          sourcemap: true,
          rollupOptions: { output: { chunkFileNames: "[name]-[hash].js" } }, // beside the programs: code looks around itself
        },
      }
    : {
        root: `${root}/src/renderer`,
        publicDir: false,
        plugins: [react()],
        build: {
          outDir: `${root}/build/page`,
          emptyOutDir: true,
          target: "chrome120",
          sourcemap: true,
          chunkSizeWarningLimit: 2000, // it is loaded from this computer
        },
      },
);
