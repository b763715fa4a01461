import { CollectionEntity, CollectionEventType } from "../../../../shared/channels/collections.ts";
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import type { CacheInvalidation } from "../../../../shared/data-grid/data-grid-requests.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { vaultDatabaseName } from "../../database/vault-names.ts";
import type { VanishedItem } from "./resolution/mark-vanished-items.ts";

export const COLLECTION_SUBSYSTEM = "collection-subsystem";

/** Tells the history and the window what has happened to collections. */
export class CollectionAnnouncer {
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #publish: (eventType: string, payload: unknown) => void;

  /** The subsystem knows which events reach the window, and publishes them. */
  constructor(
    eventBus: Pick<CentralEventBus, "publish">,
    publish: (eventType: string, payload: unknown) => void,
  ) {
    this.#eventBus = eventBus;
    this.#publish = publish;
  }

  publish(eventType: string, payload: object): void {
    this.#publish(eventType, { ...payload, timestamp: Date.now() });
  }

  /** Has the window read again what has changed. */
  announceChange(
    vaultId: string,
    collectionIds: readonly number[],
    operation: CacheInvalidation["operation"],
    ...entities: CollectionEntity[]
  ): void {
    const data: CacheInvalidation = {
      database: vaultDatabaseName(vaultId),
      entities,
      ids: collectionIds.map(String),
      operation,
      timestamp: Date.now(),
    };
    this.#eventBus.publish(
      createBusEvent({
        type: DataGridEventType.CACHE_INVALIDATE,
        category: "SYSTEM",
        severity: "info",
        data,
        metadata: { source: COLLECTION_SUBSYSTEM },
      }),
    );
  }

  announceVanishedItem(vaultId: string, collectionGuid: string, item: VanishedItem): void {
    this.publish(CollectionEventType.BLOCK_TOMBSTONED, { ...item, collectionGuid, vaultId });
    const { COLLECTIONS, ITEMS } = CollectionEntity;
    this.announceChange(vaultId, [item.collectionId], "update", COLLECTIONS, ITEMS);
  }
}
