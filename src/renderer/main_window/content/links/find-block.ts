import { DataGridIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { ask } from "../../bridge/ask.ts";
import type { ContentScope } from "../content-scope.ts";
import type { InternalAddress } from "./internal-address.ts";

/** The block that a link leads to. Pages go by the text that they are called in the link. */
export async function findBlock(
  { vaultId, datastoreId }: ContentScope,
  { kind, id }: InternalAddress,
  pageName = id,
): Promise<UiBlock | null> {
  const target: UiFilter[] =
    kind === "block"
      ? [{ field: "sourceUid", operator: "eq", value: id }]
      : [
          { field: "isEntry", operator: "eq", value: true },
          { field: "content", operator: "eq", value: pageName },
        ];
  const request: DataGridQueryRequest = {
    database: vaultId,
    entity: "blocks",
    filters: [{ field: "datastoreId", operator: "eq", value: datastoreId }, ...target],
    sorts: [],
    pagination: { limit: 1 },
  };
  const { data } = await ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, request);
  return data[0] ?? null;
}
