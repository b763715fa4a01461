import type { DocumentRow } from "../working-database/rows.ts";
import type { ExportedTree } from "./exported-tree.ts";
import { nameTurns } from "./name-turns.ts";
import { openQuotes } from "./open-quotes.ts";
import { writeEnvelopes } from "./write-envelopes.ts";

/** The blocks of a tree such that a reader finds each text once. */
export function rowsToShow(tree: ExportedTree): Iterable<DocumentRow> {
  return nameTurns({ ...tree, rows: writeEnvelopes(openQuotes(tree.rows)) });
}
