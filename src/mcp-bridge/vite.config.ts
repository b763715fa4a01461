import { join } from "node:path";
import { defineConfig } from "vite";

/** One file without any package, which starts within milliseconds. */
export default defineConfig({
  root: import.meta.dirname,
  build: {
    ssr: true,
    target: "node24",
    minify: false,
    copyPublicDir: false,
    rolldownOptions: {
      input: join(import.meta.dirname, "main.ts"),
      output: { format: "cjs", entryFileNames: "mcp-bridge.cjs", comments: false, codeSplitting: false },
    },
  },
});
