/*
 * Reads the thread of a post in one query and splits it at that post. The rows come sorted by time
 * and then by source id, and the split relies on that order.
 */
import { useQuery } from "@tanstack/react-query";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { useVault } from "../../queries/vault-context.ts";

/**
 * Only one page is asked for, so a longer thread ends after this many posts, counted from the
 * oldest.
 */
const MOST_POSTS = 500;

/** The posts before one in its thread, and those after it. */
export function useThread(id: number) {
  const { id: database } = useVault();
  const { data: posts = [] } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "thread", id],
    queryFn: () => readThread(database, id),
  });
  // The post itself is in neither part: at index 2 of five, two are earlier and two later. Until
  // the posts have come the index is -1 and both parts are empty.
  const place = posts.findIndex((post) => post._id === id);
  return { earlier: posts.slice(0, Math.max(place, 0)), later: posts.slice(place + 1) };
}

async function readThread(database: string, id: number): Promise<readonly UiBlock[]> {
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    filters: [{ field: "threadOf", operator: "eq", value: id }],
    // Those that were posted together have the same time, but rising ids.
    sorts: [
      { field: "createdTime", direction: "asc" },
      { field: "sourceUid", direction: "asc" },
    ],
    pagination: { limit: MOST_POSTS, offset: 0 },
  };
  return (await queryRows(request)).data;
}
