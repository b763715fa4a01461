/*
 * Fetches all links between collections and projects of the vault as one list, cached under the
 * key from link-to-project.ts, so that callers look up their own pairs.
 */
import { useQuery } from "@tanstack/react-query";
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { ask } from "../bridge/ask.ts";
import { useVault } from "../queries/vault-context.ts";
import { keyOfProjectLinks } from "./link-to-project.ts";

/** Which collections belong to which projects. */
export function useProjectLinks() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: keyOfProjectLinks(vaultId),
    queryFn: async () => (await ask(CollectionIpcChannel.LIST_PROJECT_LINKS, { vaultId })).links,
  });
}
