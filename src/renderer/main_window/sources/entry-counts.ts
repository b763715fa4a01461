/*
 * Loads how many entries each source of the current vault holds and hands them out as a map. The
 * result is undefined until the counts have arrived.
 */
import { queryOptions, useQuery } from "@tanstack/react-query";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import type { EntryCounts } from "./describe-entries.ts";

/** How many conversations, notes or the like each source holds, by its `_id`. */
export const useEntryCounts = (): EntryCounts | undefined => useQuery(entryCountsOf(useVault().id)).data;

/**
 * The vault's id is part of the key, so each vault keeps counts of its own.
 */
export const entryCountsOf = (database: string) =>
  queryOptions({
    queryKey: [QueryFamily.CONTENT, database, "entry-counts"],
    queryFn: async (): Promise<EntryCounts> => {
      const sources = await ask(DataGridIpcChannel.COUNT_ENTRIES, { database });
      // Takes the id out as the key and leaves the rest of each record as its count.
      return new Map(sources.map(({ datastoreId, ...count }) => [datastoreId, count]));
    },
  });
