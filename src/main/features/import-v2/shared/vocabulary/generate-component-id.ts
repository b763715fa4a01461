import type { EntityType } from "./entity-type.ts";

/** Names a thing that is embedded in a block, by its place among the block's things of that type. */
export function generateComponentId(index: number, entityType: EntityType): string {
  return `comp_${entityType.toLowerCase()}_${String(index).padStart(3, "0")}`;
}
