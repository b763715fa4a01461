import { resolve } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const PAGES = resolve(import.meta.dirname, "src/renderer");

export default defineConfig({
  root: PAGES,
  // Pages are addressed by their file's path, so their assets are found beside them.
  base: "./",
  plugins: [react(), tailwindcss()],
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    // Large parts are fetched when they are first shown.
    chunkSizeWarningLimit: 4_000,
    // The page's first paint would wait for all files that are announced before its style sheet.
    modulePreload: { resolveDependencies: (_, files, { hostType }) => (hostType === "html" ? [] : files) },
    rolldownOptions: {
      input: {
        main_window: resolve(PAGES, "main_window/index.html"),
        migration: resolve(PAGES, "migration/migration-progress.html"),
      },
    },
  },
});
