/*
 * Maps paragraphs, headings, quotes and code blocks to block annotations. The transformers mostly
 * replace missing or empty fields with a default; the paragraph instead changes its rank, which
 * settles how it nests with blocks over the same text.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface HeadingNode extends SyntaxNode {
  readonly depth?: number;
}

interface BlockquoteNode extends SyntaxNode {
  readonly data?: { readonly cite?: string };
}

interface CodeNode extends SyntaxNode {
  readonly lang?: string | null;
  readonly meta?: string | null;
}

export class Paragraph_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.PARAGRAPH,
  accepts: "paragraph",
}) {
  // Inside whatever other block covers the same text.
  override get rank(): number {
    // Scales the inherited rank, so it follows any change there: 10 would become 15. A base of 0
    // would leave no difference.
    return super.rank * 1.5;
  }
}

export class Heading_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.HEADING,
  accepts: "heading",
  // A depth that is missing or 0 gives level 1.
  attributes: (node: HeadingNode) => ({ level: node.depth || 1 }),
}) {}

export class Blockquote_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.BLOCKQUOTE,
  accepts: "blockquote",
  attributes: (node: BlockquoteNode) => ({ cite: node.data?.cite || undefined }),
}) {}

export class Fence_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.FENCE,
  accepts: "code",
  // The language wins; a fence with lang null and meta "m" gets info "m", and one with neither
  // gets an empty string.
  attributes: (node: CodeNode) => ({ info: node.lang || node.meta || "" }),
}) {}
