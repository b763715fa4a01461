import { computeDistributionStats } from "../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../shared/vocabulary/size-bucket.ts";
import { countUp, type Tally } from "./tally.ts";

/** How long the conversations of an export are. */
export function describeMessageCounts(perConversationMessageCounts: readonly number[]) {
  const sizeDistribution: Tally = {};
  for (const count of perConversationMessageCounts) countUp(sizeDistribution, getSizeBucket(count));
  return { messageCountStats: computeDistributionStats(perConversationMessageCounts), sizeDistribution };
}
