/*
 * Turns the loosely shaped list in a block's metadata into entities with fixed fields. Missing
 * metadata or a list that isn't an array gives an empty result, not an error.
 */
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { firstText } from "./first-text.ts";

/** Something embedded in a block or attached to it. */
export interface ComponentEntity {
  readonly componentId: string | undefined;
  readonly entityType: string;
  readonly entitySubtype: string | undefined;
  readonly relationship: string | undefined;
  readonly role: string | undefined;
  readonly properties: PlainRecord;
}

/** Leaves out what doesn't say what it is. */
export function readComponentEntities(metadata: PlainRecord | undefined): ComponentEntity[] {
  const items: unknown = metadata?.component_entities;
  if (!Array.isArray(items)) return [];
  // Items that aren't records go first, because the lookups below read properties from them.
  return items.filter(isRecord).flatMap((item) => {
    // The type may stand under any of three names; an item with none of them is dropped.
    const entityType = firstText(item, "entity_type", "type", "kind");
    if (entityType === undefined) return [];
    return {
      componentId: firstText(item, "component_id"),
      entityType,
      entitySubtype: firstText(item, "entity_subtype"),
      relationship: firstText(item, "relationship"),
      role: firstText(item, "role"),
      properties: isRecord(item.entity_properties) ? item.entity_properties : {},
    };
  });
}
