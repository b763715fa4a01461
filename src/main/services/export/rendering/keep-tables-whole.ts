import { TABLE, TABLE_PART } from "../../../database/vault/schema/vault-indexes.ts";
import type { DocumentRow } from "../working-database/rows.ts";

type PlacedRow = Pick<DocumentRow, "depth" | "metadata">;

/** The text of a table holds its rows and cells, which are blocks of their own as well. */
export function* keepTablesWhole<Row extends PlacedRow>(rows: Iterable<Row>): Generator<Row> {
  let table: Row | undefined;
  for (const row of rows) {
    if (table && row.depth <= table.depth) table = undefined;
    if (table && row.metadata?.includes(TABLE_PART)) continue;
    if (!table && row.metadata?.includes(TABLE)) table = row;
    yield row;
  }
}
