/*
 * Turns entityReference nodes into inline annotations. The stored attributes fill gaps in the node
 * from data.platform and end in fixed defaults, while the view for the UI mostly passes on what
 * the node tells, gaps included.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface EntityReferenceNode extends SyntaxNode {
  readonly value?: string;
  readonly category?: string;
  readonly name?: string;
  readonly index?: number;
  readonly entityId?: string;
  readonly confidence?: number;
  readonly data?: {
    readonly datasource?: string;
    readonly platform?: { readonly type?: string; readonly entityId?: string; readonly confidence?: number };
  };
}

export class EntityReference_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.ENTITY_REFERENCE,
  accepts: "entityReference",
  isCustom: true,
  attributes: (node: EntityReferenceNode) => {
    const platform = node.data?.platform;
    // An index of 0 is kept, but a confidence of 0 counts as missing: with no platform confidence
    // it becomes undefined. A datasource wins over platform.type, and without both the platform is
    // "unknown".
    return {
      category: node.category ?? "",
      name: node.name ?? "",
      index: node.index,
      platform: node.data?.datasource || platform?.type || "unknown",
      entityId: node.entityId || platform?.entityId || undefined,
      confidence: node.confidence || platform?.confidence || undefined,
    };
  },
  // No "unknown" is filled in here, and entityId comes from the node alone.
  forUI: (node) => ({
    value: node.name ?? "",
    metadata: {
      category: node.category,
      name: node.name,
      index: node.index,
      platform: node.data?.datasource || node.data?.platform?.type,
      entityId: node.entityId,
      originalValue: node.value,
    },
  }),
}) {}
