import { useQuery } from "@tanstack/react-query";
import type { AgentSettings } from "../../../../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";

const AGENTS_KEY = ["agents"];

/** The user's agents, the one that answers by default first. */
export const useAgents = () =>
  useQuery({
    queryKey: AGENTS_KEY,
    queryFn: () => ask<AgentSettings[]>(AgentIpcChannel.LIST_AGENTS),
    // Those of projects and connections come and go without a word.
    staleTime: 0,
  });

export const refetchAgents = (): Promise<void> => queryClient.invalidateQueries({ queryKey: AGENTS_KEY });
