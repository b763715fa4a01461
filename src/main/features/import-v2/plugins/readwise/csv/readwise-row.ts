/** The columns of an exported table that are read. Others may stand beside them. */
export type ReadwiseColumn =
  | "Highlight"
  | "Book Title"
  | "Book Author"
  | "Amazon Book ID"
  | "Note"
  | "Highlight Note"
  | "Color"
  | "Tags"
  | "Document tags"
  | "Location Type"
  | "Location"
  | "Highlighted at";

/** One highlight. A short row lacks its last columns. */
export type ReadwiseRow = Readonly<Partial<Record<ReadwiseColumn, string>>>;

export interface BookGroup {
  /** The first row. */
  readonly row: ReadwiseRow;
  readonly children: ReadwiseRow[];
}

export const isBlank = (cell: string | undefined): boolean => !cell?.trim();

export const bookKeyOf = (row: ReadwiseRow): string =>
  `${row["Book Title"] ?? ""} - ${row["Book Author"] ?? ""}`;

/** By their keys, in the order in which they first appear. */
export function groupByBook(rows: readonly ReadwiseRow[]): Map<string, BookGroup> {
  const groups = new Map<string, BookGroup>();
  for (const row of rows) {
    const key = bookKeyOf(row);
    const group = groups.get(key);
    if (group) group.children.push(row);
    else groups.set(key, { row, children: [row] });
  }
  return groups;
}
