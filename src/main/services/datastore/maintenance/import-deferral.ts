import type { DatastoreServices } from "../datastore-services.ts";
import { findRunningDatastoreMutations } from "./running-datastore-mutations.ts";

/** Longer than nearly every import. A vault that is imported into without end still needs its upkeep. */
export const MAINTENANCE_MAX_IMPORT_DEFER_MS = 4 * 60 * 60_000;

/** Keeps upkeep that writes to a vault's database out of the way of imports, but not for ever. */
export class ImportDeferral {
  readonly #services: Pick<DatastoreServices, "dbInfra" | "logger">;
  readonly #maintenanceImportDeferStartedAt = new Map<string, number>();

  constructor(services: Pick<DatastoreServices, "dbInfra" | "logger">) {
    this.#services = services;
  }

  /** To be asked once in each pass, since a pass that has waited for too long is let through only once. */
  shouldDeferMaintenanceForImport(passKey: string, vaultId: string): boolean {
    const key = `${passKey}:${vaultId}`;
    if (!this.isDatastoreMutationInFlight(vaultId)) {
      this.#maintenanceImportDeferStartedAt.delete(key);
      return false;
    }
    const now = Date.now();
    const startedAt = this.#maintenanceImportDeferStartedAt.get(key);
    if (startedAt === undefined) {
      this.#maintenanceImportDeferStartedAt.set(key, now);
      return true;
    }
    const deferredMs = now - startedAt;
    if (deferredMs <= MAINTENANCE_MAX_IMPORT_DEFER_MS) return true;
    this.#maintenanceImportDeferStartedAt.delete(key);
    this.#services.logger.warn("[DatastoreSubsystem] maintenance pass force-running after import-defer cap", {
      passKey,
      vaultId,
      deferredMs,
    });
    return false;
  }

  /** False as well when nobody can tell: upkeep must not end with the event store. */
  isDatastoreMutationInFlight(vaultId: string): boolean {
    const { dbInfra, logger } = this.#services;
    try {
      return (
        dbInfra !== undefined && findRunningDatastoreMutations(dbInfra.connectionManager, vaultId).length > 0
      );
    } catch (error) {
      logger.debug("[DatastoreSubsystem] Running operations unknown; maintenance goes on", {
        vaultId,
        error,
      });
      return false;
    }
  }

  resetMaintenanceImportDeferWindows(): void {
    this.#maintenanceImportDeferStartedAt.clear();
  }
}
