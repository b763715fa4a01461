import { BlockStackIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { ask } from "../bridge/ask.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";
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
    const uids = ids.map(String);
    const { data } = await ask(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, { database, ids: uids });
    return new Map(data.map((block) => [block.sourceUid, block]));
  }
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    sorts: [],
    filters: [{ field: "_id", operator: "in", value: [...ids] }],
    pagination: { limit: ids.length, offset: 0 },
  };
  const { data } = await queryRows(request);
  return new Map(data.map((block) => [block._id, block]));
}

export const isNamedByVault = (ids: ChosenIds): ids is readonly number[] => typeof ids[0] === "number";
