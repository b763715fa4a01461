import { queryOptions, useQuery } from "@tanstack/react-query";
import { ActionRegistryIpcChannel } from "../../../../shared/channels/actions.ts";
import { ask } from "../bridge/ask.ts";
import { remembered } from "../bridge/remembered.ts";
import { describeTool, type Tool } from "./describe-tool.ts";

/** Those of the last time. What agents have done is shown at once, and would else be named a moment later. */
const known = remembered<readonly Tool[]>("tools", []);

/** All that agents can do in the application. */
export const toolsQuery = queryOptions({
  queryKey: ["tools"],
  queryFn: async (): Promise<readonly Tool[]> => {
    const offered = await ask(ActionRegistryIpcChannel.LIST_TOOLS);
    const tools = offered.map(describeTool);
    known.set(tools);
    return tools;
  },
  placeholderData: () => (known.value.length > 0 ? known.value : undefined),
});

export const useTools = () => useQuery(toolsQuery);
