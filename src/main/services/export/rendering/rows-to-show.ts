import type { DocumentRow } from "../working-database/rows.ts";
import type { ExportedTree } from "./exported-tree.ts";
import { keepTablesWhole } from "./keep-tables-whole.ts";
import { nameTurns } from "./name-turns.ts";
import { openQuotes } from "./open-quotes.ts";
import { writeDetails } from "./write-details.ts";
import { writeEnvelopes } from "./write-envelopes.ts";

/** The blocks of a tree such that a reader finds each text once. */
export function rowsToShow(
  tree: ExportedTree,
  toText?: (lines: readonly string[]) => string,
): Iterable<DocumentRow> {
  const rows = keepTablesWhole(openQuotes(tree.rows));
  return nameTurns({ ...tree, rows: writeDetails(writeEnvelopes(rows, toText), toText) });
}
