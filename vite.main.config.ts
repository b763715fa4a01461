import { readdirSync, readFileSync } from "node:fs";
import { isBuiltin } from "node:module";
import { dirname, join, relative, sep } from "node:path";
import { defineConfig, type Plugin } from "vite";

const PROJECT = import.meta.dirname;
const WORKERS = join(PROJECT, "src/workers");

/**
 * The packages that every start loads, and which consist of scripts only: finding and reading their many files would take
 * longer than running them. All others are loaded from their own folders: they are native, read files beside themselves,
 * or are first used later.
 */
const BUILT_IN_PACKAGES = withDependencies([
  "croner",
  "immer",
  "kysely",
  "puppeteer-core",
  "winston",
  "winston-daily-rotate-file",
  "zod",
]);

/** What starts together lies in one file, however many others use parts of it later. */
const LOADED_TOGETHER = [
  { name: "launch", test: /start-application\.ts$/, priority: 2 },
  { name: "browser-driver", test: /\/(?:Puppeteer|PipeTransport)\.js$/, priority: 1 },
  { name: "application", test: /initialize-application\.ts$/ },
];

/**
 * Builds the main part, or in the mode "workers" the worker scripts. What they import lazily gets files of its own. Built
 * at once, they would share hundreds of small files, all of which the start had to read.
 */
export default defineConfig(({ mode }) => ({
  plugins: [keepSourcePaths(), writeInAscii(), ...(mode === "workers" ? [] : [listLoadedAtStart()])],
  ssr: {
    noExternal: BUILT_IN_PACKAGES,
    // Of each package the entry that Node itself takes: one written for bundlers doesn't fit those that require it.
    resolve: { mainFields: ["main"] },
  },
  build: {
    ssr: true,
    outDir: mode === "workers" ? "dist/workers" : "dist/main",
    target: "node24",
    // Names stay as they are, also those of errors that others look for, and a stack trace in a log can be read.
    minify: false,
    sourcemap: true,
    copyPublicDir: false,
    rolldownOptions: {
      input: mode === "workers" ? workerScripts() : join(PROJECT, "src/main/main.ts"),
      // All in one folder, as `keepSourcePaths` expects.
      output: {
        entryFileNames: "[name].js",
        chunkFileNames: "[name].[hash].js",
        comments: false,
        keepNames: true,
        codeSplitting: mode === "workers" || { groups: LOADED_TOGETHER },
      },
    },
  },
}));

function withDependencies(packages: readonly string[]): string[] {
  const found = new Set(packages);
  for (const name of found) {
    const description = join(PROJECT, "node_modules", name, "package.json");
    const { dependencies = {} } = JSON.parse(readFileSync(description, "utf8"));
    for (const dependency of Object.keys(dependencies)) found.add(dependency);
  }
  return [...found];
}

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

/**
 * A single other character makes Node hold all of a file at two bytes each, and take longer to read it. Strings, patterns
 * and names mean the same with an escape; what `String.raw` holds does only as the source of a pattern.
 */
function writeInAscii(): Plugin {
  const escapeUnit = (unit: string) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`;
  return {
    name: "write-in-ascii",
    generateBundle(_options, bundle) {
      for (const chunk of Object.values(bundle)) {
        if (chunk.type !== "chunk") continue;
        // A backslash goes with what follows it, or it would escape that of the new escape.
        chunk.code = chunk.code.replace(/\\?(\P{ASCII})|\\./gsu, (found, other?: string) =>
          other ? other.split("").map(escapeUnit).join("") : found,
        );
      }
    },
  };
}

/** Writes down what every start loads, for a test that names new packages and for the benchmark of the start. */
function listLoadedAtStart(): Plugin {
  return {
    name: "list-loaded-at-start",
    generateBundle(_options, bundle) {
      const names = ["main", ...LOADED_TOGETHER.map(({ name }) => name)];
      const chunks = Object.values(bundle).filter(
        (each) => each.type === "chunk" && names.includes(each.name),
      );
      const packages = new Set<string>();
      const bytes: Record<string, number> = {};
      for (const chunk of chunks) {
        if (chunk.type !== "chunk") continue;
        for (const name of chunk.imports) if (!bundle[name] && !isBuiltin(name)) packages.add(name);
        for (const [id, { renderedLength }] of Object.entries(chunk.modules)) {
          const ofPackage = /.*\/node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id)?.[1];
          if (ofPackage && renderedLength > 0) packages.add(ofPackage);
          const part = ofPackage ?? relative(PROJECT, id).split(sep).slice(0, 4).join("/");
          bytes[part] = (bytes[part] ?? 0) + renderedLength;
        }
      }
      const source = JSON.stringify({ packages: [...packages].sort(), bytes }, null, 2);
      this.emitFile({ type: "asset", fileName: "loaded-at-start.json", source });
    },
  };
}
