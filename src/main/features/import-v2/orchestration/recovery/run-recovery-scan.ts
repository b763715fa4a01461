import { setImmediate as nextTurn } from "node:timers/promises";
import { ImportRunEventType, ImportV2EventType } from "../../../../../../shared/channels/import.ts";
import type { ImportInterrupted } from "../../../../../../shared/imports/import-events.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readInThread } from "../../../../database/queries/read-in-thread.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { wait } from "../../../../libs/wait.ts";
import type { ActiveImport } from "../active-import.ts";
import { datastoreGuidOf } from "../datastore-guid-of.ts";
import type { PublishEvent } from "../import-announcer.ts";
import type { EndedImport } from "../interrupted-datastore.ts";
import type {
  RunningOperation,
  RunningOperationFilter,
  RunningOperations,
} from "./find-running-datastore-operations.ts";
import { RECOVERY_RETRY_CAP, readLastRetryImportIds, readRecoveryRetryCounts } from "./recovery-metadata.ts";

export interface RecoveryScanInput {
  readonly vaultId: string;
  readonly openVault: () => QueryConnection;
  readonly publish: PublishEvent;
  readonly logger: NamedLogger;
  /** What this process is importing. Asked right before the vault is: another import may start at any time. */
  readonly listActiveImports: () => readonly Pick<ActiveImport, "importId" | "input">[];
  /** What these have left is cleared away without a word: their end was told. */
  readonly findFailedImports: () => readonly EndedImport[];
  readonly readRunningDatastoreOperations: (filter: RunningOperationFilter) => RunningOperations;
}

export interface RecoveryScanResult {
  readonly examined: number;
  readonly interrupted: number;
  readonly ignored: number;
  readonly activeDatastoreOperationsExamined: number;
  readonly activeDatastoreOperationsInterrupted: number;
  readonly activeDatastoreOperationsIgnored: number;
  readonly durationMs: number;
}

interface PendingDatastore {
  readonly id: number;
  readonly guid: string;
  readonly name: string | null;
  readonly datasourceName: string | null;
  readonly source: string | null;
}

interface Tally {
  interrupted: number;
  ignored: number;
}

const SOURCE = "import-v2.recovery-scan";

/** As fast as the window and the history take it in. Thousands may have been waiting. */
const TOLD_AT_ONCE = 10;
const PAUSE_MS = 100;

/** For the history alone: what such an import has brought stands in the vault. */
const COMPLETION_EVENT = "import.completed";

const INTERRUPTED_OPERATIONS = {
  // One that had to wait, or was stopped before it had a datastore.
  import: { eventName: ImportRunEventType.IMPORT_FAILED, name: "Import" },
  update: { eventName: ImportRunEventType.UPDATE_FAILED, name: "Update" },
  reparse: { eventName: ImportRunEventType.REPARSE_FAILED, name: "Reparse" },
} as const;

/** Tells of the imports that an earlier run of the application left unfinished in a vault. Changes nothing there. */
export async function runRecoveryScan(input: RecoveryScanInput): Promise<RecoveryScanResult> {
  await nextTurn();
  const startedAt = performance.now();
  const datastores = { interrupted: 0, ignored: 0 };
  const operations = { interrupted: 0, ignored: 0 };
  const blockCounts = await countArrivedBlocks(input);
  const active = input.listActiveImports();
  const activeImportGuids = new Set(active.map(datastoreGuidOf));
  const activeImportIds = new Set(active.map(({ importId }) => importId));
  const vault = input.openVault();
  const pending = findPendingDatastores(vault);
  const failedGuids = new Set(input.findFailedImports().map(({ datastoreGuid }) => datastoreGuid));
  const interrupted = pending.filter(({ guid }) => !activeImportGuids.has(guid) && !failedGuids.has(guid));
  const toldImportIds = reportPendingDatastores(input, vault, interrupted, blockCounts, datastores);
  const isKnown = ({ correlation, datastoreGuid = "" }: RunningOperation) =>
    activeImportIds.has(correlation) ||
    activeImportGuids.has(datastoreGuid) ||
    toldImportIds.has(correlation);
  const examinedOperations = await reportRunningOperations(input, isKnown, operations);
  const durationMs = Math.round(performance.now() - startedAt);
  const summary = { examined: pending.length, ...datastores, durationMs };
  const { vaultId, publish } = input;
  publish(
    ImportV2EventType.RECOVERY_SCAN_COMPLETE,
    { vaultId, ...summary, timestamp: Date.now() },
    envelope(`recovery-scan:${vaultId}`),
  );
  return {
    ...summary,
    activeDatastoreOperationsExamined: examinedOperations,
    activeDatastoreOperationsInterrupted: operations.interrupted,
    activeDatastoreOperationsIgnored: operations.ignored,
  };
}

function findPendingDatastores(vault: QueryConnection): readonly PendingDatastore[] {
  return vault.all<PendingDatastore>(
    `SELECT _id AS id, guid, name, source_domain AS datasourceName, source_uri AS source
     FROM datastore WHERE status = 'pending'`,
  );
}

/** How much each interrupted import has brought into the vault, which can be millions of blocks. */
async function countArrivedBlocks({
  openVault,
  logger,
}: RecoveryScanInput): Promise<ReadonlyMap<number, number> | undefined> {
  try {
    const vault = openVault();
    if (findPendingDatastores(vault).length === 0) return undefined;
    const counts = await readInThread<{ datastore: number; blocks: number }>(
      vault,
      `SELECT datastore, COUNT(*) AS blocks FROM block
       WHERE datastore IN (SELECT _id FROM datastore WHERE status = 'pending') GROUP BY datastore`,
    );
    return new Map(counts.map(({ datastore, blocks }) => [datastore, blocks]));
  } catch (error) {
    logger.warn("The blocks of interrupted imports could not be counted", { error: messageOf(error) });
    return undefined;
  }
}

/** Answers which imports these were. */
function reportPendingDatastores(
  { vaultId, publish, logger }: RecoveryScanInput,
  vault: QueryConnection,
  interrupted: readonly PendingDatastore[],
  blockCounts: ReadonlyMap<number, number> | undefined,
  tally: Tally,
): ReadonlySet<string> {
  const ids = interrupted.map(({ id }) => id);
  const retryCounts = readOrNothing(logger, () => readRecoveryRetryCounts(vault, ids));
  const lastImportIds = readOrNothing(logger, () => readLastRetryImportIds(vault, ids));
  const told = new Set<string>();
  for (const { id, guid, name, datasourceName, source } of interrupted) {
    const importId = lastImportIds.get(id) ?? guid;
    told.add(importId).add(guid);
    const event = {
      ...describeInterruption("Import", importId, vaultId),
      datastoreId: id,
      datastoreGuid: guid,
      datastoreName: name ?? "",
      datasourceName: datasourceName ?? "",
      source: source || datasourceName || "",
      ...(blockCounts && { blockCount: blockCounts.get(id) ?? 0 }),
      isUpdate: false,
      retryExhausted: (retryCounts.get(id) ?? 0) >= RECOVERY_RETRY_CAP,
      lastKnownProgress: null,
    } satisfies ImportInterrupted & Record<string, unknown>;
    try {
      publish(ImportRunEventType.IMPORT_FAILED, event, envelope(importId));
      tally.interrupted += 1;
    } catch (error) {
      logger.warn("recovery.scan.orphan_failed", { guid, id, error: messageOf(error) });
      tally.ignored += 1;
    }
  }
  return told;
}

async function reportRunningOperations(
  input: RecoveryScanInput,
  isKnown: (operation: RunningOperation) => boolean,
  tally: Tally,
): Promise<number> {
  const { vaultId, publish, logger } = input;
  const operationTypes = Object.keys(INTERRUPTED_OPERATIONS);
  const { available, conflicts, error } = input.readRunningDatastoreOperations({ vaultId, operationTypes });
  if (!available) {
    logger.warn("recovery.scan.active_datastore_operations_unavailable", { vaultId, error });
    throw new Error(error ?? "The running operations are unknown");
  }
  const unknown = conflicts.filter((operation) => !isKnown(operation));
  const filled = findFilledDatastores(input.openVault(), unknown);
  for (const [index, operation] of unknown.entries()) {
    if (index > 0 && index % TOLD_AT_ONCE === 0) await wait(PAUSE_MS);
    const { correlation } = operation;
    const { eventName, name } =
      INTERRUPTED_OPERATIONS[operation.operationType as keyof typeof INTERRUPTED_OPERATIONS];
    const datastoreId = filled.get(correlation);
    try {
      if (datastoreId !== undefined) {
        const end = { importId: correlation, vaultId, datastoreId, datastoreGuid: correlation };
        publish(COMPLETION_EVENT, end, envelope(correlation));
        continue;
      }
      publish(eventName, describeOperation(operation, name, vaultId), envelope(correlation));
      tally.interrupted += 1;
    } catch (failure) {
      const details = { correlation, error: messageOf(failure) };
      logger.warn("recovery.scan.active_datastore_operation_failed", details);
      tally.ignored += 1;
    }
  }
  return conflicts.length;
}

/** By the ids of their first imports, which had done all but tell of it. */
function findFilledDatastores(
  vault: QueryConnection,
  operations: readonly RunningOperation[],
): ReadonlyMap<string, number> {
  const imports = operations.filter(({ operationType }) => operationType === "import");
  const rows = vault.all<{ id: number; guid: string }>(
    `SELECT _id AS id, guid FROM datastore
     WHERE status = 'active' AND guid IN (SELECT value FROM json_each(?))`,
    JSON.stringify(imports.map(({ correlation }) => correlation)),
  );
  return new Map(rows.map(({ id, guid }) => [guid, id]));
}

function describeOperation(operation: RunningOperation, name: string, vaultId: string) {
  const { operationType, correlation, datastoreId, datastoreGuid, datastoreName = "" } = operation;
  const { inboxDispatched, datasourceName = "" } = operation;
  return {
    ...describeInterruption(name, correlation, vaultId),
    ...(datastoreId !== undefined && { datastoreId }),
    ...(datastoreGuid !== undefined && { datastoreGuid }),
    datastoreName,
    datasourceName,
    isUpdate: operationType !== "import",
    isReparse: operationType === "reparse",
    ...(inboxDispatched && { inboxDispatched }),
    recoveryStage: "active-datastore-operation",
  } satisfies ImportInterrupted & Record<string, unknown>;
}

function describeInterruption(name: string, importId: string, vaultId: string) {
  const triggeredBy = "recovery-scan" as const;
  return {
    importId,
    vaultId,
    error: { message: `${name} was interrupted and did not complete.` },
    stage: "recovery-scan",
    timestamp: Date.now(),
    reason: "interrupted" as const,
    triggeredBy,
    correlation: { triggeredBy },
  };
}

function envelope(executionId: string) {
  return { source: SOURCE, priority: "medium", correlationId: executionId, executionId };
}

function readOrNothing<Value>(
  logger: NamedLogger,
  read: () => ReadonlyMap<number, Value>,
): ReadonlyMap<number, Value> {
  try {
    return read();
  } catch (error) {
    logger.warn("What is known of earlier retries could not be read", { error: messageOf(error) });
    return new Map();
  }
}
