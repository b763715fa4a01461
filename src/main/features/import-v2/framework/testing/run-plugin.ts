import { statSync } from "node:fs";
import type { ImportSource } from "../../../../../../shared/imports/import-input.ts";
import { WorkerFsApi } from "../../../../filesystem/worker/worker-fs-api.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { AbstractBasePlugin } from "../abstract-base-plugin.ts";
import { CancellationToken } from "../cancellation-token.ts";
import type { NewStateRow } from "../new-state-row.ts";
import type { PluginContext, PluginInput, PluginWarning, UnreadReport } from "../plugin-context.ts";
import { toTempDbBlock } from "../to-temp-db-block.ts";
import { openTempDatabase } from "./open-temp-database.ts";

/** The context of an import that may read this folder, with what it logged, warned of and could not read. */
export async function createPluginContext(folder: string) {
  const logs: string[] = [];
  const warnings: PluginWarning[] = [];
  const unread: UnreadReport[] = [];
  const log = (message: string) => logs.push(message);
  const tempDir = tempFolder();
  const executionContext = {
    userId: "ann",
    vaultId: "vault",
    vaultPath: "",
    dbPath: "",
    tempDir,
    readablePaths: [folder, tempDir],
    writablePaths: [tempDir],
    importSourcePath: "",
    externalResourcesPath: "",
  };
  const context: PluginContext = {
    fsApi: new WorkerFsApi({ executionContext }),
    tempDb: await openTempDatabase(),
    cancellationToken: new CancellationToken(),
    logger: { debug() {}, info() {}, warn: log, error: log },
    emitProgress() {},
    pushWarning: (warning) => warnings.push(warning),
    reportUnread: (report) => unread.push(report),
  };
  return { context, logs, warnings, unread };
}

export function pluginInput(path: string): PluginInput {
  const source: Partial<ImportSource> = { type: statSync(path).isDirectory() ? "directory" : "file", path };
  return { importInput: { source } } as PluginInput;
}

/** Has a plugin import a file or folder, without a vault, and gives the blocks by their names. */
export async function runPlugin(
  plugin: Pick<AbstractBasePlugin, "execute">,
  path: string,
  context: PluginContext,
) {
  const result = await plugin.execute(pluginInput(path), context);
  await context.tempDb.insertNewStateBlocksBatch(result.blocks.map(toTempDbBlock));
  const rows = context.tempDb.all<NewStateRow>("SELECT * FROM new_state ORDER BY id");
  // biome-ignore lint/suspicious/noExplicitAny: tests look deep into metadata.
  const blocks = rows.map((row) => ({ ...row, metadata: JSON.parse(row.metadata) as any }));
  return { result, blocks, find: (uid: string) => blocks.find(({ source_uid }) => source_uid === uid) };
}
