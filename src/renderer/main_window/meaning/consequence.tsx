/*
 * Warns that entries will be read again, if the vault’s statistics count any items.
 */
import { useQuery } from "@tanstack/react-query";
import { EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import { ask } from "../bridge/ask.ts";
import { useVault } from "../queries/vault-context.ts";

/** What another model means for a vault that was read before. */
export function Consequence() {
  const { id: vaultId } = useVault();
  const { data } = useQuery({
    queryKey: ["embedding-stats", vaultId],
    queryFn: () => ask(EmbeddingIpcChannel.GET_STATS, { vaultId }),
    staleTime: 0,
  });
  // Shows nothing while the numbers are loading, when there are none to be had, or when the total
  // is 0: then nothing has to be read again.
  if (!data?.totalItems) return null;
  return (
    <p className="mt-2">
      What another model has read is read again. Until that is done, the search by meaning finds only a part.
    </p>
  );
}
