/*
 * Turns Word's styled spans and highlights into inline annotations. Both node types are marked as
 * custom, and neither class defines a view for the UI here.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface StyledNode extends SyntaxNode {
  readonly style?: Readonly<Record<string, unknown>>;
}

interface HighlightNode extends SyntaxNode {
  readonly color?: string;
}

export class WordStyledSpan_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.STYLED_SPAN,
  accepts: "wordStyledSpan",
  isCustom: true,
  // The style record is passed on as it is, without picking or checking its members.
  attributes: ({ style }: StyledNode) => ({ style }),
}) {}

export class WordHighlight_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.HIGHLIGHT,
  accepts: "wordHighlight",
  isCustom: true,
  // An empty color becomes undefined.
  attributes: ({ color }: HighlightNode) => ({ color: color || undefined }),
}) {}
