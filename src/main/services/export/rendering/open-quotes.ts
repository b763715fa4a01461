import type { DocumentRow } from "../working-database/rows.ts";

const QUOTE = /"blockType":"blockquote"/;

export const isQuote = ({ metadata }: DocumentRow): boolean => metadata !== null && QUOTE.test(metadata);

/** The text of a quotation is repeated by the blocks in it. They take its place. */
export function* openQuotes(rows: Iterable<DocumentRow>): Generator<DocumentRow> {
  /** The depths of the quotations around. */
  const around: number[] = [];
  const place = (row: DocumentRow) =>
    around.length === 0 ? row : { ...row, depth: row.depth - around.length };
  let quote: DocumentRow | undefined;
  for (const row of rows) {
    if (quote && row.depth > quote.depth) around.push(quote.depth);
    else if (quote) yield place(quote);
    while (row.depth <= (around.at(-1) ?? -1)) around.pop();
    quote = isQuote(row) ? row : undefined;
    if (!quote) yield place(row);
  }
  if (quote) yield place(quote);
}
