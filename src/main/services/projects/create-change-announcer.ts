/*
 * Builds the function that tells the window which project data to read again. The bus is bound
 * once; each later call publishes one cache invalidation for the vault's database.
 */
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import type { ProjectEntity } from "../../../../shared/channels/projects.ts";
import type { CacheInvalidation } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { OfProject } from "../../../../shared/projects/project-requests.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { vaultDatabaseName } from "../../database/vault-names.ts";

/**
 * The entities are rest arguments, so a change that touches several kinds of data is still
 * announced as one event.
 */
export type AnnounceChange = (
  project: OfProject,
  operation: "insert" | "update" | "delete",
  ...entities: ProjectEntity[]
) => void;

export const PROJECT_SUBSYSTEM = "project-subsystem";

/** Has the window read again what has changed. */
export function createChangeAnnouncer(eventBus: Pick<CentralEventBus, "publish">): AnnounceChange {
  return ({ vaultId, projectId }, operation, ...entities) => {
    // The ids are those of the project, as strings, even when the entity is a part of it: a change
    // to the blocks of project 7 carries ["7"].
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
  };
}
