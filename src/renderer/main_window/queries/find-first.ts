import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
  UiEntities,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import { ask } from "../bridge/ask.ts";

/** The first row that passes the filters, if there is one. */
export async function findFirst<Entity extends keyof UiEntities>(
  database: string,
  entity: Entity,
  filters: readonly UiFilter[],
): Promise<UiEntities[Entity] | undefined> {
  const request: DataGridQueryRequest = {
    database,
    entity,
    filters: [...filters],
    sorts: [],
    pagination: { limit: 1, offset: 0 },
  };
  const { data } = await ask<DataGridQueryResponse<UiEntities[Entity]>>(DataGridIpcChannel.QUERY, request);
  return data[0];
}
