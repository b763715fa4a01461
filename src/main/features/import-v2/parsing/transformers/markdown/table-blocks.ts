import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface TableNode extends SyntaxNode {
  /** One entry per column. */
  readonly align?: readonly (string | null)[] | null;
}

export class Table_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE,
  accepts: "table",
  attributes: (node: TableNode) => ({ align: node.align ?? [] }),
}) {}

export class TableRow_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE_ROW,
  accepts: "tableRow",
}) {}

export class TableCell_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE_CELL,
  accepts: "tableCell",
}) {}
