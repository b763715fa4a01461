import { isRecord } from "../../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import type { WorkerDbClient } from "../../../../../database/worker/worker-db-client.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../../services/datastore/datastore-metadata-kv.ts";
import type { PipelineContext } from "../../../framework/pipeline-context.ts";
import { findReadPlace } from "../../../pipeline/followed-place.ts";
import { hasGoneBack } from "../../../pipeline/repairs/has-gone-back.ts";
import { isLocalAiDatasource } from "../local-ai-profile.ts";
import { LocalAiBlockSkeletonStore } from "./block-skeleton-store.ts";
import { restoreInventory } from "./restore-inventory.ts";
import { LocalAiSourceInventoryStore } from "./source-inventory-store.ts";
import { LocalAiSyncCheckpointStore } from "./sync-checkpoint-store.ts";
import { LocalAiSyncMetadataKeys } from "./sync-metadata-keys.ts";

/** What an importer needs to read only what has changed since the last time. */
export interface LocalAiSyncSurface {
  readonly datastoreGuid: string;
  readonly isUpdate: boolean;
  readonly forceFullRescan: boolean;
  readonly inventory: LocalAiSourceInventoryStore;
  readonly skeleton: LocalAiBlockSkeletonStore;
  readonly checkpoint: LocalAiSyncCheckpointStore;
  /** What the inventory notes of files that were read until then is in the vault. In milliseconds since the epoch. */
  readonly keptUntil: number;
  /** Makes good for a lost inventory. */
  restoreInventory(): void;
}

/** Only for the home that the datastore follows: that of another computer can't tell which logs are gone. */
export function buildLocalAiSyncSurface(
  pluginId: string,
  context: PipelineContext,
  { raw, db }: Pick<WorkerDbClient, "raw" | "db">,
): LocalAiSyncSurface | undefined {
  const { refs, input } = context;
  const { datastoreGuid, datastoreId } = refs;
  if (!isLocalAiDatasource(pluginId) || datastoreGuid === undefined) return undefined;
  if (findReadPlace(context, db)?.isOwn === false) return undefined;
  const inventory = new LocalAiSourceInventoryStore(raw);
  const skeleton = new LocalAiBlockSkeletonStore(raw);
  return {
    datastoreGuid,
    // The repetition of an interrupted first import goes on where that one ended.
    isUpdate: input.datastoreId !== undefined,
    forceFullRescan: isRecord(input.pluginConfig) && input.pluginConfig.forceFullRescan === true,
    inventory,
    skeleton,
    checkpoint: new LocalAiSyncCheckpointStore(raw),
    keptUntil: datastoreId === undefined ? 0 : findEndOfLastSync(db, datastoreId),
    restoreInventory() {
      if (datastoreId === undefined || inventory.listByDatastore(datastoreGuid).length > 0) return;
      // A part of it would pass for all the next time.
      db.transaction(() => {
        restoreInventory(db, datastoreId, pluginId, { datastoreGuid, inventory, skeleton });
      });
    },
  };
}

/** Never when the vault holds something else since. A file is noted when it is read, whatever becomes of the import. */
function findEndOfLastSync(vault: QueryConnection, id: number): number {
  const notes = createQueryBuilderDatastoreMetadataKv(vault);
  const hasFailed = notes.read(id, LocalAiSyncMetadataKeys.lastSyncStatus) !== "succeeded";
  if (hasFailed || hasGoneBack(vault, id)) return 0;
  return Number(notes.read(id, LocalAiSyncMetadataKeys.lastSyncAt));
}
