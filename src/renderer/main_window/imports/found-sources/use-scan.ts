import {
  keepPreviousData,
  useInfiniteQuery,
  useMutation,
  useQuery,
  useQueryClient,
} from "@tanstack/react-query";
import {
  SOURCE_DISCOVERY_ENTITY,
  SourceDiscoveryIpcChannel,
} from "../../../../../shared/channels/source-discovery.ts";
import type {
  DiscoveryScanState,
  FindingGroup,
} from "../../../../../shared/source-discovery/discovery-report.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { chooseNone } from "./chosen-sources.ts";

export interface LatestScan extends DiscoveryScanState {
  readonly scanId: number;
}

const PAGE_SIZE = 50;

/** The latest search for sources in this vault, or null when there was none. */
export function useLatestScan() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, SOURCE_DISCOVERY_ENTITY, "scan"],
    queryFn: async (): Promise<LatestScan | null> => {
      const latest = await ask(SourceDiscoveryIpcChannel.GET_LATEST_SCAN, { vaultId });
      if (!latest) return null;
      return { ...latest, ...(await ask(SourceDiscoveryIpcChannel.GET_SCAN_STATUS, { vaultId, ...latest })) };
    },
  });
}

/** What a search has found, page by page. */
export function useFindings(scanId: number, group: FindingGroup) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, SOURCE_DISCOVERY_ENTITY, scanId, group],
    initialPageParam: 1,
    queryFn: ({ pageParam: page }) =>
      ask(SourceDiscoveryIpcChannel.GET_SCAN_REPORT, { vaultId, scanId, group, page, pageSize: PAGE_SIZE }),
    getNextPageParam: ({ total }, pages) => (pages.length * PAGE_SIZE < total ? pages.length + 1 : undefined),
    placeholderData: keepPreviousData,
  });
}

/** Asks for something about the findings, and shows what has become of it. */
export function useDiscoveryRequest<Request>(
  send: (request: Request & { readonly vaultId: string }) => Promise<unknown>,
  failure: string,
) {
  const { id: vaultId } = useVault();
  const queries = useQueryClient();
  return useMutation({
    mutationFn: (request: Request) => send({ vaultId, ...request }),
    onError: (error) => notify("error", `${failure} ${explainBriefly(error)}`),
    onSettled: () =>
      queries.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, SOURCE_DISCOVERY_ENTITY] }),
  });
}

export const useStartScan = () =>
  useDiscoveryRequest<{ readonly roots?: readonly string[] }>(
    (request) => ask(SourceDiscoveryIpcChannel.START_SCAN, request),
    "The search could not begin.",
  );

export const useStopScan = () =>
  useDiscoveryRequest<{ readonly scanId: number }>(
    (request) => ask(SourceDiscoveryIpcChannel.CANCEL_SCAN, request),
    "The search could not be stopped.",
  );

export type StartScan = ReturnType<typeof useStartScan>;

/** Through the user's own folders when none is named. */
export function search(start: StartScan, roots?: readonly string[]): void {
  // What is chosen belongs to the search that found it.
  chooseNone();
  start.mutate(roots ? { roots } : {});
}
