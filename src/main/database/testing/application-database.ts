import { expect } from "vitest";
import type { QueryConnection } from "../connection/query-connection.ts";
import { tempInfrastructure } from "./temp-infrastructure.ts";

// Only a semantic database can hold vectors, and the other kinds don't mind.
const DATABASE = "vault-1a-semantic.db";

export interface ApplicationDatabase {
  readonly connection: QueryConnection;
  /** Brings the database to the newest version. Answers why it failed, if it did. */
  migrate(): Promise<string | undefined>;
}

/** A new database of this kind, in its newest form or as an earlier version of the application left it. */
export async function applicationDatabase(
  schemaType: string,
  version?: number,
): Promise<ApplicationDatabase> {
  const { connectionManager, migrationManager } = tempInfrastructure({}, "vault-1a");
  migrationManager.registerMigrations("early", migrationManager.getMigrations(schemaType).slice(0, version));
  expect(await migrationManager.migrate(DATABASE, "early")).toMatchObject({ success: true });
  return {
    connection: connectionManager.getConnection(DATABASE),
    migrate: async () => (await migrationManager.migrate(DATABASE, schemaType)).error,
  };
}
