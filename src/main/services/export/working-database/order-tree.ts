interface PlacedRow {
  readonly _id: number;
  readonly container: number | null;
  readonly sequence: number;
}

/** Puts the rows of a whole tree in order, each directly before what it contains. */
export function orderTree<Row extends PlacedRow>(rows: readonly Row[], rootId: number): Row[] {
  const contents = new Map<number | null, Row[]>();
  for (const row of rows) {
    const container = row._id === rootId ? null : row.container;
    const siblings = contents.get(container);
    if (siblings) siblings.push(row);
    else contents.set(container, [row]);
  }
  const ordered: Row[] = [];
  const waiting = contents.get(null) ?? [];
  for (let row = waiting.pop(); row; row = waiting.pop()) {
    ordered.push(row);
    const inside = contents.get(row._id);
    if (!inside) continue;
    inside.sort((a, b) => b.sequence - a.sequence || b._id - a._id);
    for (const next of inside) waiting.push(next);
  }
  return ordered;
}
