/*
 * Decides whether an import goes into a datastore that exists, and records afterwards what a later
 * import needs to find it again. The lookup runs at once and may set `datastoreId` on the shared
 * input, while `stamp` needs the id of the datastore and so must wait until there is one.
 */
import type { WorkerDbClient } from "../../../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../../../framework/pipeline-context.ts";
import { deriveDatastoreSourceUri } from "../../../shared/derive-datastore-source-uri.ts";
import { isLocalAiDatasource } from "../local-ai-profile.ts";
import { readLocalAiIncludeFamilies } from "./include-families.ts";
import {
  applyLocalAiImmutableIncludeFamilies,
  findLocalAiSyncCandidates,
  recordLocalAiSyncIdentity,
  recordLocalAiV1SnapshotMarker,
} from "./sync-metadata.ts";

/**
 * Has an import of an assistant's home update the datastore that already holds it. What it answers is to be called once the
 * import has its datastore.
 */
export function beginLocalAiSync(
  context: PipelineContext,
  vault: WorkerDbClient,
  datasourceName: string,
): { stamp(datastoreId: number): void } | undefined {
  if (!isLocalAiDatasource(datasourceName)) return undefined;
  const { input } = context;
  const root = deriveDatastoreSourceUri(input.source);
  const incoming = readLocalAiIncludeFamilies(input.pluginConfig);
  const { syncDatastore, snapshotGuids } = findLocalAiSyncCandidates(vault, datasourceName, root);
  const isNew = !input.datastoreId && !syncDatastore;
  // An id that the caller has chosen wins over the one found.
  if (!input.datastoreId && syncDatastore) Object.assign(input, { datastoreId: syncDatastore.guid });
  return {
    stamp(datastoreId) {
      // A new datastore takes the families as named, or undefined if none were; one that exists
      // has them settled against what it holds.
      const families = isNew
        ? incoming && new Set(incoming)
        : applyLocalAiImmutableIncludeFamilies(context, vault, datastoreId, incoming ?? null);
      recordLocalAiSyncIdentity(vault, datastoreId, datasourceName, root, families);
      // The snapshots found are noted for a new datastore only.
      if (!isNew || snapshotGuids.length === 0) return;
      context.setRef("localAiV1SnapshotGuids", snapshotGuids);
      recordLocalAiV1SnapshotMarker(vault, datastoreId, snapshotGuids);
    },
  };
}
