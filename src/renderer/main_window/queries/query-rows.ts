/*
 * Sends queries for rows to the main part and gives the answer the row type that belongs to the
 * requested entity.
 */
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
  UiEntities,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import { ask } from "../bridge/ask.ts";

export interface RowQuery<Entity extends keyof UiEntities> extends DataGridQueryRequest {
  readonly entity: Entity;
}

/** A page of the rows that the request's `entity` names. */
export function queryRows<Entity extends keyof UiEntities>(
  request: RowQuery<Entity>,
): Promise<DataGridQueryResponse<UiEntities[Entity]>> {
  const rows = ask(DataGridIpcChannel.QUERY, request);
  // Nothing is checked at run time: the type holds only while the answer has rows of that entity.
  return rows as Promise<DataGridQueryResponse<UiEntities[Entity]>>;
}
