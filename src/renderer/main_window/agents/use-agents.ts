import { useQuery } from "@tanstack/react-query";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { tellAgentName } from "./tell-agent-name.ts";

const AGENTS_KEY = ["agents"];

/** The user's agents, the one that answers by default first. */
export const useAgents = () =>
  useQuery({
    queryKey: AGENTS_KEY,
    queryFn: async () => {
      const agents = await ask(AgentIpcChannel.LIST_AGENTS);
      return agents.map((agent) => ({ ...agent, name: tellAgentName(agent.name) }));
    },
    // Those of projects and connections come and go without a word.
    staleTime: 0,
  });

export const refetchAgents = (): Promise<void> => queryClient.invalidateQueries({ queryKey: AGENTS_KEY });
