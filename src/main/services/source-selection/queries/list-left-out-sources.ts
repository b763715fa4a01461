import type { LeftOutSource } from "../../../../../shared/context-packages/package-results.ts";
import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";

const LONGEST_LIST = 200;
const NO_ROOM = "no room left";

/** Names the first of those that are missing from the texts. The accounting has their number. */
export function listLeftOutSources(
  inventory: readonly SourceInventoryItem[],
  textCount: number,
): LeftOutSource[] {
  const withheld = inventory.filter(({ status }) => status !== "included");
  return [...withheld, ...findSourcesWithoutRoom(inventory, textCount)]
    .slice(0, LONGEST_LIST)
    .map(({ sourceId, blockId, sourceUid, datastoreId, reason = NO_ROOM }) => ({
      sourceId,
      reason,
      ...(blockId !== undefined && { blockId }),
      ...(sourceUid !== undefined && { sourceUid }),
      ...(datastoreId !== undefined && { datastoreId }),
    }));
}

/** For those who may not read all of the vault: the source id of a file is its path. */
export function withoutNamesOfWithheld(leftOut: readonly LeftOutSource[]): LeftOutSource[] {
  return leftOut.map((source, index) =>
    source.reason === NO_ROOM ? source : { sourceId: `left-out:${index}`, reason: source.reason },
  );
}

/** The texts are those of the first included sources. */
export function findSourcesWithoutRoom(
  inventory: readonly SourceInventoryItem[],
  textCount: number,
): SourceInventoryItem[] {
  return inventory.filter(({ status }) => status === "included").slice(textCount);
}
