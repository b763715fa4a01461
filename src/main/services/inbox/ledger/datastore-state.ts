import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** One that is being deleted counts as missing: its content may be imported afresh. */
export type InboxDatastoreState = "missing" | "active" | "pending" | "failed";

export function toInboxDatastoreState(status: string | undefined): InboxDatastoreState {
  switch (status) {
    case undefined:
    case "deleted":
    case "deleting":
      return "missing";
    case "active":
    case "pending":
      return status;
    default:
      return "failed";
  }
}

export function readDatastoreState(vault: QueryConnection, guid: string): InboxDatastoreState {
  const row = vault.get<{ status: string }>("SELECT status FROM datastore WHERE guid = ?", guid);
  return toInboxDatastoreState(row?.status);
}

/** Which importer has filled a datastore. */
export function readDatasource(vault: QueryConnection, guid: string): string {
  const sql = "SELECT source_domain AS datasource FROM datastore WHERE guid = ?";
  return vault.get<{ datasource: string | null }>(sql, guid)?.datasource ?? "";
}
