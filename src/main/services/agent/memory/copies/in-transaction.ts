import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

/** For work that waits in between. Nobody else may use the connection meanwhile: all would be one transaction. */
export async function inTransaction<Result>(
  { raw }: QueryConnection,
  access: "read" | "write",
  work: () => Promise<Result>,
): Promise<Result> {
  raw.exec(access === "write" ? "BEGIN IMMEDIATE" : "BEGIN");
  try {
    const result = await work();
    raw.exec("COMMIT");
    return result;
  } catch (error) {
    if (raw.inTransaction) raw.exec("ROLLBACK");
    throw error;
  }
}
