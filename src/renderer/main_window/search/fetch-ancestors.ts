import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";

const MOST_ANCESTORS = 1000;

/** The blocks above these, which tell what they belong to. */
export async function fetchAncestors(database: string, found: readonly UiBlock[]): Promise<UiBlock[]> {
  const sourceUids = [...new Set(found.flatMap(({ idPath }) => idPath))];
  if (sourceUids.length === 0) return [];
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    filters: [
      { field: "sourceUid", operator: "in", value: sourceUids },
      {
        field: "datastoreId",
        operator: "in",
        value: [...new Set(found.map(({ datastoreId }) => datastoreId))],
      },
    ],
    sorts: [{ field: "_id", direction: "asc" }],
    pagination: { limit: MOST_ANCESTORS },
  };
  return (await queryRows(request)).data;
}
