import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { InMemoryContextPersistence } from "../context/in-memory-context-persistence.ts";
import { createAppExecutionContext } from "../context/permission-templates.ts";
import { DatabaseAPI } from "../database-api.ts";
import { initializeActorsDatabase } from "../initialize-actors-database.ts";
import { tempInfrastructure } from "./temp-infrastructure.ts";

/** A new database of actors, reached as the application itself. */
export async function tempActorsDatabase(): Promise<DatabaseAPI> {
  const appContext = createAppExecutionContext(new InMemoryContextPersistence(), new CentralEventBus(), {
    version: "1.0.0",
    environment: "development",
    appDataPath: "/data",
  });
  const api = new DatabaseAPI(appContext, tempInfrastructure());
  await initializeActorsDatabase(api);
  return api;
}

export function addUser(api: DatabaseAPI, id: string, active = false): void {
  api
    .get("actors.db")
    .run(
      "INSERT INTO users (id, email, active, created_at, updated_at) VALUES (?, ?, ?, 1, 1)",
      id,
      `${id}@localhost`,
      Number(active),
    );
}

export function addVault(api: DatabaseAPI, id: string, ownerId: string): void {
  api
    .get("actors.db")
    .run(
      "INSERT INTO vaults (id, name, path, owner_id, created_at, updated_at) VALUES (?, ?, ?, ?, 1, 1)",
      id,
      id,
      `/vaults/${id}`,
      ownerId,
    );
}
