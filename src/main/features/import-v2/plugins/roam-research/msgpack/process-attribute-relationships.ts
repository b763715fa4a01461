/*
 * Adds to a block's metadata the attributes that it stands for: references to their keys, and a
 * list of keys with values. The block handed in stays as it is.
 */
import type { AttributeRelationship } from "./attribute-index.ts";
import type { DatabaseBlockRowInterface } from "./database-block-row.ts";

interface Ref {
  readonly sourceUid: string;
  readonly type: string;
}

/** Tells a block which attributes of other blocks it is. */
export function processAttributeRelationships(
  block: DatabaseBlockRowInterface,
  relationships: readonly AttributeRelationship[],
): DatabaseBlockRowInterface {
  if (relationships.length === 0) return block;
  const { refs = [], attributeInfo = [] } = block.metadata as {
    readonly refs?: readonly Ref[];
    readonly attributeInfo?: readonly object[];
  };
  const known = new Set(refs.map(({ sourceUid }) => sourceUid));
  const keys = new Set(relationships.map(({ attribute }) => attribute.attributeKeyUid));
  // Leaves out empty keys and those already referred to. With a reference to A and relationships
  // of keys A, B and B, only B is added, once, while `attributeInfo` gets all three.
  const newKeys = [...keys].filter((uid) => uid && !known.has(uid));
  const attributes = relationships.map(({ attribute: { attributeKeyUid, attributeValue } }) => ({
    type: "attributeOf",
    attributeKeyUid,
    attributeValue,
  }));
  return {
    ...block,
    metadata: {
      ...block.metadata,
      refs: [...refs, ...newKeys.map((sourceUid) => ({ sourceUid, type: "attribute" }))],
      attributeInfo: [...attributeInfo, ...attributes],
    },
  };
}
