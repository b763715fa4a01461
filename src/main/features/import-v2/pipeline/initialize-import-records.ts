import { basename } from "node:path";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { createEventRecord } from "../../../database/vault/events/event-writers.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { WorkerDbTransaction } from "../../../database/worker/worker-db-transaction.ts";
import { createRawDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { beginLocalAiSync } from "../plugins/local-ai/sync/begin-sync.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { deriveSourcePlace } from "../shared/derive-datastore-source-uri.ts";
import { beginsClosed } from "./begins-closed.ts";
import { persistReadwiseIntakeMetadata } from "./datastore-import-metadata.ts";
import { hasOtherSettings } from "./kept-settings.ts";
import { nextEventSequence } from "./next-event-sequence.ts";
import { recoverInterruptedRun } from "./recover-interrupted-run.ts";
import { keepRecoverySource } from "./recovery-source.ts";

interface TargetDatastore {
  readonly id: number;
  readonly guid: string;
  readonly name: string;
  readonly datasourceId: number;
  readonly status: string;
}

/** Gives an import its rows in the vault, and tells the stages of them. */
export async function initializeImportRecords(
  context: PipelineContext,
  vault: WorkerDbClient,
): Promise<void> {
  const { input, importId, executionContext } = context;
  const datasourceName = DATASOURCE_ALIASES.get(input.datasourceName) ?? input.datasourceName;
  const isReparse = input.forceReparse === true;
  const localAiSync = isReparse ? undefined : beginLocalAiSync(context, vault, datasourceName);
  if (input.datastoreId) await recoverInterruptedRun(context, vault, input.datastoreId);
  const datastore =
    isReparse || input.datastoreId
      ? findDatastore(vault, input.datastoreId)
      : createDatastore(vault, context, datasourceName);
  if (!isReparse) {
    persistReadwiseIntakeMetadata(vault, input, datastore.id);
    const metadata = createRawDatastoreMetadataKv(vault.raw);
    context.setRef("hasOtherSettings", hasOtherSettings(metadata, datastore.id, input));
    localAiSync?.stamp(datastore.id);
  }
  // The repetition of a first import that was interrupted is a first import too.
  const eventType = isReparse ? "reparse" : datastore.status === "pending" ? "import" : "update";
  const eventSequence = await nextEventSequence(vault, executionContext.vaultPath, datastore.guid);

  context.setRef("datasourceId", datastore.datasourceId);
  context.setRef("datasourceName", datasourceName);
  context.setRef("datastoreId", datastore.id);
  context.setRef("datastoreGuid", datastore.guid);
  context.setRef("datastoreName", datastore.name);
  // The history of the datastore finds by it what else is known of the import.
  context.setRef("eventId", await createEventRecord(vault, eventType, importId));
  context.setRef("eventType", eventType);
  context.setRef("eventSequence", eventSequence);
  context.setRef("isReparseMode", isReparse);
}

function findDatastore(vault: WorkerDbClient, guid: string | undefined): TargetDatastore {
  const sql =
    "SELECT _id AS id, guid, name, datasource AS datasourceId, status FROM datastore WHERE guid = ?";
  const [row] = vault.executeSync(sql, [guid ?? null]).rows;
  if (!row) throw new ImportError(ImportErrorCode.INVALID_INPUT, `Datastore not found: ${guid}`);
  return row as unknown as TargetDatastore;
}

/** The datastore bears the id of its first import, by which the application knows it from the start. */
function createDatastore(
  vault: WorkerDbClient,
  { importId: guid, input, executionContext }: PipelineContext,
  datasourceName: string,
): TargetDatastore {
  const { datastoreName: name, datastoreDescription } = input;
  const sourceUri = deriveSourcePlace(input);
  const aiAccess = beginsClosed(vault, datasourceName, input) ? "denied" : "allowed";
  const status = "pending";
  const now = Date.now();
  return vault.transactionSync((transaction) => {
    const datasourceId = getOrCreateDatasource(transaction, datasourceName, now);
    const { lastInsertRowid } = transaction.execute(
      `INSERT INTO datastore
         (guid, name, description, status, ctime, mtime, datasource, source_domain, source_uri, ai_access)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [guid, name, datastoreDescription, status, now, now, datasourceId, datasourceName, sourceUri, aiAccess],
    );
    const id = Number(lastInsertRowid);
    keepRecoverySource(createRawDatastoreMetadataKv(vault.raw), id, {
      source: lastingSourceOf(input, executionContext.givenSource),
      pluginConfig: input.pluginConfig,
      leftOut: input.metadata?.leftOut,
    });
    return { id, guid, name, datasourceId, status };
  });
}

/** What was unpacked for the import alone is unpacked again when that is repeated. */
function lastingSourceOf({ source, metadata }: ImportInput, givenSource = source): ImportInput["source"] {
  const path = metadata?.originalSourceUri;
  return path ? { type: "file", path, name: basename(path), size: 0 } : givenSource;
}

function getOrCreateDatasource(transaction: WorkerDbTransaction, name: string, now: number): number {
  transaction.execute(
    "INSERT INTO datasource (name, ctime, mtime) VALUES (?, ?, ?) ON CONFLICT (name) DO NOTHING",
    [name, now, now],
  );
  return transaction.execute("SELECT _id FROM datasource WHERE name = ?", [name]).rows[0]!._id as number;
}
