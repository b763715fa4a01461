import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DerivedText } from "../../augmentation/texts/texts-of-source.ts";
import type { PackagedContent } from "../../context-packages/records/deleted-content.ts";

interface Whole {
  readonly datastoreIds: readonly number[];
  readonly documentId?: number | undefined;
}

/** By what packages know it: they may hold a datastore's entries, those of one document, or what was derived from them. */
export function toPackagedContent(
  vault: QueryConnection,
  { datastoreIds, documentId }: Whole,
  texts: readonly DerivedText[],
): PackagedContent {
  const blockIds = texts.map(({ id }) => id);
  if (documentId === undefined) return { datastoreIds, blockIds };
  const paragraphs = vault.all<{ id: number }>("SELECT _id AS id FROM block WHERE root_id = ?", documentId);
  const [projectDatastoreId] = datastoreIds;
  return { datastoreIds: [], blockIds: [...blockIds, ...paragraphs.map(({ id }) => id)], projectDatastoreId };
}
