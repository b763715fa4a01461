import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface TableNode extends SyntaxNode {
  /** One entry per column. */
  readonly align?: readonly (string | null)[] | null;
  /** Whether the first row names the columns, where it doesn't always do. */
  readonly hasHeaders?: boolean;
}

interface TableCellNode extends SyntaxNode {
  /** Over how many columns it goes. */
  readonly colSpan?: number;
}

export class Table_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE,
  accepts: "table",
  attributes: ({ align, hasHeaders }: TableNode) => ({ align: align ?? [], hasHeaders }),
}) {}

export class TableRow_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE_ROW,
  accepts: "tableRow",
}) {}

export class TableCell_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE_CELL,
  accepts: "tableCell",
  attributes: ({ colSpan }: TableCellNode) => ({ colSpan }),
}) {}
