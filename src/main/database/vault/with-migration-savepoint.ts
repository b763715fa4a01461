import { messageOf } from "../../libs/message-of.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import { DatabaseAPIError } from "../database-errors.ts";

/** Keeps all of the work's changes or none, also inside a transaction. The work must not wait for anything. */
export function withMigrationSavepoint(connection: QueryConnection, name: string, work: () => void): void {
  connection.raw.exec(`SAVEPOINT ${name}`);
  try {
    work();
    connection.raw.exec(`RELEASE SAVEPOINT ${name}`);
  } catch (error) {
    rollBack(connection, name, error);
    throw error;
  }
}

function rollBack({ raw }: QueryConnection, name: string, reason: unknown): void {
  try {
    raw.exec(`ROLLBACK TO SAVEPOINT ${name}`);
    raw.exec(`RELEASE SAVEPOINT ${name}`);
  } catch (error) {
    throw new DatabaseAPIError(
      `Migration savepoint rollback failed after error: ${messageOf(reason)}; rollback error: ${messageOf(error)}`,
      "VAULT_MIGRATION_SAVEPOINT_ROLLBACK_ERROR",
      reason,
    );
  }
}
