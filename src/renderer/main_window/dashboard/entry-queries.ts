/*
 * Asks the vault's database for entries by the time they were last edited, and wraps each question
 * in a hook for a tile. The hooks go through useEntries, which keys the answer by vault and name,
 * and build their requests with fetchEntries. Counts and the look back both need the oldest known
 * time first, since the spans to ask for are derived from it; then they ask for all spans at once.
 */
import { keepPreviousData, type UseQueryResult, useQuery } from "@tanstack/react-query";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import { datastoresOf } from "../queries/datastores.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";
import { useVault } from "../queries/vault-context.ts";
import { spansLookingBack, spansSince, type TimeSpan } from "./time-spans.ts";

const LATEST_ENTRIES = 30;

interface EntriesWanted {
  readonly start?: Date;
  /**
   * Not included itself, so that an entry on the border of two spans counts once.
   */
  readonly end?: Date;
  /** Leaves out those of which nobody knows the time. */
  readonly isTimed?: boolean;
  /**
   * One unless told otherwise: enough to find the oldest entry, to pick one from a span, or to
   * read totalCount, which is what counting uses.
   */
  readonly limit?: number;
  readonly direction?: "asc" | "desc";
  /** None: all of them. */
  readonly datastoreIds?: readonly number[] | undefined;
}

/** Conversations, notes and whatever else can be opened, by the time at which they were last written. */
async function fetchEntries(database: string, wanted: EntriesWanted) {
  const { start, end, isTimed = false, limit = 1, direction = "desc", datastoreIds } = wanted;
  const field = "editedTime";
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    filters: [
      { field: "isEntry", operator: "eq", value: true },
      ...(start ? [{ field, operator: "gte", value: start.getTime() }] : []),
      ...(end ? [{ field, operator: "lt", value: end.getTime() }] : []),
      ...(isTimed ? [{ field, operator: "isNotNull" }] : []),
      ...(datastoreIds ? [{ field: "datastoreId", operator: "in", value: datastoreIds }] : []),
    ],
    sorts: [{ field, direction }],
    pagination: { limit, offset: 0 },
  };
  return queryRows(request);
}

function useEntries<Answer>(
  name: string,
  read: (vaultId: string) => Promise<Answer>,
): UseQueryResult<Answer> {
  const { id } = useVault();
  // Answers of different shapes share this key but for the name, so each caller needs a name of
  // its own. While a new key loads, the former answer stays as a placeholder.
  return useQuery({
    queryKey: [QueryFamily.CONTENT, id, "entries", name],
    queryFn: () => read(id),
    placeholderData: keepPreviousData,
  });
}

/** Without mere files, unless there is nothing else. */
export const useLatestToRead = () =>
  useEntries("latest-to-read", async (vaultId) => {
    const datastores = await queryClient.fetchQuery(datastoresOf(vaultId));
    const others = datastores.filter(({ datasourceName }) => datasourceName !== FILESYSTEM.id);
    // Undefined means no filter. Of three datastores with one of files, the other two ids are
    // asked for; with none of files, nothing has to be left out.
    const datastoreIds = others.length < datastores.length ? others.map(({ _id }) => _id) : undefined;
    const found = await fetchEntries(vaultId, { limit: LATEST_ENTRIES, datastoreIds });
    // Also reached when there are other sources but none of them has entries.
    return found.data.length > 0 ? found : fetchEntries(vaultId, { limit: LATEST_ENTRIES });
  });

export interface EntryCount extends TimeSpan {
  readonly count: number;
}

/** How many there are of each time, from the first to now. */
export const useEntryCounts = () =>
  useEntries("counts", async (vaultId): Promise<EntryCount[]> => {
    // Undefined if no entry has a known time. The list is then empty, which the tile tells apart
    // from one still loading.
    const first = await findFirstTime(vaultId);
    const count = async (span: TimeSpan) => ({
      ...span,
      count: (await fetchEntries(vaultId, span)).totalCount,
    });
    // Promise.all keeps the order of the spans, whichever count is ready first. If one fails, the
    // whole query fails.
    return Promise.all(first ? spansSince(first).map(count) : []);
  });

/** One of each time that has some, from last month back over earlier years. */
export const useEntriesLookingBack = () =>
  useEntries("looking-back", async (vaultId): Promise<UiBlock[]> => {
    const first = await findFirstTime(vaultId);
    const pages = first ? spansLookingBack(first).map((span) => fetchEntries(vaultId, span)) : [];
    // A span without entries gives an empty page and vanishes here, so there may be fewer entries
    // than spans.
    return (await Promise.all(pages)).flatMap(({ data }) => data);
  });

async function findFirstTime(vaultId: string): Promise<Date | undefined> {
  // Without isTimed, entries of unknown time could come first and hide the oldest known one.
  const { data } = await fetchEntries(vaultId, { isTimed: true, direction: "asc" });
  return data[0]?.editedTime;
}
