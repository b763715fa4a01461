import type { WorkerDbClient } from "../../../../../database/worker/worker-db-client.ts";
import { isRecord } from "../../../../../libs/parse-record.ts";
import type { PipelineContext } from "../../../framework/pipeline-context.ts";
import { isLocalAiDatasource } from "../local-ai-profile.ts";
import { LocalAiBlockSkeletonStore } from "./block-skeleton-store.ts";
import { LocalAiSourceInventoryStore } from "./source-inventory-store.ts";
import { LocalAiSyncCheckpointStore } from "./sync-checkpoint-store.ts";

/** What an importer needs to read only what has changed since the last time. */
export interface LocalAiSyncSurface {
  readonly datastoreGuid: string;
  readonly isUpdate: boolean;
  readonly forceFullRescan: boolean;
  readonly inventory: LocalAiSourceInventoryStore;
  readonly skeleton: LocalAiBlockSkeletonStore;
  readonly checkpoint: LocalAiSyncCheckpointStore;
}

export function buildLocalAiSyncSurface(
  pluginId: string,
  { refs, input }: Pick<PipelineContext, "refs" | "input">,
  { raw }: Pick<WorkerDbClient, "raw">,
): LocalAiSyncSurface | undefined {
  const { datastoreGuid } = refs;
  if (!isLocalAiDatasource(pluginId) || datastoreGuid === undefined) return undefined;
  return {
    datastoreGuid,
    // The repetition of an interrupted first import goes on where that one ended.
    isUpdate: input.datastoreId !== undefined,
    forceFullRescan: isRecord(input.pluginConfig) && input.pluginConfig.forceFullRescan === true,
    inventory: new LocalAiSourceInventoryStore(raw),
    skeleton: new LocalAiBlockSkeletonStore(raw),
    checkpoint: new LocalAiSyncCheckpointStore(raw),
  };
}
