import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { findProjectInternalDatastores } from "../../../search/full-text/search-vault-texts.ts";
import { findHiddenDatastores } from "../../../vault-query/visible-datastores.ts";

/** What AI programs outside may not know of, and where an editor keeps the documents of projects. */
export function findDatastoresHiddenFromPrograms(db: QueryConnection): Set<number> {
  return new Set([...findHiddenDatastores(db.raw, { isForAi: true }), ...findProjectInternalDatastores(db)]);
}
