import type { ExportedTree } from "./exported-tree.ts";
import { keepTablesWhole } from "./keep-tables-whole.ts";
import { leaveOutDefinitions } from "./leave-out-definitions.ts";
import { nameThoughts } from "./name-thoughts.ts";
import { nameTurns } from "./name-turns.ts";
import { openQuotes, type QuotedRow } from "./open-quotes.ts";
import { writeDetails } from "./write-details.ts";
import { writeEnvelopes } from "./write-envelopes.ts";

/** The blocks of a tree such that a reader finds each text once. */
export function rowsToShow(
  tree: ExportedTree,
  toText?: (lines: readonly string[]) => string,
): Iterable<QuotedRow> {
  const texts = leaveOutDefinitions(tree.rows);
  const rows = writeDetails(writeEnvelopes(keepTablesWhole(nameThoughts(texts)), toText), toText);
  return openQuotes(nameTurns({ ...tree, rows }));
}
