import type { QuotedRow } from "./open-quotes.ts";
import { listDepthOf } from "./text-depth.ts";

interface Item {
  /** In its tree, and as it is shown. */
  readonly depth: number;
  readonly shownDepth: number;
  readonly textDepth: number;
}

const ITEM = /"blockType":"listItem"/;

/** The pieces of a message all lie directly in it. What belongs to an item of a list is put into that item. */
export function* nestItems(rows: Iterable<QuotedRow>): Generator<QuotedRow> {
  const around: Item[] = [];
  for (const row of rows) {
    const { depth, metadata } = row;
    const isItem = metadata !== null && ITEM.test(metadata);
    const textDepth = isItem || around.length > 0 ? listDepthOf(row) : 0;
    const isOutside = (item: Item) =>
      depth < item.depth || (depth === item.depth && textDepth <= item.textDepth);
    while (around.length > 0 && isOutside(around.at(-1)!)) around.pop();
    const item = around.at(-1);
    const shownDepth = item ? item.shownDepth + Math.max(1, depth - item.depth) : depth;
    if (isItem) around.push({ depth, shownDepth, textDepth });
    yield shownDepth === depth ? row : { ...row, depth: shownDepth };
  }
}
