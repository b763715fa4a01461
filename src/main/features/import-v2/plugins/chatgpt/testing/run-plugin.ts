/*
 * Runs the whole ChatGPT plugin in tests, on real files and with a temporary database. A test
 * first creates a context for its folder and then hands it to `importExport`, which executes the
 * plugin and reads the resulting blocks back from that context's database. Logs and warnings
 * gather in arrays that the test holds from the start.
 */
import { statSync } from "node:fs";
import type { ImportSource } from "../../../../../../../shared/imports/import-input.ts";
import { WorkerFsApi } from "../../../../../filesystem/worker/worker-fs-api.ts";
import { CancellationToken } from "../../../framework/cancellation-token.ts";
import type { NewStateRow } from "../../../framework/new-state-row.ts";
import type { PluginContext, PluginInput, PluginWarning } from "../../../framework/plugin-context.ts";
import { openTempDatabase } from "../../../framework/testing/open-temp-database.ts";
import { ChatGPTPluginV2 } from "../chatgpt-plugin-v2.ts";

/** The context of an import that may read this folder, with the warnings and errors that it logged. */
export async function createPluginContext(folder: string) {
  // Returned as live arrays: they fill up while the import runs, so look at them after it.
  const logs: string[] = [];
  const warnings: PluginWarning[] = [];
  // Shared by `warn` and `error`, so an entry doesn't tell which of them it came from. Debug and
  // info messages are dropped.
  const log = (message: string) => logs.push(message);
  const executionContext = {
    ...{ userId: "ann", vaultId: "vault", vaultPath: "", dbPath: "", tempDir: "" },
    ...{ readablePaths: [folder], writablePaths: [], importSourcePath: "", externalResourcesPath: "" },
  };
  // `knownBlocks` is left out, so the plugin sees no blocks of an earlier import.
  const context: PluginContext = {
    fsApi: new WorkerFsApi({ executionContext }),
    tempDb: await openTempDatabase(),
    cancellationToken: new CancellationToken(),
    logger: { debug() {}, info() {}, warn: log, error: log },
    emitProgress() {},
    pushWarning: (warning) => warnings.push(warning),
  };
  return { context, logs, warnings };
}

export function pluginInput(path: string): PluginInput {
  // `statSync` throws if nothing is at the path, so the export must be written first.
  const source: Partial<ImportSource> = { type: statSync(path).isDirectory() ? "directory" : "file", path };
  return { importInput: { source } } as PluginInput;
}

/** Imports an export, and gives its blocks by their ids. */
export async function importExport(path: string, context: PluginContext) {
  const result = await new ChatGPTPluginV2().execute(pluginInput(path), context);
  // Takes the whole table, not just the rows of this run. Sorting by id keeps the order stable.
  const rows = context.tempDb.all<NewStateRow>("SELECT * FROM new_state ORDER BY id");
  // biome-ignore lint/suspicious/noExplicitAny: tests look deep into metadata.
  const blocks = rows.map((row) => ({ ...row, metadata: JSON.parse(row.metadata) as any }));
  // Looks for the id from the source, not the row's own, and gives undefined if there is none.
  return { result, blocks, find: (uid: string) => blocks.find(({ source_uid }) => source_uid === uid) };
}
