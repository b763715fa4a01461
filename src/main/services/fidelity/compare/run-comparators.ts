/*
 * Runs the comparators over one inventory and one tree, and gathers their results by dimension.
 * They share a single matching of records to blocks, which is made here unless the caller hands
 * one in, so that all of them judge the same pairs.
 */
import type { DimensionMap } from "../../../../../shared/fidelity/dimension-result.ts";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import type { BlockTree } from "../vault/block-tree.ts";
import { type Comparator, matchInventory } from "./comparator.ts";
import { compareAttributes } from "./compare-attributes.ts";
import { compareComponentInventory } from "./compare-component-inventory.ts";
import { comparePropertyFlags } from "./compare-property-flags.ts";
import { compareRecordMatching } from "./compare-record-matching.ts";
import { compareResources } from "./compare-resources.ts";
import { compareStructuralElements } from "./compare-structural-elements.ts";
import { compareTags } from "./compare-tags.ts";
import { compareTextPreservation } from "./compare-text-preservation.ts";
import { compareTimestamps } from "./compare-timestamps.ts";

/** Measures what the vault has kept of a source. */
export function runComparators(
  inventory: SourceInventory,
  tree: BlockTree,
  matching = matchInventory(inventory, tree),
): DimensionMap {
  const measure = (compare: Comparator) => compare(inventory, tree, matching);
  // This one needs no matching and may have no result. The key is then left out of the map, and
  // computeOverallGrade goes by the core scores instead.
  const componentInventory = compareComponentInventory(inventory.componentInventory, tree);
  return {
    recordMatching: measure(compareRecordMatching),
    textPreservation: measure(compareTextPreservation),
    structuralElements: measure(compareStructuralElements),
    timestamps: measure(compareTimestamps),
    tags: measure(compareTags),
    resourceExtraction: measure(compareResources),
    propertyFlags: measure(comparePropertyFlags),
    attributes: measure(compareAttributes),
    ...(componentInventory && { componentInventory }),
  };
}
