/*
 * Publishes on the central event bus that cached grid data of one project is out of date, as one
 * event that names the vault's database, the entities, the operation and the project's id.
 */
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import type { ProjectEntity } from "../../../../shared/channels/projects.ts";
import type { CacheInvalidation } from "../../../../shared/data-grid/data-grid-requests.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { vaultDatabaseName } from "../../database/vault-names.ts";

interface Change {
  readonly vaultId: string;
  readonly projectId: number;
  /**
   * All of them go into a single event.
   */
  readonly entities: readonly ProjectEntity[];
  readonly operation: CacheInvalidation["operation"];
}

export const PROJECT_SUBSYSTEM = "project-subsystem";

/** Has the window read again what has changed. */
export function announceChange(
  eventBus: Pick<CentralEventBus, "publish">,
  { vaultId, projectId, entities, operation }: Change,
): void {
  // The request identifies data by database name and text ids, so the vault id is mapped and
  // project 7 becomes "7".
  const data: CacheInvalidation = {
    database: vaultDatabaseName(vaultId),
    entities,
    ids: [String(projectId)],
    operation,
    timestamp: Date.now(),
  };
  eventBus.publish(
    createBusEvent({
      type: DataGridEventType.CACHE_INVALIDATE,
      category: "SYSTEM",
      severity: "info",
      data,
      metadata: { source: PROJECT_SUBSYSTEM },
    }),
  );
}
