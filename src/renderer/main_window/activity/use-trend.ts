/*
 * Asks the main process for a vault's activity over a number of days. That number is part of the
 * key, so each span is cached by itself, and the former one stays on show while another loads.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

/** How much came, changed and went on each of the last days. */
export function useTrend(days: number) {
  const { id: vaultId } = useVault();
  const channel = VaultIpcChannel.ACTIVITY_TREND;
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, channel, days],
    queryFn: () => ask(channel, { vaultId, days }),
    placeholderData: keepPreviousData,
  });
}
