import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type StoredWords, searchedWordsOf } from "../../../database/vault/searched-words-of.ts";

const SELECT_WORDS = "SELECT content, annotations_text, metadata FROM block WHERE _id = ?";

/** The texts by which a block is found once these of its columns have changed. */
export function searchedColumns(
  vault: QueryConnection,
  rowId: number,
  changed: Readonly<Record<string, unknown>>,
): Record<string, string | null> {
  if (!("content" in changed || "annotations_text" in changed || "metadata" in changed)) return {};
  const stored = vault.get<StoredWords>(SELECT_WORDS, rowId);
  if (!stored) return {};
  const { propertyText, searchedText } = searchedWordsOf({ ...stored, ...changed });
  return { property_text: propertyText, searched_text: searchedText };
}
