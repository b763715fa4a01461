import { useQuery } from "@tanstack/react-query";
import { EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import type { EmbeddingCoverage } from "../../../main/services/embeddings/embedding-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

const CHECK_INTERVAL_MS = 3_000;

/**
 * Which model reads the vault's texts, and how far it is with each source. Who doesn't follow it hears of each job that
 * begins, waits or ends.
 */
export function useCoverage({ enabled = true, isFollowed = false } = {}) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "embedding-coverage"],
    queryFn: () => ask(EmbeddingIpcChannel.GET_COVERAGE, { vaultId }),
    enabled,
    staleTime: 0,
    refetchInterval: ({ state }) =>
      isFollowed && (state.data?.trouble || state.data?.sources.some(isUnfinished))
        ? CHECK_INTERVAL_MS
        : false,
  });
}

const isUnfinished = ({ state }: EmbeddingCoverage["sources"][number]) =>
  state === "in-progress" || state === "to-do";
