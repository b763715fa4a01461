import { useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { V2PluginInfo } from "../../../main/features/import-v2/pipeline/v2-plugin-registry.ts";
import { ask } from "../bridge/ask.ts";

/** What can read the exports of one service. */
export type Importer = V2PluginInfo;

/** All importers that there are. */
export const useImporters = ({ enabled = true } = {}) =>
  useQuery({
    queryKey: ["importers"],
    queryFn: () => ask<readonly Importer[]>(V2TestIpcChannel.GET_PLUGINS),
    staleTime: Number.POSITIVE_INFINITY,
    enabled,
  });
