/*
 * Turns date nodes into marks; the annotation gets a default for each absent field, while the view
 * gets the format, parsed value and reference flag as they are.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface DateNode extends SyntaxNode {
  readonly dateString?: string;
  readonly value?: string;
  readonly format?: string;
  readonly parsed?: unknown;
  readonly data?: {
    readonly platform?: {
      readonly isReference?: boolean;
      readonly originalSyntax?: string;
      readonly rawSyntax?: string;
    };
  };
}

export class Date_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.DATE,
  accepts: "date",
  isCustom: true,
  attributes: (node: DateNode) => {
    const platform = node.data?.platform;
    // Empty text counts as absent, whereas parsed becomes null only when it is null or undefined,
    // so 0 or false is kept. For a node with just the value "May 1", both dateString and
    // originalSyntax are "May 1".
    return {
      dateString: node.dateString || node.value || "",
      format: node.format || "unknown",
      parsed: node.parsed ?? null,
      isReference: platform?.isReference ?? false,
      originalSyntax: node.value || platform?.originalSyntax || platform?.rawSyntax || "",
    };
  },
  forUI: (node) => ({
    value: node.dateString || node.value || "",
    metadata: { format: node.format, parsed: node.parsed, isReference: node.data?.platform?.isReference },
  }),
}) {}
