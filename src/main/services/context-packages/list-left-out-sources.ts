/*
 * Lists sources that a package would lack, withheld ones first and then those that didn't fit,
 * each reduced to its ids and a reason.
 */
import type { LeftOutSource } from "../../../../shared/context-packages/package-results.ts";
import type { ResolvedSourceSet } from "../source-selection/resolved-source-set.ts";
import { findSourcesWithoutRoom } from "./chunks/find-sources-without-room.ts";

/**
 * Applies to both kinds together: with 150 withheld and 80 without room, only the first 50 of the
 * latter are named.
 */
const LONGEST_LIST = 200;
const NO_ROOM = "no room left";

/** Names the first of those that a package would lack. The accounting has their number. */
export function listLeftOutSources(found: ResolvedSourceSet): LeftOutSource[] {
  const withheld = found.sourceInventory.filter(({ status }) => status !== "included");
  return [...withheld, ...findSourcesWithoutRoom(found)]
    .slice(0, LONGEST_LIST)
    .map(({ sourceId, blockId, sourceUid, datastoreId, reason = NO_ROOM }) => ({
      ...{ sourceId, reason },
      ...(blockId !== undefined && { blockId }),
      ...(sourceUid !== undefined && { sourceUid }),
      ...(datastoreId !== undefined && { datastoreId }),
    }));
}
