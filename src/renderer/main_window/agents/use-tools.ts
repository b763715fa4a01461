import { queryOptions, useQuery } from "@tanstack/react-query";
import { ActionRegistryIpcChannel } from "../../../../shared/channels/actions.ts";
import type { OfferedTool } from "../../../main/services/action-registry/catalog/list-offered-tools.ts";
import { ask } from "../bridge/ask.ts";
import { describeTool } from "./describe-tool.ts";

// Some of them come a moment after the window.
const FRESH_MS = 5000;

/** All that agents can do in the application. */
export const toolsQuery = queryOptions({
  queryKey: ["tools"],
  queryFn: async () =>
    (await ask<readonly OfferedTool[]>(ActionRegistryIpcChannel.LIST_TOOLS)).map(describeTool),
  staleTime: FRESH_MS,
  gcTime: Number.POSITIVE_INFINITY,
});

export const useTools = () => useQuery(toolsQuery);
