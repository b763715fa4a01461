import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import type { ResolvedSourceSet } from "../../source-selection/resolved-source-set.ts";

/** The included sources beyond those whose texts were asked for. */
export function findSourcesWithoutRoom({
  sourceInventory,
  projectionSources,
}: ResolvedSourceSet): SourceInventoryItem[] {
  return sourceInventory.filter(({ status }) => status === "included").slice(projectionSources.length);
}
