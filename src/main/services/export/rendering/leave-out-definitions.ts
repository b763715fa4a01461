import type { DocumentRow } from "../working-database/rows.ts";

/** Of an address, as people also write "[Bob]: Hi". */
const DEFINITION =
  /^\[(?!\^)[^\]\n]+\]:\s+(?:<[^<>\n]*>|[^\s<>]*[./#:]\w[^\s<>]*)(?:\s+(?:"[^"]*"|'[^']*'|\([^()]*\)))?\s*$/;
const PARAGRAPH = '"blockType":"paragraph"';

/** In markdown, such a line only tells where a link elsewhere leads. That link knows it by itself. */
export function* leaveOutDefinitions<Row extends DocumentRow>(rows: Iterable<Row>): Generator<Row> {
  for (const row of rows) {
    if (!DEFINITION.test(row.content) || !row.metadata?.includes(PARAGRAPH)) yield row;
  }
}
