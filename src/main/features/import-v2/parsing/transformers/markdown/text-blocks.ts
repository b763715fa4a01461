import type { Blockquote, Heading } from "mdast";
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";

export class Paragraph_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.PARAGRAPH,
  accepts: "paragraph",
}) {
  // Inside whatever else covers the same text.
  override get rank(): number {
    return super.rank * 1.5;
  }
}

export class Heading_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.HEADING,
  accepts: "heading",
  attributes: (node: Partial<Heading> & { type: "heading" }) => ({ level: node.depth || 1 }),
}) {}

export class Blockquote_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.BLOCKQUOTE,
  accepts: "blockquote",
  attributes: (node: Blockquote & { data?: { cite?: string } }) => ({ cite: node.data?.cite || undefined }),
}) {}
