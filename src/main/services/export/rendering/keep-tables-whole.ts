import type { DocumentRow } from "../working-database/rows.ts";

const TABLE = /"blockType":"table"/;
const TABLE_PART = /"blockType":"table-(?:row|cell)"/;

/** The text of a table holds its rows and cells, which are blocks of their own as well. */
export function* keepTablesWhole(rows: Iterable<DocumentRow>): Generator<DocumentRow> {
  let table: DocumentRow | undefined;
  for (const row of rows) {
    if (table && row.depth <= table.depth) table = undefined;
    if (table && row.metadata && TABLE_PART.test(row.metadata)) continue;
    if (!table && row.metadata && TABLE.test(row.metadata)) table = row;
    yield row;
  }
}
