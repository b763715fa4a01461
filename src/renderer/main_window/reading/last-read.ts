/*
 * Keeps a short list of document ids per vault and loads their blocks in that order.
 */
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { rememberedPerVault } from "../bridge/remembered-per-vault.ts";
import { queryRows, type RowQuery } from "../queries/query-rows.ts";

const KEPT_DOCUMENTS = 20;

/** The ids of the documents that somebody opened to read, the latest first. */
export const lastRead = rememberedPerVault<readonly number[]>("recently-read", []);

export function noteReading(vaultId: string, documentId: number): void {
  // An id is taken out before it goes to the front, so none stands twice: reading 5 after [3, 5,
  // 8] gives [5, 3, 8].
  lastRead(vaultId).set((ids) =>
    [documentId, ...ids.filter((known) => known !== documentId)].slice(0, KEPT_DOCUMENTS),
  );
}

/** Those that are still there. */
export async function fetchLastRead(database: string): Promise<readonly UiBlock[]> {
  const ids = lastRead(database).value;
  if (ids.length === 0) return [];
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    sorts: [],
    pagination: { limit: KEPT_DOCUMENTS },
    filters: [{ field: "_id", operator: "in", value: ids }],
  };
  const { data } = await queryRows(request);
  // The query asks for no order, so the place of each id in the list decides.
  return data.toSorted((one, other) => ids.indexOf(one._id) - ids.indexOf(other._id));
}
