import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import { MARKDOWN } from "../../../../shared/datasources/sources/markdown.ts";
import { LOCAL_AI_PLUGIN_IDS, type LocalAiAppHomeDiscovery } from "../../../../shared/imports/local-ai.ts";
import { ask } from "../bridge/ask.ts";
import { changeDraft, draftStore } from "./import-draft.ts";

/** A folder of this computer in which an assistant keeps its sessions. */
export interface AppHome {
  readonly kind: string;
  readonly path: string;
}

export const useAppHomes = (): readonly AppHome[] =>
  useQuery({ queryKey: ["app-homes"], queryFn: findAppHomes, staleTime: 60_000 }).data ?? [];

async function findAppHomes(): Promise<readonly AppHome[]> {
  const found = await Promise.all(
    LOCAL_AI_PLUGIN_IDS.map(async (pluginId) => {
      const request = { pluginId };
      const { candidates } = await ask<LocalAiAppHomeDiscovery>(
        V2TestIpcChannel.LOCAL_AI_DISCOVER_APP_HOME,
        request,
      );
      return candidates
        .filter(({ status }) => status === "available")
        .map(({ path }) => ({ kind: pluginId, path }));
    }),
  );
  return found.flat();
}

/** Nobody has to look for a folder that is known. A source that is updated has its own. */
export function useKnownPath(kind: string, sourceUri: string | null | undefined): void {
  const home = useAppHomes().find((each) => each.kind === kind);
  const isFolderInUse = home !== undefined || kind === FILESYSTEM.id || kind === MARKDOWN.id;
  const path = (isFolderInUse && sourceUri) || home?.path;
  useEffect(() => {
    if (path !== undefined && draftStore.value.paths.length === 0) changeDraft({ paths: [path] });
  }, [path]);
}
