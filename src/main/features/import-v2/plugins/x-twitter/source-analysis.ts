/*
 * Declares the shape in which an archive is summed up. The collectors for posts and messages fill
 * some of its sections, and `mergeXTwitterAnalyses` joins whole analyses. Statistics stand beside
 * the lists that they come from, because those of two analyses can't be joined without the single
 * values. Whoever adds a field must also decide whether merging may add it up.
 */
import type { DistributionStats } from "../../shared/distribution-stats.ts";
import type { Tally } from "../ai-conversations/tally.ts";
import type { XArchiveMediaFile } from "./archive-media.ts";
import type { XArchiveMetadata } from "./archive-metadata.ts";

/**
 * Files and their bytes under each key, such as an extension.
 */
export type FileTally = Record<string, { count: number; bytes: number }>;

/**
 * Narrows the media files to the three fields named here, so that counting can't lean on others.
 */
export interface AnalyzedMetadata extends XArchiveMetadata {
  readonly mediaFiles: readonly Pick<XArchiveMediaFile, "originalPath" | "size" | "source">[];
}

/** What an archive holds, in numbers: what was imported is later compared with it. */
export interface XTwitterAnalysis {
  version: 1;
  totalTweets: number;
  totalDMMessages: number;
  totalGroupMessages: number;
  export: {
    accountId?: string | undefined;
    accountCreatedAt?: string | undefined;
    username?: string | undefined;
    hasManifest: boolean;
    /**
     * Merging takes the larger number here, not the sum.
     */
    manifestDataTypeCount: number;
    totalDataFileSizeBytes: number;
    hasDMs: boolean;
    hasGroupDMs: boolean;
  };
  /** Times are ISO texts in UTC. */
  temporal: {
    earliestTweet?: string | undefined;
    latestTweet?: string | undefined;
    earliestDM?: string | undefined;
    latestDM?: string | undefined;
    /**
     * Merging works this out from the joined dates and doesn't add it up.
     */
    tweetDateSpanDays: number;
    /**
     * Keys are years such as "2022"; those of `tweetsByMonth` are like "2022-09".
     */
    tweetsByYear: Tally;
    tweetsByMonth: Tally;
    dmMessagesByYear: Tally;
  };
  tweetTypes: {
    /**
     * Each post is of just one kind, so this and the next three add up to the number of posts.
     */
    replyCount: number;
    retweetCount: number;
    quoteTweetCount: number;
    originalCount: number;
    /**
     * Counted apart from the kinds: a reply to oneself that also quotes a post is a quote above,
     * and yet counts here.
     */
    selfReplyCount: number;
    byType: Tally;
    /**
     * One entry for each thread, not for each post. Threads have at least 2 posts.
     */
    perThreadTweetCounts: number[];
    threadCount: number;
  };
  contentStructure: {
    textLengthStats: DistributionStats;
    /**
     * One entry for each post, in UTF-16 units, with 0 for an empty text.
     */
    perTweetTextLengths: number[];
    textLengthBuckets: Tally;
    languageDistribution: Tally;
    withDisplayTextRange: number;
  };
  entities: {
    tweetsWithHashtags: number;
    tweetsWithMentions: number;
    tweetsWithUrls: number;
    tweetsWithMedia: number;
    totalHashtagUses: number;
    totalMentionUses: number;
    totalUrlCount: number;
    totalMediaEntityCount: number;
    hashtagFrequency: Tally;
    tweetsWithMultipleMedia: number;
    maxMediaPerTweet: number;
  };
  engagement: {
    favoriteCountStats: DistributionStats;
    /**
     * One entry for each post. A count that can't be read stands as 0, so this list and that of
     * the retweets are equally long.
     */
    perTweetFavoriteCounts: number[];
    favoriteCountBuckets: Tally;
    retweetCountStats: DistributionStats;
    perTweetRetweetCounts: number[];
    likedTweetsCount: number;
    followersCount: number;
    followingCount: number;
  };
  /** The programs that the posts were written with. */
  clientSources: { byClient: Tally };
  directMessages: {
    dmConversationCount: number;
    groupConversationCount: number;
    totalDMMessages: number;
    totalGroupMessages: number;
    /**
     * This and the next are counted in direct conversations only, and stay 0 when the owner's id
     * isn't known.
     */
    dmSentByOwner: number;
    dmReceivedByOwner: number;
    dmWithMedia: number;
    dmWithUrls: number;
    dmWithReactions: number;
    /**
     * Includes the owner where he sends or receives.
     */
    uniqueDMParticipants: number;
    dmConversationSizeStats: DistributionStats;
    perDMConversationMessageCounts: number[];
    groupConversationSizeStats: DistributionStats;
    perGroupConversationMessageCounts: number[];
    /**
     * Messages are among the events, under "messageCreate".
     */
    groupEventTypes: Tally;
    uniqueGroupSenders: number;
  };
  media: {
    totalMediaFiles: number;
    totalMediaBytes: number;
    bySourceDirectory: FileTally;
    byExtension: FileTally;
    mediaEntityTypes: Tally;
  };
  archiveStructure: {
    totalDataFiles: number;
    emptyDataFileCount: number;
    mediaDirectoryCount: number;
    hasManifest: boolean;
    manifestDataTypeCount: number;
    dataFileSizes: Record<string, number>;
    hasCommunityTweets: boolean;
    communityTweetCount: number;
    hasTwitterCircleTweets: boolean;
    twitterCircleTweetCount: number;
    connectedApplicationCount: number;
    listsCreatedCount: number;
    listMembershipCount: number;
  };
  dataQuality: {
    deletedTweetCount: number;
    deletedTweetHeaderCount: number;
    missingTimestampCount: number;
    emptyTextCount: number;
    dmMissingTimestampCount: number;
    /**
     * Counts posts, not values: one with both counts unreadable adds 1.
     */
    invalidEngagementCount: number;
    groupNonMessageEventCount: number;
    blockedAccountCount: number;
    mutedAccountCount: number;
  };
}
