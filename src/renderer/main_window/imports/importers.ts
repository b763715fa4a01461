import { useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { V2PluginInfo } from "../../../main/features/import-v2/pipeline/v2-plugin-registry.ts";
import { ask } from "../bridge/ask.ts";
import { remembered } from "../bridge/remembered.ts";
import { queryClient } from "../queries/query-client.ts";

/** What can read the exports of one service. */
export type Importer = V2PluginInfo;

/** The main part takes a moment to list them. */
const lastKnown = remembered<readonly Importer[] | null>("importers", null);

const QUERY = {
  queryKey: ["importers"],
  queryFn: async () => {
    const importers = await ask<readonly Importer[]>(V2TestIpcChannel.GET_PLUGINS);
    lastKnown.set(importers);
    return importers;
  },
  staleTime: Number.POSITIVE_INFINITY,
};

/** All importers that there are. */
export const useImporters = ({ enabled = true } = {}) =>
  useQuery({ ...QUERY, enabled, placeholderData: () => lastKnown.value ?? undefined });

/** So that whoever has never seen Kestrune doesn't wait for them either. */
export function prepareImporters(): void {
  if (!lastKnown.value) void queryClient.prefetchQuery(QUERY);
}
