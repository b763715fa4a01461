import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { KnipConfig } from "knip";

/** What is started by itself. All other files are there because one of these leads to them. */
const STARTED = [
  "src/main/main.ts",
  ...listNamedWorkers(),
  "src/mcp-bridge/main.ts",
  "src/mcp-bridge/vite.config.ts",
  "src/renderer/main_window/main.ts",
  // Called by the programs in `src/main/external`, whose names have no ending.
  "src/main/features/import-v2/plugins/imessage/enrichment/helpers/*.ts",
];

/**
 * Nothing in the application calls these. What each is kept for stands at its head; whoever calls it takes it off the list.
 */
const KEPT_FILES = [
  "src/main/core/event-bus/observers/stream-console-observer.ts",
  "src/main/database/queries/count-fts.ts",
  "src/main/database/queries/search-fts.ts",
  "src/main/database/vault/vault-full-text.ts",
  "src/main/features/import-v2/packages/history/verify-link.ts",
  "src/main/features/import-v2/plugins/evernote/enex/enex-parser.ts",
  "src/main/interfaces/SubSystem/channel-config/event-channel-config-builder.ts",
  "src/main/services/agent/engine/agent-stream-emitter.ts",
  "src/main/services/agent/engine/steps/build-tool-step-context.ts",
  "src/main/services/agent/schema-registry/schema-registry.ts",
  "src/main/services/agent/tools/tool-registry.ts",
  "src/main/services/agent/workflows/language-model-resolver.ts",
  "src/main/services/data-grid/queries/describe-worker-failure.ts",
  "src/main/services/export/rendering/planning/render-blocks-to-markdown.ts",
  "src/main/window/handlers/registry/get-handler-registry.ts",
  "src/main/window/inventory/get-folder-inventory.ts",
  "src/renderer/main_window/charts/hsl-to-rgb.ts",
  "src/workers/db-write-worker.ts",
  "src/workers/embed-persist-worker.ts",
  "src/workers/llm-worker.ts",
  "src/workers/parse-worker.ts",
  "src/workers/plugin-worker.ts",
];

const gone = KEPT_FILES.filter((path) => !existsSync(path));
if (gone.length > 0) throw new Error(`Take off the list here what is gone: ${gone.join(", ")}`);

export default {
  entry: [...STARTED, ...KEPT_FILES].map((path) => `${path}!`),
  project: ["src/**/*.{ts,tsx}!", "shared/**/*.ts!", "!**/*.test.{ts,tsx}!", "!**/testing/**!"],
  ignoreExportsUsedInFile: true,
  // What a single export is kept for stands behind this tag. It has to go when the export is used.
  tags: ["-uncalled"],
  include: ["files", "exports", "dependencies", "unlisted", "unresolved"],
} satisfies KnipConfig;

/** The scripts of threads and processes are not imported, but started by their names. */
function listNamedWorkers(): string[] {
  const code = ["src/main", "src/workers"]
    .flatMap((folder) => readdirSync(folder, { recursive: true }).map((path) => join(folder, String(path))))
    .filter((path) => path.endsWith(".ts") && !path.endsWith(".test.ts"))
    .map((path) => readFileSync(path, "utf8"))
    .join("\n");
  return readdirSync("src/workers")
    .filter((name) => !name.endsWith(".test.ts") && code.includes(`"${name.replace(/\.ts$/, "")}`))
    .map((name) => `src/workers/${name}`);
}
