import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { ReplaceableDatabase } from "../../../database/replaceable-database.ts";

/** Opens what is kept of conversations with agents, in its newest form. */
export function openMemoryDatabase(
  dbInfra: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">,
  eventBus: Pick<CentralEventBus, "publish">,
): Promise<QueryConnection> {
  const content = "The record of your conversations";
  return new ReplaceableDatabase(dbInfra, eventBus, {
    database: "memory.db",
    schemaType: "memory",
    content,
  }).open();
}
