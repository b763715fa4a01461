import { readdirSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { defineConfig, type Plugin } from "vite";

const PROJECT = import.meta.dirname;
const WORKERS = join(PROJECT, "src/workers");

/**
 * The packages that every start loads, and which consist of scripts only. All others are loaded from their own folders:
 * they are native, read files beside themselves, or are first used later.
 */
const BUILT_IN_PACKAGES = ["croner", "immer", "puppeteer-core", "zod"];

/** Builds the main part and each worker script; what they import lazily gets files of its own. */
export default defineConfig({
  plugins: [keepSourcePaths()],
  ssr: { noExternal: BUILT_IN_PACKAGES },
  build: {
    ssr: true,
    outDir: "dist/main",
    target: "node24",
    // Names stay as they are, also those of errors that others look for, and a stack trace in a log can be read.
    minify: false,
    sourcemap: true,
    copyPublicDir: false,
    rolldownOptions: {
      input: [join(PROJECT, "src/main/main.ts"), ...workerScripts()],
      // All in one folder, as `keepSourcePaths` expects.
      output: {
        entryFileNames: "[name].js",
        chunkFileNames: "[name].[hash].js",
        comments: false,
        keepNames: true,
      },
    },
  },
});

function workerScripts(): string[] {
  return readdirSync(WORKERS)
    .filter((name) => name.endsWith(".ts") && !name.endsWith(".test.ts"))
    .map((name) => join(WORKERS, name));
}

/** What a module finds by its own place, it finds there also when it was built. */
function keepSourcePaths(): Plugin {
  return {
    name: "keep-source-paths",
    transform: {
      filter: { id: /\/(?:src|shared)\/.*\.ts$/, code: /import\.meta\.(?:url|dirname|filename)\b/ },
      handler(code, id) {
        const file = relative(join(PROJECT, "dist/main"), id).replaceAll(sep, "/");
        const path = (to: string) =>
          `process.getBuiltinModule("node:path").resolve(import.meta.dirname, ${JSON.stringify(to)})`;
        return {
          code: code
            .replace(/import\.meta\.dirname\b/g, () => path(dirname(file)))
            .replace(/import\.meta\.filename\b/g, () => path(file))
            .replace(/import\.meta\.url\b/g, `new URL(${JSON.stringify(file)}, import.meta.url).href`),
          map: null,
        };
      },
    },
  };
}
