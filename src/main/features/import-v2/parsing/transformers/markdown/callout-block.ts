/*
 * Turns a callout node into a block annotation, filling in defaults for what its data leaves out.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface CalloutNode extends SyntaxNode {
  readonly data?: {
    readonly calloutType?: string;
    readonly rawType?: string;
    readonly title?: unknown;
    readonly fold?: string;
    /** The first paragraph is its title. */
    readonly isTitled?: boolean;
  };
}

export class Callout_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.CALLOUT,
  accepts: "obsidianCallout",
  isCustom: true,
  attributes: ({ data = {} }: CalloutNode) => {
    // Without data, the type and icon are both "note", fold is "none", the title is empty and
    // rawType stays undefined. A title that is no string counts as empty.
    const { calloutType = "note", rawType, title, fold = "none", isTitled } = data;
    return {
      title: typeof title === "string" ? title : "",
      icon: calloutType,
      fold,
      rawType,
      calloutType,
      isTitled,
    };
  },
}) {}
