import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/**
 * Two kinds of build: `vite build` makes the window's page, `vite build --ssr` a program for Node, such as the main
 * process. A program is a few files with its packages inside, since hundreds of small ones are slow to start.
 */
export default defineConfig(({ isSsrBuild }) =>
  isSsrBuild
    ? {
        publicDir: false,
        ssr: { noExternal: true, external: ["@napi-rs/keyring"] },
        build: { emptyOutDir: true, target: "node20", sourcemap: true },
      }
    : {
        root: "src/renderer",
        publicDir: false,
        plugins: [react()],
        build: { outDir: "../../build/page", emptyOutDir: true, target: "chrome120", sourcemap: true },
      },
);
