import { TABLE_PART } from "../../../database/vault/schema/vault-indexes.ts";
import type { DocumentRow } from "../working-database/rows.ts";

const TABLE = '"blockType":"table"';

/** The text of a table holds its rows and cells, which are blocks of their own as well. */
export function* keepTablesWhole(rows: Iterable<DocumentRow>): Generator<DocumentRow> {
  let table: DocumentRow | undefined;
  for (const row of rows) {
    if (table && row.depth <= table.depth) table = undefined;
    if (table && row.metadata?.includes(TABLE_PART)) continue;
    if (!table && row.metadata?.includes(TABLE)) table = row;
    yield row;
  }
}
