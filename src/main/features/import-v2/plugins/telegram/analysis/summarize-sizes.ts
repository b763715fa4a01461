import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../../shared/vocabulary/size-bucket.ts";
import { countUp, type Tally } from "../../ai-conversations/tally.ts";

export const summarizeChatSizes = (perChatMessageCounts: number[], perChatParticipantCounts: number[]) => ({
  perChatMessageCounts,
  messageCountStats: computeDistributionStats(perChatMessageCounts),
  sizeDistribution: countBySize(perChatMessageCounts),
  perChatParticipantCounts,
  participantCountStats: computeDistributionStats(perChatParticipantCounts),
});

export const summarizeTextLengths = (perMessageTextLengths: number[]) => ({
  perMessageTextLengths,
  textLengthStats: computeDistributionStats(perMessageTextLengths),
  textLengthDistribution: countBySize(perMessageTextLengths),
});

function countBySize(sizes: readonly number[]): Tally {
  const counts: Tally = {};
  for (const size of sizes) countUp(counts, getSizeBucket(size));
  return counts;
}
