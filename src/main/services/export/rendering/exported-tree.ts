import type { PieceContext } from "../pieces/piece-context.ts";
import type { FootnoteDefinition } from "../pipeline/stage-metadata.ts";
import type { DocumentRow } from "../working-database/rows.ts";
import { AnsweredTexts } from "./answered-texts.ts";
import type { FileLinks } from "./links/file-links.ts";

const ROWS_BETWEEN_CHECKS = 1000;

/** A root block with all that is below it, in order. It can be a whole archive, so its rows pass only once. */
export interface ExportedTree<Row = DocumentRow> {
  readonly root: Row;
  /** The root first. */
  readonly rows: Iterable<Row>;
  readonly footnotes: readonly FootnoteDefinition[];
  /** That its blocks name. */
  readonly files?: FileLinks | undefined;
  readonly answered?: Pick<AnsweredTexts, "find"> | undefined;
}

/** What stands for the block in the document. */
export function textOf({ transformed_content, content }: DocumentRow): string {
  return transformed_content ?? content;
}

export interface StoredTree<Row> extends Partial<Pick<ExportedTree, "footnotes" | "files">> {
  readonly rootId: number;
  readonly rows: IterableIterator<Row>;
}

export interface ReadTree<Result> {
  readonly result: Result;
  readonly blockCount: number;
}

/** Nothing comes back for a root that is gone. Nothing can be written to the working database meanwhile. */
export function readTree<Row, Result>(
  context: PieceContext,
  { rootId, rows, footnotes = [], files }: StoredTree<Row>,
  use: (tree: ExportedTree<Row>) => Result,
): ReadTree<Result> | undefined {
  try {
    const first = rows.next();
    if (first.done) {
      context.logger.warn(`Empty tree for root ${rootId}`, { rootId });
      return undefined;
    }
    const root = first.value;
    const read = { blockCount: 1 };
    const answered = new AnsweredTexts(context.tempDb, rootId);
    const result = use({ root, rows: countRows(root, rows, read, context), footnotes, files, answered });
    return { result, ...read };
  } finally {
    rows.return?.();
  }
}

// Each generator function that is created takes room of its own, so none is created within another function: there can be
// hundreds of thousands of trees.
function* countRows<Row>(
  root: Row,
  others: Iterable<Row>,
  read: { blockCount: number },
  { cancellationToken }: PieceContext,
): Generator<Row> {
  yield root;
  for (const row of others) {
    if (++read.blockCount % ROWS_BETWEEN_CHECKS === 0) cancellationToken.throwIfCancelled();
    yield row;
  }
}
