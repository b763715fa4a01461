import type { DocumentRow } from "../working-database/rows.ts";

const QUOTE = /"blockType":"blockquote"/;

export const isQuote = ({ metadata }: DocumentRow): boolean => metadata !== null && QUOTE.test(metadata);

export type QuotedRow = DocumentRow & {
  /** The ids of the quotations around it, outer ones first. */
  readonly quotes?: readonly number[];
};

/** The text of a quotation is repeated by the blocks in it. They take its place. */
export function* openQuotes(rows: Iterable<DocumentRow>): Generator<QuotedRow> {
  const around: DocumentRow[] = [];
  const place = (row: DocumentRow): QuotedRow =>
    around.length === 0
      ? row
      : { ...row, depth: row.depth - around.length, quotes: around.map(({ _id }) => _id) };
  let quote: DocumentRow | undefined;
  for (const row of rows) {
    if (quote && row.depth > quote.depth) around.push(quote);
    else if (quote) yield place(quote);
    while (row.depth <= (around.at(-1)?.depth ?? -1)) around.pop();
    quote = isQuote(row) ? row : undefined;
    if (!quote) yield place(row);
  }
  if (quote) yield place(quote);
}
