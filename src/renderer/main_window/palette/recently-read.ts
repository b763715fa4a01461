/*
 * Gives the blocks last read in the current vault, through a query whose key holds the stored ids,
 * so that a change of these fetches anew.
 */
import { useQuery } from "@tanstack/react-query";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { useStore } from "../bridge/store.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { fetchLastRead, lastRead } from "../reading/last-read.ts";

export function useRecentlyRead(): readonly UiBlock[] {
  const { id } = useVault();
  const ids = useStore(lastRead(id));
  // An empty list until the first answer.
  const { data: documents = [] } = useQuery({
    queryKey: [QueryFamily.CONTENT, id, "recently-read", ids],
    queryFn: () => fetchLastRead(id),
  });
  return documents;
}
