import { useQuery } from "@tanstack/react-query";
import { CollectionEntity, CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { ProjectLinks } from "../../../../shared/collections/collection-results.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

/** Which collections belong to which projects. */
export function useProjectLinks() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, CollectionEntity.COLLECTIONS, "projects"],
    queryFn: async () =>
      (await ask<ProjectLinks>(CollectionIpcChannel.LIST_PROJECT_LINKS, { vaultId })).links,
  });
}
