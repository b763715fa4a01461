/*
 * Looks up a single row by asking for a page of one.
 */
import type { UiEntities } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import { queryRows, type RowQuery } from "./query-rows.ts";

/** The first row that passes the filters, if there is one. */
export async function findFirst<Entity extends keyof UiEntities>(
  database: string,
  entity: Entity,
  filters: readonly UiFilter[],
): Promise<UiEntities[Entity] | undefined> {
  // No order is requested, so filters that several rows pass leave open which of them is returned.
  const request: RowQuery<Entity> = {
    database,
    entity,
    filters: [...filters],
    sorts: [],
    pagination: { limit: 1, offset: 0 },
  };
  const { data } = await queryRows(request);
  // An empty page gives `undefined` here, not an error.
  return data[0];
}
