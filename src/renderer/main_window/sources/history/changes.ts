/*
 * Asks the main process what an event did to the texts of its source, either page by page or for a
 * single change in full. Both ways send the same request over one channel and differ in cursor,
 * limit and isWhole.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type {
  BlockChange,
  GetChangesRequest,
} from "../../../../main/services/datastore/review/review-records.ts";
import { ask } from "../../bridge/ask.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

const PAGE_SIZE = 50;

export type WantedChanges = Pick<GetChangesRequest, "kind" | "withUnnoticed">;

/** What an event did to the texts of its source, page by page. What is kept of an event stays as it is. */
export function useChanges(
  { guid: datastoreGuid }: UiDatastore,
  eventSequence: number,
  wanted: WantedChanges,
) {
  const { id: vaultId } = useVault();
  // The wanted kinds are part of the key, so each choice of them keeps its own pages and cursors.
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "changes", datastoreGuid, eventSequence, wanted],
    initialPageParam: undefined as string | undefined,
    queryFn: ({ pageParam: cursor }) =>
      fetchChanges({ vaultId, datastoreGuid, eventSequence, ...wanted, cursor, limit: PAGE_SIZE }),
    // An event that isn't found and a last page without a cursor both give undefined, which tells
    // the query that no page follows.
    getNextPageParam: (page) => (page.found ? (page.nextCursor ?? undefined) : undefined),
  });
}

/** The same change with nothing left out of its texts. */
export async function fetchWholeChange(
  vaultId: string,
  { guid: datastoreGuid }: UiDatastore,
  eventSequence: number,
  { cursor }: BlockChange,
): Promise<BlockChange | undefined> {
  // The change's own cursor with a limit of 1 asks for a page that holds just this change.
  const request = { vaultId, datastoreGuid, eventSequence, cursor, limit: 1, isWhole: true };
  const page = await fetchChanges(request);
  return page.found ? page.changes[0] : undefined;
}

const fetchChanges = (request: GetChangesRequest) => ask(DatastoreIpcChannel.GET_CHANGES, request);
