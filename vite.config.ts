import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  root: "src/renderer",
  // Pages are addressed by their file's path, so their assets are found beside them.
  base: "./",
  plugins: [react(), tailwindcss()],
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    rolldownOptions: {
      input: {
        main_window: "src/renderer/main_window/index.html",
        migration: "src/renderer/migration/migration-progress.html",
      },
    },
  },
});
