import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { findReadPlace, noteFollowedPlace } from "./followed-place.ts";

/**
 * Where a source lies, there everybody reads it: schedules, the form and the list of what was found on this computer. What
 * was read elsewhere leaves that as it is.
 */
export function noteSourcePlace(vault: QueryConnection, context: PipelineContext): void {
  const place = findReadPlace(context, vault);
  const { datasourceName, datastoreId } = context.refs;
  if (!place?.isOwn || datastoreId === undefined) return;
  const sql = "SELECT source_domain AS kind FROM datastore WHERE _id = ?";
  const datastore = vault.get<{ kind: string }>(sql, datastoreId);
  // A project's folder belongs to the project.
  if (!datastore || DATASOURCE_ALIASES.get(datastore.kind) !== datasourceName) return;
  if (!place.isOfAccount)
    vault.run("UPDATE datastore SET source_uri = ? WHERE _id = ?", place.path, datastoreId);
  if (place.isFollowed) noteFollowedPlace(vault, datastoreId, place);
}
