import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { DataGridQueryResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { useRoute } from "../routing/route.ts";
import { rememberedPerVault } from "../search/remembered-per-vault.ts";

const KEPT_DOCUMENTS = 12;

/** The ids of the documents that were read, the latest first. */
const readDocuments = rememberedPerVault<readonly number[]>("recently-read", []);

/** Notes each document that the route leads to. */
export function useReadingMemory(): void {
  const { id } = useVault();
  const [screen, , document] = useRoute().parts;
  useEffect(() => {
    const documentId = Number(document);
    if (screen !== "browse" || !documentId) return;
    readDocuments(id).set((ids) =>
      [documentId, ...ids.filter((known) => known !== documentId)].slice(0, KEPT_DOCUMENTS),
    );
  }, [id, screen, document]);
}

/** Those that are still there. */
export function useRecentlyRead(): readonly UiBlock[] {
  const { id: database } = useVault();
  const ids = useStore(readDocuments(database));
  const { data: blocks = [] } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "recently-read", ids],
    queryFn: () =>
      ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, {
        ...{ database, entity: "blocks", sorts: [], pagination: { limit: KEPT_DOCUMENTS } },
        filters: [{ field: "_id", operator: "in", value: ids }],
      }),
    select: ({ data }) => data.toSorted((one, other) => ids.indexOf(one._id) - ids.indexOf(other._id)),
    enabled: ids.length > 0,
  });
  return blocks;
}
