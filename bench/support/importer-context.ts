/*
 * Puts together the context that a plugin's execute receives, with file access for one folder and
 * the caller's own function as the receiver of blocks. Debug and info messages, progress and the
 * plugin's warnings are dropped, while the logger's warnings and errors reach the console.
 */
import { join } from "node:path";
import { CancellationToken } from "../../src/main/features/import-v2/framework/cancellation-token.ts";
import type { PluginContext } from "../../src/main/features/import-v2/framework/plugin-context.ts";
import type { TempDatabase } from "../../src/main/features/import-v2/framework/temp-database.ts";
import { WorkerFsApi } from "../../src/main/filesystem/worker/worker-fs-api.ts";

/** What an importer works with. It may read the folder, and hands its blocks to the benchmark. */
export function createImporterContext(
  folder: string,
  insertNewStateBlocksBatch: TempDatabase["insertNewStateBlocksBatch"],
): PluginContext {
  const ignore = () => {};
  const executionContext = {
    userId: "",
    vaultId: "",
    vaultPath: "",
    dbPath: "",
    tempDir: join(folder, "temporary"),
    readablePaths: [folder],
    writablePaths: [folder],
    importSourcePath: "",
    externalResourcesPath: "",
  };
  // The tempDb has this single method. A caller whose plugin needs more of it spreads this object
  // and puts its own tempDb over it, as benchImporter does.
  return {
    fsApi: new WorkerFsApi({ executionContext }),
    tempDb: { insertNewStateBlocksBatch } as TempDatabase,
    cancellationToken: new CancellationToken(),
    logger: { debug: ignore, info: ignore, warn: console.warn, error: console.error },
    emitProgress: ignore,
    pushWarning: ignore,
    reportUnread: ignore,
  };
}
