/*
 * Reads the history of a source over IPC, either page by page or one event at a time. Both hooks
 * go through `fetchTimeline` and begin their query keys alike, so invalidating that common
 * beginning refreshes the list and the single events together.
 */
import { keepPreviousData, useInfiniteQuery, useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type {
  GetTimelineRequest,
  TimelineEvent,
} from "../../../../main/services/datastore/review/review-records.ts";
import { ask } from "../../bridge/ask.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

const PAGE_SIZE = 12;

/** What happened to a source, latest first. */
export function useTimeline({ guid: datastoreGuid }: UiDatastore) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "history", datastoreGuid],
    initialPageParam: undefined as string | undefined,
    queryFn: ({ pageParam: cursor }) => fetchTimeline({ vaultId, datastoreGuid, limit: PAGE_SIZE, cursor }),
    // `undefined` tells the query that there are no more pages, which turns `hasNextPage` false.
    getNextPageParam: ({ nextCursor }) => nextCursor ?? undefined,
    placeholderData: keepPreviousData,
  });
}

/** One event of a source; null when there is no such event. */
export function useTimelineEvent({ guid: datastoreGuid }: UiDatastore, eventId: number) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "history", datastoreGuid, eventId],
    queryFn: async (): Promise<TimelineEvent | null> => {
      // There is no request for a single event, so this asks for a page of one with the cursor
      // just past it: "8" for event 7.
      const cursor = String(eventId + 1);
      const { events } = await fetchTimeline({ vaultId, datastoreGuid, limit: 1, cursor });
      // The page may hold another event when the wanted one is gone, hence the comparison of ids.
      // A query must not resolve to `undefined`, so a miss becomes null.
      return events.find((event) => event.eventId === eventId) ?? null;
    },
  });
}

const fetchTimeline = (request: GetTimelineRequest) => ask(DatastoreIpcChannel.GET_TIMELINE, request);
