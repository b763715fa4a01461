import { sumCounts } from "./count-elements.ts";
import type { ResourceSummary, SourceInventory } from "./source-inventory.ts";

type Derived =
  "recordCount" | "contentChars" | "binaryChars" | "formatOverhead" | "contentDensity" | "elements";

export const NO_RESOURCES: ResourceSummary = {
  total: 0,
  byMimeType: {},
  totalBase64Chars: 0,
  estimatedBinaryBytes: 0,
};

/** Completes what an analyzer has found by what follows from its records. */
export function buildInventory(
  { pluginId, filePath, fileSize, fileHash, records, ...found }: Omit<SourceInventory, Derived>,
  { isDensityCapped = true } = {},
): SourceInventory {
  const contentChars = records.reduce((sum, record) => sum + record.contentChars, 0);
  const binaryChars = found.resources.totalBase64Chars;
  const density = fileSize === 0 ? 0 : contentChars / fileSize;
  return {
    pluginId,
    filePath,
    fileSize,
    fileHash,
    recordCount: records.length,
    contentChars,
    binaryChars,
    formatOverhead: Math.max(0, fileSize - contentChars - binaryChars),
    contentDensity: isDensityCapped ? Math.min(1, density) : density,
    records,
    elements: sumCounts(records.map(({ elements }) => elements)),
    ...found,
  };
}
