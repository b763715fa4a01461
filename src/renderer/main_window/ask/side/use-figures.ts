import { useQuery } from "@tanstack/react-query";
import { ObservabilityIpcChannel } from "../../../../../shared/channels/observability.ts";
import { ask } from "../../bridge/ask.ts";
import { queryClient } from "../../queries/query-client.ts";

/** An answer can be there a while before what it took is written down. */
const REFETCH_MS = 5000;

const keyOf = (threadId: string) => ["thread-figures", threadId];

/** What a conversation took so far. */
export const useFigures = (threadId: string) =>
  useQuery({
    queryKey: keyOf(threadId),
    queryFn: () => ask(ObservabilityIpcChannel.DASHBOARD, { threadId }),
    refetchInterval: REFETCH_MS,
  });

/** For when an answer has ended. */
export const refetchFigures = (threadId: string): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: keyOf(threadId) });
