import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/**
 * Two builds: `vite build` makes the window's page, `vite build --ssr` the main process. The main process is one
 * file with its packages inside, since hundreds of small files are what makes a program slow to start.
 */
export default defineConfig(({ isSsrBuild }) =>
  isSsrBuild
    ? {
        publicDir: false,
        ssr: { noExternal: true, external: ["@napi-rs/keyring"] },
        build: {
          outDir: "build/main",
          emptyOutDir: true,
          target: "node20",
          ssr: true,
          rollupOptions: {
            input: { main: "src/main/app/main.ts", browser: "src/main/desktop/browser.ts" },
          },
          sourcemap: true,
        },
      }
    : {
        root: "src/renderer",
        base: "/",
        publicDir: false,
        plugins: [react()],
        build: { outDir: "../../build/page", emptyOutDir: true, target: "chrome120", sourcemap: true },
      },
);
