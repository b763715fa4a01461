import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import { hasPlace } from "../../../../../../shared/datasources/has-place.ts";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { normalizeSourceUri } from "../../../../services/datastore/normalize-source-uri.ts";
import { DATASOURCE_ALIASES } from "../../shared/datasource-aliases.ts";
import { deriveSourcePlace } from "../../shared/derive-datastore-source-uri.ts";

/**
 * Fails when the source has got another place while a schedule's update waited for its turn. To read the old one would
 * bring back what was just taken out.
 */
export function requireCurrentPlace(vault: QueryConnection, datastoreId: number, input: ImportInput): void {
  if (input.metadata?.scheduleTaskId === undefined || input.regionScope) return;
  const id = DATASOURCE_ALIASES.get(input.datasourceName);
  const datasource = IMPORTABLE_DATASOURCES.find((each) => each.id === id);
  if (!datasource || !hasPlace(datasource.importer)) return;
  const sql = "SELECT source_uri AS place FROM datastore WHERE _id = ? AND source_domain <> 'project'";
  const place = normalizeSourceUri(vault.get<{ place: string | null }>(sql, datastoreId)?.place ?? "");
  if (place === "" || place === deriveSourcePlace(input)) return;
  throw new Error("The source was read from another place meanwhile. The next update reads it there, too.");
}
