import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";

/** In the order in which they were asked for. What the vault doesn't have is missing. */
export async function fetchChosen(database: string, ids: readonly number[]): Promise<readonly UiBlock[]> {
  if (ids.length === 0) return [];
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    sorts: [],
    filters: [{ field: "_id", operator: "in", value: [...ids] }],
    pagination: { limit: ids.length, offset: 0 },
  };
  const { data } = await queryRows(request);
  const blocks = new Map(data.map((block) => [block._id, block]));
  return ids.flatMap((id) => blocks.get(id) ?? []);
}
