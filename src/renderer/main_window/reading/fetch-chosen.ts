import { BlockStackIpcChannel, DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
  GetBlocksByIdsResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { ask } from "../bridge/ask.ts";
import type { ChosenEntries } from "./chosen-entries.ts";

/** The vault's own ids, or those that the entries have in their sources. */
export type ChosenIds = readonly (number | string)[];

export const readChosenIds = (entries: ChosenEntries): Promise<ChosenIds> =>
  entries.readBlockIds?.() ?? entries.readUids();

/** By the ids with which they were asked for. What the vault doesn't have is missing. */
export async function fetchChosen(
  database: string,
  ids: ChosenIds,
): Promise<ReadonlyMap<number | string, UiBlock>> {
  if (!isNamedByVault(ids)) {
    const request = { database, ids };
    const { data } = await ask<GetBlocksByIdsResponse>(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, request);
    return new Map(data.map((block) => [block.sourceUid, block]));
  }
  const request: DataGridQueryRequest = {
    database,
    entity: "blocks",
    sorts: [],
    filters: [{ field: "_id", operator: "in", value: [...ids] }],
    pagination: { limit: ids.length, offset: 0 },
  };
  const { data } = await ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, request);
  return new Map(data.map((block) => [block._id, block]));
}

export const isNamedByVault = (ids: ChosenIds): ids is readonly number[] => typeof ids[0] === "number";
