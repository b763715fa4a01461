/*
 * Maps inline markdown nodes to marks. Plain styles need no more than their node type, while code,
 * links, highlights, superscripts and formulas also carry attributes read from the node. Where ||
 * undefined is used, an empty string is treated as missing; fields that are passed on directly
 * keep whatever the node holds.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

/**
 * The language may come under either of two names, and lang wins if both are filled.
 */
interface InlineCodeNode extends SyntaxNode {
  readonly value?: string;
  readonly lang?: string;
  readonly language?: string;
}

interface FormulaNode extends SyntaxNode {
  readonly isInline?: boolean;
}

interface HighlightNode extends SyntaxNode {
  readonly color?: string;
}

interface RaisedNode extends SyntaxNode {
  /** The name of the footnote that it is the sign of. */
  readonly footnote?: string;
}

interface LinkNode extends SyntaxNode {
  readonly url?: string;
  readonly title?: string | null;
}

export class Strong_Mark extends inlineAnnotation({ type: ANNOTATION_TYPES.STRONG, accepts: "strong" }) {}

export class Emphasis_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.EMPHASIS,
  accepts: "emphasis",
}) {}

export class InlineCode_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.CODE_INLINE,
  accepts: "inlineCode",
  // Empty code gives an undefined value, not an empty string.
  attributes: (node: InlineCodeNode) => ({
    language: node.lang || node.language || undefined,
    value: node.value || undefined,
  }),
}) {}

export class Link_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.LINK,
  accepts: "link",
  // The url is a string even if the node has none, whereas a null or empty title is dropped: {
  // title: null } gives just { url: "" }.
  attributes: (node: LinkNode) => ({ url: node.url ?? "", title: node.title || undefined }),
}) {}

export class Delete_Mark extends inlineAnnotation({ type: ANNOTATION_TYPES.DELETE, accepts: "delete" }) {}

export class Highlight_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.HIGHLIGHT,
  accepts: "highlight",
  // Passed on unchanged, so an empty color stays an empty string here.
  attributes: ({ color }: HighlightNode) => ({ color }),
}) {}

export class Superscript_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.SUPERSCRIPT,
  accepts: "superscript",
  // Undefined for a superscript that isn't the sign of a footnote.
  attributes: ({ footnote }: RaisedNode) => ({ footnote }),
}) {}

export class Subscript_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.SUBSCRIPT,
  accepts: "subscript",
}) {}

export class Formula_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.FORMULA,
  accepts: "formula",
  attributes: ({ isInline }: FormulaNode) => ({ isInline }),
}) {}
