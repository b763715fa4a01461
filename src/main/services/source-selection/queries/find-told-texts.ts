import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ReadQuotes } from "../../vault-query/documents/queries/read-quotes.ts";
import { ReadTables } from "../../vault-query/documents/queries/read-tables.ts";
import { findRepetitions } from "../../vault-query/reading/find-repetitions.ts";

interface PickedBlock {
  readonly _id: number;
  readonly container: number | null;
}

/** Any block may lie in another one that was picked, too. */
const NO_ROOT = 0;

/**
 * Of picked blocks, those whose words others of them hold: the parts of a quotation or a table, and messages that repeat how
 * they begin. So much of each block is read.
 */
export function findToldTexts(
  vault: QueryConnection,
  blocks: readonly PickedBlock[],
  mostChars: number,
): ReadonlySet<number> {
  const ids = blocks.map(({ _id }) => _id);
  const picked = new Set<number | null | undefined>(ids);
  const tables = new ReadTables(vault, NO_ROOT, mostChars);
  const quotes = new ReadQuotes(vault, NO_ROOT, mostChars);
  const repetitions = findRepetitions(vault, ids);
  const isTold = ({ _id, container }: PickedBlock): boolean =>
    picked.has(repetitions.get(_id)) ||
    (picked.has(container) && tables.isRead(_id)) ||
    (picked.has(quotes.findQuoteAround(_id)) && quotes.isRead(_id));
  return new Set(blocks.filter(isTold).map(({ _id }) => _id));
}
