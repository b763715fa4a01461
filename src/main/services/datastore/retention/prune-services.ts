/*
 * Holds what the prunes have in common: the services they need, the full list of a vault's
 * datastores, the values that lead a thread to a datastore, and the announcements of a run. An
 * announcer makes up one run id when it is built and sends it with each event, so that the events
 * of a run can be matched.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreListRow } from "../datastore-records.ts";
import type { DatastoreService } from "../datastore-service.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { DatastoreDeletions } from "../deletion/datastore-deletions.ts";
import type { DeletionChannels } from "../deletion/deletion-announcer.ts";
import type { MaintenanceState } from "../maintenance/maintenance-state.ts";
import type { VaultStorage } from "../maintenance/vault-storage.ts";
import type { PackageWorker } from "../packages/package-worker.ts";

/** What both kinds of prunes work with. */
export interface PruneServices extends DatastoreServices {
  readonly state: MaintenanceState;
  readonly publish: DeletionChannels["publish"];
  readonly datastores: Pick<DatastoreService, "getDatastoreByGuid" | "listDatastores">;
  readonly deletions: Pick<DatastoreDeletions, "acquireDeleteGuard" | "isDeleting" | "releaseDeleteGuard">;
  readonly storage: Pick<VaultStorage, "isSound">;
  readonly worker: PackageWorker;
}

const PAGE_ROWS = 100;

export async function listAllDatastores(
  datastores: Pick<DatastoreService, "listDatastores">,
  vaultId: string,
): Promise<DatastoreListRow[]> {
  // Keyed by guid, so a datastore met twice is listed once, with the row read last.
  const found = new Map<string, DatastoreListRow>();
  // Ends only at a page that isn't full: 250 datastores take pages of 100, 100 and 50, while
  // exactly 200 need a third, empty page.
  for (let offset = 0; ; offset += PAGE_ROWS) {
    const page = await datastores.listDatastores(vaultId, { limit: PAGE_ROWS, offset });
    // One that changes meanwhile moves to the front, and the others come up once more.
    for (const datastore of page) found.set(datastore.guid, datastore);
    if (page.length < PAGE_ROWS) return [...found.values()];
  }
}

/** How a thread finds a datastore. */
export function locateForThread(
  vault: UserVault,
  { guid, datasourceName }: { readonly guid: string; readonly datasourceName: string | null },
) {
  // Plain strings only, which can be copied to another thread. A missing source name becomes an
  // empty one.
  return {
    vaultDbPath: vault.databasePath,
    datastoreGuid: guid,
    datastoreDir: join(vault.path, "datastores", guid),
    datasourceName: datasourceName ?? "",
  };
}

type AnnouncerServices = Pick<PruneServices, "logger" | "publish" | "state">;

/** Tells the window and the event store of one run. To fail at that must not change what the run does. */
export class PruneAnnouncer {
  readonly #services: AnnouncerServices;
  readonly #failure: string;
  readonly #vaultId: string;
  readonly #runId: string;

  constructor(
    services: AnnouncerServices,
    { operation, failure, vaultId }: { operation: string; failure: string; vaultId: string },
  ) {
    this.#services = services;
    this.#failure = failure;
    this.#vaultId = vaultDatabaseName(vaultId);
    // The random part tells apart two runs of the same operation on the same vault.
    this.#runId = `${operation}:${this.#vaultId}:${randomUUID()}`;
  }

  publish(eventName: string, data: object): void {
    // The application's end has cut the run off, as the next start will say.
    if (this.#services.state.reconcilerStopped) return;
    const vaultId = this.#vaultId;
    try {
      // `data` is spread between the two: a `vaultId` in it would replace the one given here, but
      // a `timestamp` in it is overwritten.
      this.#services.publish(
        eventName,
        { vaultId, ...data, timestamp: Date.now() },
        { correlationId: this.#runId, executionId: this.#runId, metadata: { vaultId } },
      );
    } catch (error) {
      // Logged and not thrown on, so the caller carries on as if the event had been sent.
      this.#services.logger.warn(this.#failure, { eventName, error: messageOf(error) });
    }
  }
}
