import { parseRecord } from "../../../../../shared/values.ts";
import type { DocumentRow } from "../working-database/rows.ts";
import type { QuotedRow } from "./open-quotes.ts";

/** The pieces of a message all lie directly in it. Where each one was in its text, it tells itself. */
export function textDepthOf({ metadata }: DocumentRow): number {
  if (!metadata?.includes('"idPath"')) return 0;
  const { idPath } = parseRecord(metadata) ?? {};
  return Array.isArray(idPath) ? idPath.length : 0;
}

/** As the depth of such a row, it leaves out the quotations around the text. */
export const listDepthOf = (row: QuotedRow): number => textDepthOf(row) - (row.quotes?.length ?? 0);
