import { useQuery } from "@tanstack/react-query";
import type { ActionCatalog } from "../../../main/services/action-registry/catalog/build-action-catalog.ts";
import { runAction } from "../bridge/run-action.ts";
import { describeTool, type Tool } from "./describe-tool.ts";

/** All that agents can do in the application. */
export const useTools = () =>
  useQuery({
    queryKey: ["tools"],
    queryFn: async (): Promise<readonly Tool[]> => {
      const { actions } = await runAction<ActionCatalog>("action.list", {});
      return actions.map(describeTool);
    },
  });
