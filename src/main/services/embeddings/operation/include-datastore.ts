import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import type { LeftOutDatastores } from "./left-out-datastores.ts";

export interface DatastoreInclusion {
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly isIncluded: boolean;
}

/** Has a datastore embedded, or left out for good. Whoever keeps the vault up to date has to be told afterwards. */
export async function includeDatastore(
  { vaultId, datastoreGuid, isIncluded }: DatastoreInclusion,
  leftOut: Pick<LeftOutDatastores, "change">,
  connectionManager: Pick<ConnectionManager, "getConnection">,
): Promise<void> {
  await leftOut.change(datastoreGuid, !isIncluded);
  if (!isIncluded) return;
  const registry = new AugmentationJobRegistry(() =>
    connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks),
  );
  const filter = { augmentationType: "embedding", status: "completed", datastoreGuid } as const;
  for (const { jobId, failedTasks } of registry.listJobs(vaultId, filter)) {
    // It doesn't pass for having embedded the datastore any more.
    if (failedTasks > 0) await registry.setErrorSummary(jobId, "Some texts could not be embedded");
  }
}
