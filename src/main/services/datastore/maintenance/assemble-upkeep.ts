/*
 * Builds the parts that do the upkeep and ties them to one another. The maintenance and both kinds
 * of prunes get the same services and one common package worker, which is also handed back so that
 * the caller can shut it down.
 */
import { PackageWorker } from "../packages/package-worker.ts";
import { SnapshotPrunes, type SnapshotPrunesServices } from "../retention/snapshot-prunes.ts";
import { TailPrunes, type TailPrunesServices } from "../retention/tail-prunes.ts";
import { verifyVaultChains } from "../verification/verify-vault-chains.ts";
import { IdleMaintenance, type IdleMaintenanceParts } from "./idle-maintenance.ts";
import type { MaintenanceHandlers } from "./maintenance-actions.ts";

/**
 * The two omitted parts are made here, so callers neither can nor need to supply them.
 */
export type UpkeepServices = Omit<
  IdleMaintenanceParts & SnapshotPrunesServices & TailPrunesServices,
  "verifyChains" | "worker"
>;

export interface Upkeep {
  readonly maintenance: MaintenanceHandlers;
  readonly snapshotPrunes: SnapshotPrunes;
  readonly tailPrunes: TailPrunes;
  /** Of its own, so that nobody who looks at an attachment waits for it. */
  readonly worker: PackageWorker;
}

export function assembleUpkeep(services: UpkeepServices): Upkeep {
  const worker = new PackageWorker();
  const parts = { ...services, worker };
  return {
    maintenance: new IdleMaintenance({
      ...parts,
      // Binds the shared parts, worker included, so that the maintenance has to pass only the
      // vault and the conditions.
      verifyChains: (vaultId, conditions) => verifyVaultChains(parts, vaultId, conditions),
    }),
    snapshotPrunes: new SnapshotPrunes(parts),
    tailPrunes: new TailPrunes(parts),
    worker,
  };
}
