import { existsSync } from "node:fs";
import type { KnipConfig } from "knip";

/** What is started by itself. All other files are there because one of these leads to them. */
const STARTED = [
  "src/main/main.ts",
  "src/workers/*.ts",
  "src/mcp-bridge/*.ts",
  "src/renderer/main_window/main.tsx",
  // Called by the programs in `src/main/external`, whose names have no ending.
  "src/main/features/import-v2/plugins/imessage/enrichment/helpers/*.ts",
];

/** Files that nothing in the application calls, and what they are kept for. Whoever calls one takes it off this list. */
const KEPT_FILES: Readonly<Record<string, string>> = {
  "src/main/core/event-bus/observers/stream-console-observer.ts":
    "Developers attach it to the bus, to follow the calls of models in the terminal.",
  "src/main/database/queries/count-fts.ts": "As `search-fts.ts`, which finds what it counts.",
  "src/main/database/queries/search-fts.ts":
    "Searches any full-text table within the rights and quotas of whoever asks. Those of blocks end in `find-texts.ts`.",
  "src/main/database/vault/vault-full-text.ts":
    "For vaults whose full-text index is missing or damaged. Migrations have statements of their own.",
  "src/main/features/import-v2/packages/history/verify-link.ts":
    "Verifies one event of a datastore. The regular pass goes from one to the next with a `ChainWalk`.",
  "src/main/features/import-v2/plugins/evernote/enex/enex-parser.ts":
    "For exports that are in memory already. The importer reads files of any size piece by piece.",
  "src/main/features/import-v2/shared/documents/import-markdown-document.ts":
    "For the next importer whose source has documents of Markdown with pictures.",
  "src/main/features/import-v2/shared/file-utils.ts": "The file operations of importers under short names.",
  "src/main/interfaces/SubSystem/channel-config/event-channel-config-builder.ts":
    "For subsystems that put their event channels together step by step. Ours write them down as they are.",
  "src/main/services/agent/engine/agent-stream-emitter.ts":
    "For runs outside of the engine, which have no publisher of their own.",
  "src/main/services/agent/engine/steps/build-tool-step-context.ts":
    "For a pipeline that works as a step of a run. Ours are jobs of their own.",
  "src/main/services/agent/schema-registry/schema-registry.ts":
    "Explains databases other than ours to a model that writes SQL, from a file that describes them.",
  "src/main/services/agent/tools/tool-registry.ts":
    "For tools of agents that are no actions. Ours are all actions.",
  "src/main/services/agent/workflows/language-model-resolver.ts":
    "For workflows that say what their model must be able to do, in the place of its name.",
  "src/main/services/data-grid/queries/describe-worker-failure.ts":
    "For lists of events that tell in one line why a worker has failed.",
  "src/main/services/export/rendering/planning/render-blocks-to-markdown.ts":
    "Writes blocks outside of an export. Exports write documents piece by piece, by templates.",
  "src/main/window/handlers/registry/get-handler-registry.ts":
    "For code of the main part that calls a handler by its name.",
  "src/main/window/inventory/get-folder-inventory.ts":
    "For trees too large for memory. Importers look through theirs in threads of their own.",
  "src/renderer/main_window/charts/hsl-to-rgb.ts":
    "For what draws on a canvas, which needs the theme's colors as numbers.",
};

const gone = Object.keys(KEPT_FILES).filter((path) => !existsSync(path));
if (gone.length > 0) throw new Error(`Take off the list here what is gone: ${gone.join(", ")}`);

export default {
  entry: [...STARTED, ...Object.keys(KEPT_FILES)].map((path) => `${path}!`),
  project: ["src/**/*.{ts,tsx}!", "shared/**/*.ts!", "!**/*.test.{ts,tsx}!", "!**/testing/**!"],
  ignoreExportsUsedInFile: true,
  // What a single export is kept for stands behind this tag. It has to go when the export is used.
  tags: ["-uncalled"],
  include: ["files", "exports", "dependencies", "unlisted", "unresolved"],
} satisfies KnipConfig;
