/*
 * Folds several analyses into one, pair by pair from the left. Each pair is first added up, and
 * then the fields for which a sum would be wrong are laid over the result: flags, maxima, account
 * details, dates and statistics. Statistics are worked out anew from the joined per-item lists, by
 * the same functions that the collectors use, which is why an analysis has to carry those lists.
 */
import { TimeSpan } from "../../shared/time-span.ts";
import { addCounts } from "../ai-conversations/tally.ts";
import { summarizeSizes } from "./message-analysis.ts";
import type { XTwitterAnalysis } from "./source-analysis.ts";
import { summarizeEngagement, summarizeTextLengths } from "./tweet-analysis.ts";

/**
 * Leaves out the keys that hold a plain number. The helpers below look up a field within a
 * section, so they need keys that hold objects.
 */
type Section = Exclude<keyof XTwitterAnalysis, "version" | `total${string}`>;

export function mergeXTwitterAnalyses(analyses: readonly XTwitterAnalysis[]): XTwitterAnalysis {
  // Without a starting value, `reduce` would throw a less telling TypeError on an empty list.
  if (analyses.length === 0) {
    throw new Error("mergeXTwitterAnalyses: at least one analysis is required");
  }
  // A single analysis comes back as the same object, not as a copy.
  return analyses.reduce(mergeTwo);
}

/** Most numbers are added up. What stands beside them can't be. */
function mergeTwo(left: XTwitterAnalysis, right: XTwitterAnalysis): XTwitterAnalysis {
  // Spread first in each section below, so that the fields named after it win. A new field that
  // mustn't be added up needs its own line there.
  const sums = addCounts(left, right);
  // For numbers that may describe the same things twice: 120 and 150 followers give 150, not 270.
  // For unique participants and senders the result is a lower bound, since the analyses hold no
  // ids to compare.
  const larger = <Name extends Section>(section: Name, field: keyof XTwitterAnalysis[Name]) =>
    Math.max(Number(left[section][field]), Number(right[section][field]));
  const either = <Name extends Section>(section: Name, field: keyof XTwitterAnalysis[Name]) =>
    Boolean(left[section][field] || right[section][field]);
  // The cast isn't checked: name only fields that hold lists of numbers. The left items come
  // first, so lists with one entry per post stay in step with each other.
  const joined = <Name extends Section>(section: Name, field: keyof XTwitterAnalysis[Name]) =>
    [left, right].flatMap((analysis) => analysis[section][field] as number[]);
  // The count of threads follows from this list: [3, 2] and [4] give [3, 2, 4], so 3 threads.
  const threads = joined("tweetTypes", "perThreadTweetCounts");
  return {
    ...sums,
    version: 1,
    export: {
      ...sums.export,
      accountId: left.export.accountId ?? right.export.accountId,
      accountCreatedAt: left.export.accountCreatedAt ?? right.export.accountCreatedAt,
      username: left.export.username ?? right.export.username,
      hasManifest: either("export", "hasManifest"),
      hasDMs: either("export", "hasDMs"),
      hasGroupDMs: either("export", "hasGroupDMs"),
      manifestDataTypeCount: larger("export", "manifestDataTypeCount"),
    },
    temporal: { ...sums.temporal, ...mergeTimes(left.temporal, right.temporal) },
    tweetTypes: { ...sums.tweetTypes, perThreadTweetCounts: threads, threadCount: threads.length },
    contentStructure: {
      ...sums.contentStructure,
      ...summarizeTextLengths(joined("contentStructure", "perTweetTextLengths")),
    },
    entities: { ...sums.entities, maxMediaPerTweet: larger("entities", "maxMediaPerTweet") },
    engagement: {
      ...sums.engagement,
      ...summarizeEngagement(
        joined("engagement", "perTweetFavoriteCounts"),
        joined("engagement", "perTweetRetweetCounts"),
      ),
      followersCount: larger("engagement", "followersCount"),
      followingCount: larger("engagement", "followingCount"),
    },
    directMessages: {
      ...sums.directMessages,
      ...summarizeSizes(
        joined("directMessages", "perDMConversationMessageCounts"),
        joined("directMessages", "perGroupConversationMessageCounts"),
      ),
      uniqueDMParticipants: larger("directMessages", "uniqueDMParticipants"),
      uniqueGroupSenders: larger("directMessages", "uniqueGroupSenders"),
    },
    archiveStructure: {
      ...sums.archiveStructure,
      mediaDirectoryCount: larger("archiveStructure", "mediaDirectoryCount"),
      manifestDataTypeCount: larger("archiveStructure", "manifestDataTypeCount"),
      hasManifest: either("archiveStructure", "hasManifest"),
      hasCommunityTweets: either("archiveStructure", "hasCommunityTweets"),
      hasTwitterCircleTweets: either("archiveStructure", "hasTwitterCircleTweets"),
    },
    dataQuality: {
      ...sums.dataQuality,
      blockedAccountCount: larger("dataQuality", "blockedAccountCount"),
      mutedAccountCount: larger("dataQuality", "mutedAccountCount"),
    },
  };
}

/**
 * Puts both ends of both sides into one span. The days are taken from that span because a sum
 * would count an overlap twice and miss a gap between the two.
 */
function mergeTimes(left: XTwitterAnalysis["temporal"], right: XTwitterAnalysis["temporal"]) {
  const tweets = new TimeSpan();
  const messages = new TimeSpan();
  for (const { earliestTweet, latestTweet, earliestDM, latestDM } of [left, right]) {
    tweets.add(earliestTweet).add(latestTweet);
    messages.add(earliestDM).add(latestDM);
  }
  return {
    earliestTweet: tweets.earliest,
    latestTweet: tweets.latest,
    earliestDM: messages.earliest,
    latestDM: messages.latest,
    tweetDateSpanDays: tweets.days,
  };
}
